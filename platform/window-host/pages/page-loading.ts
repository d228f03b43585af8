import type { DevtoolsSession } from '../devtools/session.ts'

/** Follows the documents of a page's main frame. */
export interface PageLoading {
  isLoading(): boolean
  /** Settles when the document at this address has loaded with all that belongs to it. */
  load(engineUrl: string): Promise<void>
}

export interface PageLoadingDependencies {
  finished(): void
  complain(error: unknown): void
}

export function followLoading(
  session: DevtoolsSession,
  mainFrameId: string,
  { finished, complain }: PageLoadingDependencies,
): PageLoading {
  const loaded = new Set<string>()
  const awaited = new Map<string, () => void>()
  let isLoading = false
  let current = { loaderId: '', url: '' }

  session.on('Page.frameStartedLoading', ({ frameId }) => {
    if (frameId === mainFrameId) isLoading = true
  })
  session.on('Page.frameStoppedLoading', ({ frameId }) => {
    if (frameId === mainFrameId) isLoading = false
  })
  session.on('Page.frameNavigated', ({ frame }) => {
    if (frame.id !== mainFrameId) return
    current = frame
    loaded.clear()
  })
  session.on('Page.lifecycleEvent', ({ frameId, loaderId, name }) => {
    if (name !== 'load' || frameId !== mainFrameId || loaderId !== current.loaderId) return
    isLoading = false
    loaded.add(loaderId)
    if (!isBlank(current.url)) finished()
    awaited.get(loaderId)?.()
  })
  session.send('Page.setLifecycleEventsEnabled', { enabled: true }).catch(complain)

  return {
    isLoading: () => isLoading,
    async load(engineUrl) {
      const { loaderId, errorText } = await session.send('Page.navigate', { url: engineUrl })
      if (errorText) throw new Error(errorText)
      // A step within the same document has no loader.
      if (!loaderId || loaded.has(loaderId)) return
      await Promise.race([
        new Promise<void>((resolve) => awaited.set(loaderId, resolve)),
        session.closed.then(() => {
          throw new Error('the window was closed')
        }),
      ]).finally(() => awaited.delete(loaderId))
    },
  }
}

/** What a new window shows, and the engine's own error page. */
function isBlank(url: string): boolean {
  return /^(data|about|chrome-error):/.test(url)
}
