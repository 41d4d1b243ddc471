/** How a window stands on the desktop. */
export interface Stance {
  bounds: Electron.Rectangle
  visible: boolean
  focused: boolean
  minimized: boolean
  maximized: boolean
  fullScreen: boolean
}

export type Report = (change: Partial<Stance>) => void

/** What never changes about a window. */
export interface Build {
  frame: boolean
  focusable: boolean
  transparent: boolean
}

/**
 * A window where there is no display: it keeps its place, its focus and its visibility as data.
 * Windows on a display do the same things for real.
 */
export class Surface {
  /** The windows that could have the focus, the last one to get it at the end. */
  static #order: Surface[] = []

  constructor(
    protected readonly report: Report,
    protected readonly build: Build,
    protected bounds: Electron.Rectangle,
    protected readonly workArea: () => Electron.Rectangle,
  ) {}

  #bare?: Electron.Rectangle

  /** What the desktop calls it. */
  get handle(): number {
    return 0
  }

  setBounds(bounds: Electron.Rectangle): void {
    this.bounds = bounds
    this.report({ bounds })
  }

  show(focus: boolean): void {
    this.report({ visible: true, minimized: false })
    if (focus) this.focus()
  }

  hide(): void {
    this.report({ visible: false })
    this.blur()
  }

  focus(): void {
    if (!this.build.focusable) return
    const order = Surface.#order.filter((surface) => surface !== this)
    order.at(-1)?.report({ focused: false })
    Surface.#order = [...order, this]
    this.report({ focused: true })
  }

  blur(): void {
    const wasFirst = Surface.#order.at(-1) === this
    Surface.#order = Surface.#order.filter((surface) => surface !== this)
    if (!wasFirst) return
    this.report({ focused: false })
    Surface.#order.at(-1)?.report({ focused: true })
  }

  minimize(): void {
    this.report({ minimized: true })
    this.blur()
  }

  restore(): void {
    this.report({ minimized: false })
  }

  setMaximized(maximized: boolean): void {
    this.#fill(maximized ? this.workArea() : undefined)
    this.report({ maximized })
  }

  setFullScreen(fullScreen: boolean): void {
    this.#fill(fullScreen ? this.workArea() : undefined)
    this.report({ fullScreen })
  }

  destroy(): void {
    this.blur()
  }

  setAlwaysOnTop(_on: boolean): void {}
  setVisibleOnAllWorkspaces(_on: boolean): void {}
  setIgnoreMouseEvents(_ignore: boolean): void {}
  setShape(_rects: Electron.Rectangle[]): void {}
  setTitle(_title: string): void {}
  setIcon(_icon: { width: number; height: number; pixels: Buffer }): void {}
  moveTop(): void {}
  /** The page may look different now. */
  redrawn(): void {}
  /** Tells how far the pointer is from where it was, until its button is let go. */
  followPointer(_from: Electron.Point, _moved: (right: number, down: number) => void): void {}

  #fill(area: Electron.Rectangle | undefined): void {
    const before = this.#bare ?? this.bounds
    this.#bare = area && before
    this.setBounds(area ?? before)
  }
}
