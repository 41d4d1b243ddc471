/** What the host writes into the page's start-up script. */
export interface PageSetup {
  /** Where the page reaches the host: `127.0.0.1:port/secret`. */
  address: string
  /** The name of the events that carry values between the page's own world and that of its bridge script. */
  crossing: string
  /** Whether the page's own title area and edges serve as the window's frame. */
  frameless: boolean
  resizable: boolean
  /** Whether the desktop has to know what the page draws. */
  transparent: boolean
  /** Whether the person can close the window by the desktop's means, which the application may refuse. */
  closable: boolean
  /** The application's own schemes. */
  schemes: string[]
  process: {
    platform: string
    env: Record<string, string | undefined>
    versions: Record<string, string | undefined>
  }
  /** The window's bridge script; absent in the page's own world. */
  preload?: (
    require: (id: string) => unknown,
    process: object,
    module: { exports: object },
    exports: object,
  ) => void
}

declare global {
  const hostSetup: PageSetup
}
