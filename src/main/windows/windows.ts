import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import {
  app,
  BrowserWindow,
  type BrowserWindowConstructorOptions,
  type IpcMainEvent,
  ipcMain,
  nativeTheme,
  screen,
} from 'electron'
import { type AppPage, CH, normalizeAppPage } from '../../shared/ipc'
import { CutWindow } from './cut-window'
import {
  BAR_SIZE,
  barBounds,
  isInPlace,
  LinuxMouseArea,
  NUB_SIZE,
  nubBounds,
  PROMPT_WIDTH,
  promptBounds,
  type Rect,
  sameBounds,
  sanitizeHitRects,
} from './placement'

/** How a window comes up: in front, without taking the focus, or not at all. */
export type Show = 'focus' | 'inactive' | 'none'

const BRIDGE_SCRIPT = join(__dirname, '../bridge/index.cjs')
const PAGES = join(__dirname, '../pages')
const ICON = join(__dirname, '../../assets/icons/128x128.png')

const offscreen = (): boolean =>
  process.env.RAVVEL_OFFSCREEN === '1' || (process.env.RAVVEL_E2E === '1' && process.platform === 'darwin')

const fakeAudio = (): boolean => process.env.RAVVEL_FAKE_AUDIO === '1'

export const windowBackgroundColor = (): string => (nativeTheme.shouldUseDarkColors ? '#000000' : '#ffffff')

/** None on macOS, which takes the icon from the application's bundle. */
function windowIcon(): string | undefined {
  return process.platform !== 'darwin' && existsSync(ICON) ? ICON : undefined
}

/** Its pages read History like our own, so a packaged copy knows none. */
const developmentServer = (): string | undefined =>
  (!app.isPackaged && process.env.RAVVEL_RENDERER_URL?.replace(/\/$/, '')) || undefined

/** Chromium writes a drive's letter large, however the application was started. */
const BUILT_PAGES = pathToFileURL(PAGES).href.replace(/(?<=^file:\/\/\/)[a-z](?=:)/, (it) => it.toUpperCase())

/** Where the pages' documents lie: on a development server when one is named, else in the build. */
const pagesUrl = (): string => developmentServer() ?? BUILT_PAGES

function rendererUrl(page: string, query = ''): string {
  return `${pagesUrl()}/${page}/index.html${query && `?${query}`}`
}

/** Whether an address is a document of ours, whatever its query. */
export function isOwnPage(url: string): boolean {
  return url.startsWith(`${pagesUrl()}/`)
}

async function load(window: BrowserWindow, page: string, search = ''): Promise<void> {
  const loaded = developmentServer()
    ? window.loadURL(rendererUrl(page, search))
    : window.loadFile(join(PAGES, page, 'index.html'), search ? { search } : undefined)
  // A page that fails to load says so through `did-fail-load`; a window closed meanwhile is no failure.
  await loaded.catch(() => undefined)
}

const isolatedPage = { contextIsolation: true, sandbox: true, nodeIntegration: false }

interface PageOptions {
  bridge?: string
  offscreen?: boolean
  backgroundColor?: string
  icon?: string
}

function pagePreferences({ bridge = BRIDGE_SCRIPT, offscreen }: PageOptions) {
  return {
    ...isolatedPage,
    preload: bridge,
    ...(offscreen ? { offscreen: { useSharedTexture: false, deviceScaleFactor: 2 } } : {}),
  }
}

function floatingWindowOptions(
  platform: string,
  options: PageOptions & { width: number; height: number; alwaysOnTop?: boolean; autoplay?: boolean },
): BrowserWindowConstructorOptions {
  const mac = platform === 'darwin'
  return {
    width: options.width,
    height: options.height,
    show: false,
    frame: false,
    transparent: true,
    backgroundColor: '#00000000',
    hasShadow: false,
    resizable: false,
    movable: false,
    minimizable: false,
    maximizable: false,
    fullscreenable: false,
    focusable: false,
    skipTaskbar: true,
    ...(mac
      ? {
          type: 'panel',
          hiddenInMissionControl: true,
          roundedCorners: false,
          alwaysOnTop: options.alwaysOnTop === true,
        }
      : { type: 'toolbar', alwaysOnTop: true }),
    webPreferences: {
      ...pagePreferences(options),
      backgroundThrottling: false,
      ...(options.autoplay ? { autoplayPolicy: 'no-user-gesture-required' as const } : {}),
    },
  }
}

