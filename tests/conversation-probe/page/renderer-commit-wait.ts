import { type MarkdownCommitRecord, RENDERER_COMMIT_EVENT } from '../../../renderer/shell/markdown/surface-types.ts'

export interface RendererCommitExpectation {
  /** Of the last commit that is known. */
  afterSequence: number
  /** Of the text that is to be drawn. */
  contentLength: number
  /** Of the surface that draws it. */
  diagnosticId: string
}

/** Comes back when a markdown surface at or below the target has drawn the text. */
export function waitForRendererCommit(
  target: Element,
  { afterSequence, contentLength, diagnosticId }: RendererCommitExpectation,
  timeoutMs = 1000,
): Promise<MarkdownCommitRecord> {
  const { promise, resolve, reject } = Promise.withResolvers<MarkdownCommitRecord>()
  let latest = 'none'

  function observe(event: Event) {
    const { detail } = event as CustomEvent<MarkdownCommitRecord | null>
    if (!detail) return
    latest = `${detail.sourceSequence}:${detail.contentLength}`
    const isExpected = detail.sourceSequence > afterSequence && detail.contentLength === contentLength
    if (isExpected && blockOf(event.target) === diagnosticId) resolve(detail)
  }

  const timer = setTimeout(() => {
    const text = `Packaged renderer did not commit sequence after ${afterSequence} at content length ${contentLength}`
    const state = `target_connected=${target.isConnected}; latest_commit=${latest}`
    reject(new Error(`${text} within ${timeoutMs}ms (${state})`))
  }, timeoutMs)
  target.addEventListener(RENDERER_COMMIT_EVENT, observe, true)
  return promise.finally(() => {
    clearTimeout(timer)
    target.removeEventListener(RENDERER_COMMIT_EVENT, observe, true)
  })
}

/** A surface has the diagnostic id of the block that it stands in. */
function blockOf(surface: EventTarget | null): string | undefined {
  return (surface as Element | null)?.closest<HTMLElement>('[data-timeline-block-id]')?.dataset['timelineBlockId']
}
