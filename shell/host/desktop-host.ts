/**
 * What the shell expects of whatever draws its windows and reaches the operating system for it.
 * Types only: `main.ts` picks the host, everybody else gets the parts that it needs as arguments.
 */
import type { ChildProcess } from 'node:child_process'
import type { KeyChord, Off, Rect, WebDialogKind, WindowWish } from './known-to-pages.ts'

export type { KeyChord, Off, PageMessages, Rect, WebDialogKind, WindowWish } from './known-to-pages.ts'

export interface DesktopHost {
  name: string
  version: string
  app: HostApp
  windows: HostWindows
  views: HostViews
  messages: HostMessages
  schemes: HostSchemes
  dialogs: HostDialogs
  system: HostSystem
  screen: HostScreen
  power: PowerSaveBlocker
  secureStorage: SecureStorage
  /** Null where no update client exists for the platform. */
  updates: UpdateClient | null
  processes: ChildProcesses
  /**
   * Failures carry the texts that callers know: "net::ERR_CONNECTION_REFUSED" for a refused connection,
   * "connection reset" for a reset one, "failed to connect" when the name cannot be resolved.
   */
  net: { fetch: typeof fetch }
}

/** What the shell needs of a host to get its page engine started. The rest of both is loaded while that starts. */
export interface HostLaunch {
  app: LaunchingApp
  schemes: Pick<HostSchemes, 'grantPrivileges'>
}

export type LaunchingApp = Omit<
  HostApp,
  'isDeepLinkHandler' | 'setDeepLinkHandler' | 'removeLostDeepLinkHandler' | 'setMenu' | 'setDockIcon' | 'gpuFeatures'
>

export interface Cancelable {
  preventDefault(): void
}

export interface MenuItem {
  role?: string
  label?: string
  separator?: true
  submenu?: MenuItem[]
  click?: () => void
}

export interface FileFilter {
  name: string
  extensions: string[]
}

export interface HostApp {
  isPackaged: boolean
  version: string
  /** The application's folder: the page build and the shell lie below it. */
  appRoot: string
  resourcesRoot: string
  /** The script that the host was started with, or null when the executable is the application itself. */
  launchScript: string | null
  setName(name: string): void
  getPath(kind: 'appData' | 'home'): string
  setUserDataPath(path: string): void
  /** Only before the first `whenReady()`. */
  setEngineSwitch(name: string, value: string): void
  /** The first call starts the page engine. */
  whenReady(): Promise<void>
  /** Answers false only after the running instance has taken over this launch's command line. */
  acquireSingleInstance(data: unknown): Promise<boolean>
  /** This instance is ending: from now on launches wait for that, and then take its place. */
  refuseLaunches(): void
  isDeepLinkHandler(scheme: string, program?: string, args?: string[]): boolean
  setDeepLinkHandler(scheme: string, program?: string, args?: string[]): boolean
  /** Links go to the system's own choice again if the program that `setDeepLinkHandler` has named is gone. */
  removeLostDeepLinkHandler(scheme: string): boolean
  on(event: 'second-instance', listener: (commandLine: string[]) => void): Off
  on(event: 'open-url', listener: (event: Cancelable, url: string) => void): Off
  on(event: 'activate' | 'all-windows-closed', listener: () => void): Off
  on(event: 'before-quit', listener: (event: Cancelable) => void): Off
  /** Raises 'before-quit' first. */
  quit(): void
  /** Ends the process at once, without notices. */
  exit(code: number): void
  setMenu(template: MenuItem[]): void
  /** macOS only; answers whether the icon was applied. */
  setDockIcon(imagePath: string): boolean
  /** How the engine draws: what it can do with the graphics processor, and the state of each. */
  gpuFeatures(): Promise<Record<string, string>>
}

export interface WindowOptions {
  width: number
  height: number
  x?: number
  y?: number
  minWidth?: number
  minHeight?: number
  title: string
  /** For hosts whose windows don't show the icon of their page. */
  icon?: string
  backgroundColor: string
  /** macOS: hides the title bar and places the window's own controls here. */
  insetControls?: { x: number; y: number }
  /**
   * The body of a function with the one parameter `messages` (`PageMessages`). It runs in the page's own world
   * before any script of the page.
   */
  pageScript: string
  spellcheck: boolean
  backgroundThrottling: boolean
}

export interface HostWindows {
  /** Answers a live window at once; its page loads later. */
  create(options: WindowOptions): HostWindow
  /** Answers at once; where the system refuses, its load fails with CAPABILITY_UNAVAILABLE. */
  createOverlay(options: OverlayOptions): HostOverlay
  pageById(id: number): HostPage | null
  windowOf(page: HostPage): HostWindow | null
}