function setupWindowOptions(platform: string, options: PageOptions): BrowserWindowConstructorOptions {
  return {
    width: 960,
    height: 640,
    title: 'Ravvel',
    show: false,
    skipTaskbar: false,
    resizable: false,
    maximizable: false,
    fullscreenable: false,
    backgroundColor: options.backgroundColor,
    ...(platform === 'darwin'
      ? { titleBarStyle: 'hiddenInset', trafficLightPosition: { x: 18, y: 18 } }
      : { frame: false, ...(options.icon ? { icon: options.icon } : {}) }),
    webPreferences: pagePreferences(options),
  }
}

function appWindowOptions(platform: string, options: PageOptions): BrowserWindowConstructorOptions {
  const setup = setupWindowOptions(platform, options)
  return {
    ...setup,
    width: 1200,
    height: 760,
    minWidth: 880,
    minHeight: 560,
    resizable: true,
    maximizable: true,
    ...(platform === 'darwin' ? { trafficLightPosition: { x: 20, y: 20 } } : {}),
    webPreferences: { ...setup.webPreferences, autoplayPolicy: 'no-user-gesture-required' },
  }
}

const ordinaryOptions = (): PageOptions => ({
  backgroundColor: windowBackgroundColor(),
  icon: windowIcon(),
  offscreen: offscreen(),
})

export function createBarWindow(): BrowserWindow {
  const window = new BrowserWindow(
    floatingWindowOptions(process.platform, { ...BAR_SIZE, autoplay: true, offscreen: offscreen() }),
  )
  cutOnWayland(window, 'bottom')
  wireFloatingWindow(window, 'floating')
  placeBar(window)
  window.once('ready-to-show', () => window.showInactive())
  void load(window, 'bar', fakeAudio() ? 'fakeAudio=1' : '')
  return window
}

/** Stays hidden: the meeting prompt's host shows it. */
export function createPromptWindow(): BrowserWindow {
  const window = new BrowserWindow(
    floatingWindowOptions(process.platform, {
      width: PROMPT_WIDTH,
      height: promptBounds(workArea(), 0).height,
      alwaysOnTop: true,
      offscreen: offscreen(),
    }),
  )
  wireFloatingWindow(window, 'screen-saver')
  placePrompt(window)
  void load(window, 'prompt')
  return window
}

/** The recording pill; it stays hidden until its host shows it. */
export function createNubWindow(): BrowserWindow {
  const window = new BrowserWindow(
    floatingWindowOptions(process.platform, { ...NUB_SIZE, alwaysOnTop: true, offscreen: offscreen() }),
  )
  cutOnWayland(window, 'right')
  wireFloatingWindow(window, 'screen-saver')
  placeNub(window)
  void load(window, 'nub')
  return window
}

export function createSetupWindow(show: Show): BrowserWindow {
  const window = new BrowserWindow(setupWindowOptions(process.platform, ordinaryOptions()))
  window.once('ready-to-show', () => {
    if (show === 'focus') reveal(window)
    else window.showInactive()
  })
  void load(window, 'app', 'view=setup')
  return window
}

export function createAppWindow(page: string | undefined, show: Show): BrowserWindow {
  const shown: AppPage = normalizeAppPage(page)
  const window = new BrowserWindow(appWindowOptions(process.platform, ordinaryOptions()))
  wireMaximizeEvents(window)
  window.once('ready-to-show', () => {
    if (show === 'focus') reveal(window)
    else if (show === 'inactive') window.showInactive()
  })
  void load(window, 'app', `page=${shown}${fakeAudio() ? '&fakeAudio=1' : ''}`)
  return window
}

function reveal(window: BrowserWindow): void {
  window.show()
  window.focus()
}

/** Tells the page when its window fills the screen, so that its own title area draws the right button. */
function wireMaximizeEvents(window: BrowserWindow): void {
  const tell = (maximized: boolean) => () => {
    if (!window.isDestroyed()) window.webContents.send(CH.windowMaximizedChanged, maximized)
  }
  window.on('maximize', tell(true))
  window.on('unmaximize', tell(false))
}

