/** Whose browser the one visible panel shows. */
export interface BrowserSurfaceOwner {
  readonly sessionKey: string
  readonly runId?: string
  /** The browser session. */
  readonly surfaceId: string
  readonly surfaceType: 'browser'
}

export interface BrowserPanelRequest {
  readonly ownerSessionKey?: string
  readonly browserSessionId?: string
  readonly ownerRunId?: string
  readonly visible?: boolean
}

/** What puts browsers into the window, and takes them out of it. */
export interface BrowserPanelClient<Request extends BrowserPanelRequest, Attached, Detached, CleanedUp> {
  attachBrowserUsePanel(request: Request): Promise<Attached>
  detachBrowserUsePanel(request: { readonly browserSessionId?: string }): Promise<Detached>
  cleanupBrowserUseSurfaces(): Promise<CleanedUp>
}

interface AttachReply {
  readonly panel?: { readonly attached?: boolean; readonly visible?: boolean }
}

/** Sees to it that no browser lies over another one. One call begins when the one before has ended. */
export function createBrowserSurfaceOwner<
  Request extends BrowserPanelRequest,
  Attached extends AttachReply,
  Detached,
  CleanedUp,
>(client: BrowserPanelClient<Request, Attached, Detached, CleanedUp>) {
  let visibleOwner: BrowserSurfaceOwner | null = null
  let latest: Promise<unknown> = Promise.resolve()

  function inTurn<Reply>(work: () => Promise<Reply>): Promise<Reply> {
    const reply = latest.then(work)
    latest = reply.catch(() => undefined)
    return reply
  }

  return {
    getVisibleBrowserSurfaceOwner: (): BrowserSurfaceOwner | null => visibleOwner && { ...visibleOwner },

    async attachOwnedBrowserUsePanel(request: Request): Promise<Attached> {
      const owner = ownerOf(request)
      if (!owner) {
        throw new Error(
          'BROWSER_SURFACE_OWNER_REQUIRED: visible browser attach requires ownerSessionKey and browserSessionId',
        )
      }
      return inTurn(async () => {
        const isVisible = request.visible !== false
        if (isVisible && visibleOwner && !isSameOwner(visibleOwner, owner)) {
          await client.detachBrowserUsePanel({ browserSessionId: visibleOwner.surfaceId })
          visibleOwner = null
        }
        const reply = await client.attachBrowserUsePanel(request)
        if (isVisible && reply.panel?.attached && reply.panel.visible) visibleOwner = owner
        return reply
      })
    },

    detachOwnedBrowserUsePanel(request: { readonly browserSessionId?: string } = {}): Promise<Detached> {
      return inTurn(async () => {
        const reply = await client.detachBrowserUsePanel(request)
        const named = request.browserSessionId?.trim()
        if (!named || named === visibleOwner?.surfaceId) visibleOwner = null
        return reply
      })
    },

    cleanupOwnedBrowserUseSurfaces(): Promise<CleanedUp> {
      return inTurn(async () => {
        const reply = await client.cleanupBrowserUseSurfaces()
        visibleOwner = null
        return reply
      })
    },
  }
}

function ownerOf({ ownerSessionKey, browserSessionId, ownerRunId }: BrowserPanelRequest): BrowserSurfaceOwner | null {
  const [sessionKey, surfaceId, runId] = [ownerSessionKey, browserSessionId, ownerRunId].map((id) => id?.trim())
  return sessionKey && surfaceId ? { sessionKey, ...(runId && { runId }), surfaceId, surfaceType: 'browser' } : null
}

function isSameOwner(one: BrowserSurfaceOwner, other: BrowserSurfaceOwner): boolean {
  return one.sessionKey === other.sessionKey && one.surfaceId === other.surfaceId && one.runId === other.runId
}
