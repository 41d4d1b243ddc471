import type { Clipboard, Desktop, Field, Frame, Hands, Window } from '../../system'
import { focusedField } from './automation'
import { EditField, isEditField } from './edit-field'
import { isAboveUs } from './processes'
import {
  activateWindow,
  classOf,
  frameOf,
  frontWindow,
  frontWindowId,
  isResponding,
  keyboardOf,
  openWindows,
  pidOf,
} from './windows'

export class WindowsDesktop implements Desktop {
  constructor(
    readonly hands: Hands,
    readonly clipboard: Clipboard,
  ) {}

  async frontWindow(): Promise<Window | null> {
    return frontWindow()
  }

  async frontWindowId(): Promise<number> {
    return frontWindowId()
  }

  async windows(): Promise<Window[]> {
    return openWindows()
  }

  async frameOf({ id }: Window): Promise<Frame> {
    return frameOf(id)
  }

  async activateWindow(id: number): Promise<void> {
    activateWindow(id)
  }

  async takesText(window: Window): Promise<boolean> {
    return !keyboardOf(window).inMenu && !isAboveUs(pidOf(window.id))
  }

  isResponding(window: Window): Promise<boolean> {
    return isResponding(window)
  }

  async field(window: Window, patienceMs = 0): Promise<Field | null> {
    const { focus } = keyboardOf(window)
    if (focus && isEditField(classOf(focus))) return new EditField(focus)
    return focusedField(window, patienceMs)
  }

  /** Windows remembers only what is copied. */
  async markedText(): Promise<undefined> {}
}
