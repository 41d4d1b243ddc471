import {
  BrowserWindow,
  type IpcMainEvent,
  type IpcMainInvokeEvent,
  ipcMain,
  type WebContents,
} from 'electron'
import { CH, type InvokeKey, type Invokes, type SendKey, type Sends } from '../../shared/ipc'
import { log } from '../log'
import { messageOf } from '../message-of'
import { isOwnPage } from '../windows/windows'

/** Who asks: the page, and the window that holds it. */
export interface Asker {
  page: WebContents
  window: BrowserWindow | null
}

type Answering<K extends InvokeKey> = (
  asker: Asker,
  ...args: Parameters<Invokes[K]>
) => ReturnType<Invokes[K]> | Promise<ReturnType<Invokes[K]>>

type Hearing<K extends SendKey> = (asker: Asker, ...args: Parameters<Sends[K]>) => void

/** The handlers of an area, by channel; arguments come from pages and are checked by each handler. */
export type Answers = { [K in InvokeKey]?: Answering<K> }
export type Listeners = { [K in SendKey]?: Hearing<K> }

/** Only the top frame of one of our own pages is heard: neither an embedded frame nor a foreign document. */
function fromOwnPage(event: IpcMainInvokeEvent | IpcMainEvent): boolean {
  const frame = event.senderFrame
  return frame != null && frame.parent === null && isOwnPage(frame.url)
}

const askerOf = (event: IpcMainInvokeEvent | IpcMainEvent): Asker => ({
  page: event.sender,
  window: BrowserWindow.fromWebContents(event.sender),
})

export function answer(answers: Answers): void {
  for (const [key, handler] of Object.entries(answers)) {
    ipcMain.handle(CH[key as InvokeKey], (event, ...args) => {
      if (!fromOwnPage(event)) throw new Error('This page may not ask')
      return (handler as (...all: unknown[]) => unknown)(askerOf(event), ...args)
    })
  }
}

export function listen(listeners: Listeners): void {
  for (const [key, listener] of Object.entries(listeners)) {
    const channel = CH[key as SendKey]
    ipcMain.on(channel, (event, ...args) => {
      if (!fromOwnPage(event)) return
      try {
        ;(listener as (...all: unknown[]) => void)(askerOf(event), ...args)
      } catch (error) {
        // Nobody waits for an answer who could be told.
        log(`${channel}: ${messageOf(error)}`)
      }
    })
  }
}
