import type {
  BrowserSurfaceContext,
  ProductSurfaceActivation,
  ProductSurfaceContext,
} from '@quillstead/types/device-surfaces'
import { DeviceHostError } from '../errors.ts'
import { parseActivationRequest, parseConversationId, parseSurfaceContext } from './surface-context.ts'

const ACTIVATION_TIMEOUT_MS = 15_000

/** The browser and terminal surfaces that pages show at the moment, each published by its page. */
export class ProductSurfaceRegistry {
  /** In the order of first publication, the latest last. */
  readonly #surfaces = new Map<string, { pageId: number; context: ProductSurfaceContext }>()
  /** Browser surfaces that pages were asked to open, by conversation. */
  readonly #activations = new Map<string, Activation>()

  publish(payload: unknown, pageId: number): { published: true } {
    const context = parseSurfaceContext(payload)
    this.#surfaces.set(surfaceKey(pageId, context.publicationId), { pageId, context })
    if (context.kind === 'browser' && context.visible) this.#activations.get(context.conversationId)?.succeed(context)
    return { published: true }
  }

  /** Also takes back a request for a browser, which the page doesn't follow. */
  clear(payload: unknown, pageId: number): { cleared: boolean } {
    const { publicationId } = (payload ?? {}) as { publicationId?: unknown }
    for (const activation of this.#activations.values()) {
      if (activation.pageId === pageId && activation.requestId === publicationId) activation.fail(surfaceNotOpened())
    }
    return { cleared: this.#surfaces.delete(surfaceKey(pageId, publicationId)) }
  }

  /** The surface that the conversation has shown last. */
  get(payload: unknown): ProductSurfaceContext | null {
    const conversationId = parseConversationId(payload)
    return this.#visible(conversationId).at(-1) ?? null
  }

  /**
   * Answers the conversation's browser surface. When there is none, `activate` has the page open one and tells
   * whether the page is still there; requests for one conversation share the surface that is being opened.
   */
  async ensureBrowser(
    request: unknown,
    pageId: number,
    activate: (activation: ProductSurfaceActivation) => boolean,
  ): Promise<BrowserSurfaceContext> {
    const wanted = parseActivationRequest(request)
    const shown = this.#visible(wanted.conversationId).findLast((context) => context.kind === 'browser')
    if (shown) return shown
    const opening = this.#activations.get(wanted.conversationId)
    if (opening) return opening.surface

    const { promise: surface, resolve: succeed, reject: fail } = Promise.withResolvers<BrowserSurfaceContext>()
    const timer = setTimeout(() => fail(surfaceNotOpened()), ACTIVATION_TIMEOUT_MS)
    this.#activations.set(wanted.conversationId, { pageId, requestId: wanted.requestId, surface, succeed, fail })
    try {
      if (!activate(wanted)) fail(pageGone())
      return await surface
    } finally {
      clearTimeout(timer)
      this.#activations.delete(wanted.conversationId)
    }
  }

  /** Forgets what the page showed and what it was asked to open. */
  releaseSender(pageId: number): void {
    for (const [key, surface] of this.#surfaces) if (surface.pageId === pageId) this.#surfaces.delete(key)
    for (const activation of this.#activations.values()) if (activation.pageId === pageId) activation.fail(pageGone())
  }

  #visible(conversationId: string): ProductSurfaceContext[] {
    return [...this.#surfaces.values()]
      .map(({ context }) => context)
      .filter((context) => context.visible && context.conversationId === conversationId)
  }
}

interface Activation {
  pageId: number
  requestId: string
  surface: Promise<BrowserSurfaceContext>
  succeed(surface: BrowserSurfaceContext): void
  fail(error: DeviceHostError): void
}

/** With the page's id in it, no page can replace or clear what another one shows. */
function surfaceKey(pageId: number, publicationId: unknown): string {
  return `${pageId}/${String(publicationId)}`
}

function pageGone(): DeviceHostError {
  return new DeviceHostError('BROWSER_SURFACE_RENDERER_UNAVAILABLE', 'No page can show the browser', {
    retryable: true,
  })
}

function surfaceNotOpened(): DeviceHostError {
  return new DeviceHostError('BROWSER_SURFACE_NOT_OPENED', 'The page did not open the browser', {
    retryable: true,
  })
}