export interface HostWindow {
  page: HostPage
  isDestroyed(): boolean
  isFocused(): boolean
  isMinimized(): boolean
  isVisible(): boolean
  bounds(): Rect
  contentBounds(): Rect
  restore(): void
  show(): void
  focus(): void
  destroy(): void
  /** Ends when the page has loaded, or has given way to another load. Fails when it can't be loaded. */
  load(url: string): Promise<void>
  on(event: 'closed', listener: () => void): Off
}

/** A page over the screen, seen through where it draws nothing. It takes no click and never the keyboard. */
export interface HostOverlay extends Pick<
  HostWindow,
  'page' | 'isDestroyed' | 'isVisible' | 'bounds' | 'load' | 'destroy' | 'on'
> {
  setBounds(bounds: Rect): void
  showInactive(): void
  /** Settles when nothing of it is on the screen any more, nor in pictures of it. */
  hide(): Promise<void>
  /** Above all other windows. */
  raise(): void
}

export interface OverlayOptions {
  bounds: Rect
  pageScript: string
}

export interface HostPage {
  /** Counts from 1 up; an id is never used again. */
  id: number
  isDestroyed(): boolean
  /** From the order on, and no more once 'load-finished' is raised. */
  isLoading(): boolean
  send(channel: string, payload: unknown): void
  evaluate<T>(script: string): Promise<T>
  capturePng(): Promise<Uint8Array>
  openDevTools(options: { detached: boolean }): void
  /** A frame of the page asks for a new window. None opens unless the listener creates one. */
  on(event: 'window-wanted', listener: (url: string, wish: WindowWish) => void): Off
  /** Navigations of the main frame, links to other schemes ("mailto:") included. */
  on(event: 'will-navigate', listener: (event: Cancelable, url: string) => void): Off
  /** 'document': a new main-frame document begins, before its scripts run. */
  on(event: 'document' | 'load-finished' | 'destroyed', listener: () => void): Off
  on(event: 'console', listener: (level: string, text: string) => void): Off
  /** Reports each press once, however long the key is held, and keeps it from the page. */
  captureKeys(chords: KeyChord[], listener: (index: number) => void): Off
}

/** Websites, in an engine of their own: they find nothing there that the application has stored. */
export interface HostViews {
  /** Whether this machine has an engine for them. */
  available(): boolean
  /** One tab. The first one starts the engine. */
  open(options: WebViewOptions): Promise<WebView>
  /** Closes all tabs and deletes what websites have stored. Answers how many bytes that were. */
  clear(): Promise<number>
}

export interface WebViewOptions {
  /** Tabs of one name share a profile that leaves nothing behind; null: the profile that lasts. */
  privateProfile: string | null
  /** Where downloads go; empty: to the user's own folder for them. */
  downloads: string
}

export interface WebView extends WebDocuments {
  state(): WebViewState
  /**
   * Settles once the engine has the page's first answer, also when that is a failure: the state tells. Websites themselves
   * may not lead into this computer or its network: that fails with ERR_BLOCKED_BY_CLIENT.
   */
  navigate(url: string): Promise<void>
  go(step: -1 | 1): Promise<void>
  stop(): Promise<void>
  close(): Promise<void>
  /** What scripts and files of the page have failed at so far. */
  faults(): Promise<string[]>
  /**
   * Draws the tab over this place of the page, or moves it there. The last call decides how large the tab is. What the
   * page gives the `anchor-name` "--website" takes the tab along at once.
   */
  show(page: HostPage, place: Rect): Promise<void>
  hide(page: HostPage): Promise<void>
  on<Name extends keyof WebViewEvents>(event: Name, listener: (...details: WebViewEvents[Name]) => void): Off
}

export type WebViewEvents = {
  changed: []
  /** The next navigation revives the tab. */
  crashed: []
  /** It is gone: alone, as when its site closes it, or with its engine. */
  closed: [isAlone: boolean]
  /** The user's click has opened another tab, with which the site may go on speaking. */
  'new-window': [view: WebView]
  download: [download: WebDownload]
  /** The site wants files. The user is asked for them, unless a listener prevents it. */
  'files-wanted': [wish: FileWish]
  /** The page leads on to another site, unless a listener prevents it. What the user opens doesn't count. */
  'leads-on': [step: LeadingOn]
}

/** Documents that share a process: a page with the frames of its own site, or a frame of another one. */
export interface WebDocuments {
  /** A command of the engine's debugging protocol. It knows nothing of other processes. */
  devtools<T>(method: string, params?: object): Promise<T>
  /** What they show of other sites. */
  frames(): readonly WebFrame[]
}

export interface WebFrame extends WebDocuments {
  frameId: string
}

export interface WebDownload {
  name: string
  /** Where it lies once it is whole; null when nothing has come of it. */
  saved: Promise<string | null>
}

export interface LeadingOn extends Cancelable {
  url: string
}