/** Keeps a floating window above everything, and lets clicks through to what lies under it. */
function wireFloatingWindow(window: BrowserWindow, macLevel: 'floating' | 'screen-saver'): void {
  const report = shapeFloatingWindowOnLinux(window, process.platform)
  if (report) {
    const listener = (event: IpcMainEvent, rects: unknown) => {
      if (!window.isDestroyed() && event.sender === window.webContents) report(sanitizeHitRects(rects))
    }
    ipcMain.on(CH.floatingHitRects, listener)
    window.once('closed', () => ipcMain.removeListener(CH.floatingHitRects, listener))
  }
  if (process.platform === 'darwin') {
    if (macLevel === 'floating') window.setAlwaysOnTop(true, 'floating')
    else window.setAlwaysOnTop(true, 'screen-saver', 1)
    window.setVisibleOnAllWorkspaces(true, { visibleOnFullScreen: true, skipTransformProcessType: true })
  } else {
    window.setAlwaysOnTop(true, 'screen-saver', 1)
    window.setSkipTaskbar(true)
    window.setVisibleOnAllWorkspaces(true)
  }
  window.setIgnoreMouseEvents(true, { forward: true })
}

/** Replaces the window's own click-through; answers what takes the page's rectangles, or nothing elsewhere. */
function shapeFloatingWindowOnLinux(
  window: BrowserWindow,
  platform: string,
): ((rects: Rect[]) => void) | undefined {
  if (platform !== 'linux') return undefined
  const ignoreAll = window.setIgnoreMouseEvents.bind(window)
  const cut = cuts.get(window)
  if (cut) {
    window.setIgnoreMouseEvents = (ignore, options) => ignoreAll(ignore && options?.forward !== true)
    return (rects) => cut.show(rects)
  }
  const mouse = new LinuxMouseArea(
    () => {
      const [width = 0, height = 0] = window.getContentSize()
      return { width, height }
    },
    ({ ignore, shape }) => {
      if (window.isDestroyed()) return
      ignoreAll(ignore)
      window.setShape(shape)
    },
  )
  mouse.isTransparent = isTransparent
  mouseAreas.add(mouse)
  window.once('closed', () => mouseAreas.delete(mouse))
  window.setIgnoreMouseEvents = (ignore, options) => mouse.ignoreMouse(ignore, options?.forward === true)
  return (rects) => mouse.report(rects)
}

let isTransparent = true
const mouseAreas = new Set<LinuxMouseArea>()

/** Some desktops of X draw black what is transparent: there, floating windows show no more than their controls. */
export function setTransparency(on: boolean): void {
  isTransparent = on
  for (const area of mouseAreas) {
    area.isTransparent = on
    area.update()
  }
}

const cuts = new WeakMap<BrowserWindow, CutWindow>()

/** There, older versions of X take every click on a window, whatever its shape. */
function cutOnWayland(window: BrowserWindow, edge: 'bottom' | 'right'): void {
  if (process.platform === 'linux' && process.env.WAYLAND_DISPLAY)
    cuts.set(window, new CutWindow(window, edge))
}

const workArea = (): Rect => screen.getDisplayNearestPoint(screen.getCursorScreenPoint()).workArea

/** Moves a window only when it isn't in place yet; answers whether it moved. */
function moveTo(window: BrowserWindow, bounds: Rect): boolean {
  const cut = cuts.get(window)
  if (cut) return cut.moveTo(bounds)
  if (isInPlace(window.getBounds(), bounds)) return false
  window.setBounds(bounds)
  return true
}

export function placeBar(window: BrowserWindow): void {
  moveTo(window, barBounds(workArea()))
}

/** A resize that the prompt's own page asks for keeps its display. */
export function placePrompt(window: BrowserWindow, height = 108, anchorToWindow = false): void {
  const area = anchorToWindow ? screen.getDisplayMatching(window.getBounds()).workArea : workArea()
  const bounds = promptBounds(area, height)
  if (!sameBounds(window.getBounds(), bounds)) window.setBounds(bounds)
}

export function placeNub(window: BrowserWindow): boolean {
  return moveTo(window, nubBounds(workArea()))
}
