/** What pages tell the shell about the surfaces that they show and the capabilities chosen for a conversation. */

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