export interface FileWish extends Cancelable {
  many: boolean
  choose(paths: string[]): Promise<void>
}

export interface WebViewState {
  /** After a failure: the address that was wanted. */
  url: string
  title: string
  /** A data URL, or empty. */
  icon: string
  loading: boolean
  canGoBack: boolean
  canGoForward: boolean
  error: { code: string; message: string } | null
  /**
   * The page stands still until this is answered. Where nobody sees the tab, it is dismissed at once. The message of a
   * sign-in is the address of its site.
   */
  dialog: { kind: WebDialogKind; message: string } | null
}

/**
 * Pages ask on named channels. Values cross as the platform's structured clone would carry them; of a failure only
 * the message reaches the page.
 */
export interface HostMessages {
  handle(channel: string, handler: (event: { sender: HostPage }, ...args: unknown[]) => unknown): Off
  on(channel: string, listener: (event: { sender: HostPage }, ...args: unknown[]) => void): Off
}

/** Handlers see canonical URLs and headers, whatever address the engine uses for them. */
export interface HostSchemes {
  /** Only before the first `whenReady()`. */
  grantPrivileges(schemes: readonly { scheme: string; privileges: object }[]): void
  handle(scheme: string, handler: (request: SchemeRequest) => Promise<Response>): void
  /** A file's answer, with the content type by its extension. */
  loadFile(path: string): Promise<Response>
}

export type SchemeRequest = Pick<Request, 'url' | 'method' | 'headers'>

/** Null and []: cancelled, or the owner's window went away. */
export interface HostDialogs {
  save(owner: HostWindow | null, options: { defaultPath?: string; filters?: FileFilter[] }): Promise<string | null>
  open(
    owner: HostWindow | null,
    options: { folders?: boolean; many?: boolean; filters?: FileFilter[] },
  ): Promise<string[]>
  /**
   * Drawn over the page and out of its reach, without taking the keyboard from whoever is typing. Without an owner: over
   * the window in front. Answers how to take it away.
   */
  notice(owner: HostWindow | null, notice: HostNotice): Off
}

export interface HostNotice {
  title: string
  text: string
  /** The text is to be typed somewhere. It can be had again after it was closed, until it's taken away. */
  isCode?: boolean
}

export interface HostSystem {
  openExternal(url: string): Promise<void>
  /** Answers the empty text, or what went wrong. */
  openPath(path: string): Promise<string>
  showInFolder(path: string): void
  /** Fails when the text cannot be copied. */
  writeClipboardText(text: string): Promise<void>
}

/** Of the screens and other programs. All but the pointer fails with CAPABILITY_UNAVAILABLE where the system refuses. */
export interface HostScreen {
  cursor(): { x: number; y: number }
  /** Whether this system lets anybody see its screens. */
  available(): boolean
  /** Settles once the displays are known, which the three questions below take for granted. */
  connect(): Promise<void>
  displays(): Display[]
  primary(): Display
  nearest(point: { x: number; y: number }): Display
  /** Pictures of whole screens and windows, shrunk to fit into this size. Minimised windows have none. */
  sources(options: {
    kinds: ('screen' | 'window')[]
    width: number
    height: number
    icons: boolean
  }): Promise<CaptureSource[]>
}

/** The bounds are logical: pixels divided by the scale factor. */
export interface Display {
  id: number
  bounds: Rect
  scaleFactor: number
  /** In degrees. */
  rotation: number
  internal: boolean
}

export interface CaptureSource {
  /** Begins with "screen:" or "window:". */
  id: string
  name: string
  /** Empty for windows. */
  displayId: string
  /** A data URL. */
  icon: string | null
  thumbnail: { width: number; height: number; png(): Promise<Uint8Array> }
}

export interface PowerSaveBlocker {
  start(kind: string): number
  stop(id: number): void
  isStarted(id: number): boolean
}

export interface SecureStorage {
  isEncryptionAvailable(): boolean
  encryptString(text: string): Uint8Array
  decryptString(bytes: Uint8Array): string
}

export interface UpdateClient {
  /** New versions come with those of the operating system: there is nothing to download, only to restart. */
  isKeptBySystem?: boolean
  configure(options: { feedUrl: string; autoDownload: false; installOnQuit: false }): void
  on(
    notice: 'checking' | 'available' | 'none' | 'progress' | 'downloaded' | 'error',
    listener: (detail?: unknown) => void,
  ): Off
  check(): Promise<unknown>
  download(): Promise<string[]>
  quitAndInstall(options: { silent: boolean; relaunch: boolean }): void
}

/** Programs are started directly, never through a command shell. */
export interface ChildProcesses {
  run(
    file: string,
    args: string[],
    options: { timeoutMs?: number; maxBytes?: number },
  ): Promise<{ stdout: string; stderr: string }>
  spawn(file: string, args: string[], options: object): ChildProcess
}
