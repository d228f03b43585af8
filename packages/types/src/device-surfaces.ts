/**
 * What pages and the shell tell each other about browsers, about the surfaces that pages show, and about the
 * capabilities chosen for a conversation.
 */

export const PRODUCT_SURFACE_CONTEXT_VERSION = 'quillstead.desktop.product-surface-context.v1'
export const PRODUCT_CAPABILITY_SELECTION_VERSION = 'quillstead.desktop.product-capability-selection.v1'

export type ProductSurfaceContext = BrowserSurfaceContext | TerminalSurfaceContext

export interface BrowserSurfaceContext extends SurfaceContext {
  kind: 'browser'
  browserSessionId: string
  activeTabId?: string
  url?: string
  title?: string
}

export interface TerminalSurfaceContext extends SurfaceContext {
  kind: 'terminal'
  terminalSessionId: string
  title: string
  cwd: string
  state: string
  hasUnsubmittedInput: boolean
}

interface SurfaceContext {
  schemaVersion: typeof PRODUCT_SURFACE_CONTEXT_VERSION
  conversationId: string
  /** Made once for each mounted surface. */
  publicationId: string
  surfaceInstanceId: string
  visible: boolean
}

export interface ProductCapabilitySelection {
  schemaVersion: typeof PRODUCT_CAPABILITY_SELECTION_VERSION
  conversationId: string
  capabilities: readonly string[]
}

/** Asks a page to show a browser surface for a conversation. */
export interface ProductSurfaceActivation {
  kind: 'browser'
  requestId: string
  conversationId: string
  runId: string | null
  toolCallId: string | null
}

/** A browser that a conversation's user and its agent share. */
export interface BrowserUseSession {
  browserSessionId: string
  ownerSessionKey: string
  /** The run that uses it at the moment. */
  ownerRunId: string | null
  profileId: string
  /** False: a private visit, of which nothing is kept. */
  persistentProfile: boolean
  /** Suspended, it holds nothing but the addresses of its tabs. */
  lifecycleState: 'active' | 'suspended'
  engineCapabilities: BrowserEngineCapabilities
  tabs: readonly BrowserUseTab[]
  activeTabId: string | null
  panel: { attached: boolean; visible: boolean }
  /** What came from its sites since it was woken, the newest last. */
  downloads: readonly BrowserUseDownload[]
}

export interface BrowserUseDownload {
  id: string
  name: string
  state: 'running' | 'saved' | 'failed'
  /** Of the saved file. */
  path: string
}

export interface BrowserUseTab {
  tabId: string
  url: string
  title: string
  /** A data URL, or empty. */
  iconUrl: string
  active: boolean
  loadingState: 'idle' | 'loading' | 'error'
  canGoBack: boolean
  canGoForward: boolean
  lastError: { code: string; message: string } | null
}

export interface BrowserEngineCapabilities {
  engine: string
  domSnapshot: boolean
  visibleSurface: boolean
}

export interface BrowserUseStatus {
  capability: 'browser_use'
  /** Whether this machine has an engine. */
  available: boolean
  defaultEngine: string | null
  engineCapabilities: BrowserEngineCapabilities | null
  sessions: readonly BrowserUseSession[]
}

/** In whole CSS pixels of the page's viewport. */
export interface BrowserUseRect {
  x: number
  y: number
  width: number
  height: number
}

export type BrowserNavigationSource = 'user' | 'requested_url' | 'initial_home'

export interface BrowserSessionRequest {
  browserSessionId: string
  ownerSessionKey: string
  profileId: string
  persistentProfile?: boolean
  /** Left out: the user's own downloads folder. */
  downloadDirectory?: string
  engine: string
  /** Goes on as this session, with its tabs, if there is one: a new conversation has got its id. */
  formerSessionId?: string
}

export interface BrowserPanelRequest {
  browserSessionId: string
  ownerSessionKey: string
  ownerRunId?: string
  rect: BrowserUseRect
  visible: boolean
}

export interface BrowserNavigationRequest {
  browserSessionId: string
  /** Left out: the active one. */
  tabId?: string
  url: string
  navigationSource?: BrowserNavigationSource
}

export interface BrowserPruningPolicy {
  maxWarmSessions?: number
  warmTtlMs?: number
  suspendedTtlMs?: number
}

/** How the agent looks at a page. */
export interface BrowserObserveRequest {
  browserSessionId: string
  runId?: string
  tabId?: string
  screenshot?: boolean
}

export interface PicturePlace {
  x: number
  y: number
  width: number
  height: number
}

export interface BrowserObservation {
  status: 'ok'
  url: string
  title: string
  tabId: string
  /** References count only as long as this stays the same. */
  generation: number
  /** What stands on the page, as indented text with references. */
  output: string
  count: number
  truncated: boolean
  /** By reference: the addresses of frames from other sites, for elements in them. */
  sites: Readonly<Record<string, string>>
  /** By reference: where links and buttons are in the picture. */
  controls?: Readonly<Record<string, PicturePlace>>
  /** Where the picture of what is in view lies: its address for pages, and its file. */
  screenshot?: string
  screenshotPath?: string
}

export const BROWSER_ACTIONS = [
  'navigate',
  'back',
  'forward',
  'click',
  'type',
  'press',
  'select',
  'upload',
  'scroll',
] as const
export type BrowserAction = (typeof BROWSER_ACTIONS)[number]

export interface BrowserActionRequest {
  browserSessionId: string
  runId?: string
  generation?: number
  action: BrowserAction
  ref?: string
  /** In the pixels of the latest screenshot. */
  point?: { x: number; y: number }
  text?: string
  /** "Enter", or "Control+a". */
  keys?: string
  url?: string
  /** By a screen: down, or up below 0. */
  deltaY?: number
  /** Paths, to upload. */
  files?: string[]
  /** The host of the only site that it may happen on. */
  site?: string
  /** Whether the page that is opened may lead on to no other site. */
  staysOnSite?: boolean
}

export interface BrowserActionResult {
  status: 'ok'
  action: BrowserAction
  target: string
  url: string
  title: string
  output: string
  /** The address of another site, to which the page has led in vain. */
  ledTo?: string
}

/** The browser session of a conversation, or of whoever else owns one. */
export function browserUseScopeId(ownerKey?: string | null): string {
  const key = ownerKey?.trim()
  return key ? `browser:agent-runtime:owner:${key}` : 'browser:agent-runtime:pending'
}

/** The profile with which it browses: its own, or the one in which the user stays signed in everywhere. */
export function browserUseProfileId(ownerKey: string, kind: 'conversation' | 'shared'): string {
  return kind === 'shared' ? 'shared' : `conversation-${encodeURIComponent(ownerKey.trim())}`
}
