/*
 * Runs `decorateMarkdown` over the blocks of a surface when its content, settings, DOM or size
 * change. Watchers and observers note the blocks concerned in `changed` and call `schedule`, which
 * gathers their calls into one `run` in a microtask. `run` waits for Vue to draw, stops observing,
 * decorates the noted blocks, observes again and reports through `commit`. Nothing is decorated
 * before mounting or after unmounting.
 */
import { nextTick, onBeforeUnmount, onMounted, readonly, ref, watch, type Ref } from 'vue'
import { getLogger } from '../diagnostics/logger.ts'
import { translate, useLocalizedText } from '../text/translate.ts'
import { decorateMarkdown, type DecorationContext } from './decoration.ts'
import { holdColumns, letColumnsGo } from './still-columns.ts'
import { RENDERER_COMMIT_EVENT, type MarkdownCommitRecord, type MarkdownRendererProps } from './surface-types.ts'

type SurfaceProps = Required<Omit<MarkdownRendererProps, 'nodes' | 'platformActions'>> &
  Pick<MarkdownRendererProps, 'nodes'> & { diagnosticId?: string }

interface CommitListeners {
  layoutCommit(): void
  diagnosticCommit(record: MarkdownCommitRecord): void
}

/**
 * Makes links and paths active after every change of what is drawn, and tells that the change is there. Answers the
 * workspace of the surface: the first one that it got.
 */
export function useDecoration(
  surface: Readonly<Ref<HTMLElement | null>>,
  props: SurfaceProps,
  listeners: CommitListeners,
): { latchedRoot: Readonly<Ref<string>> } {
  const logger = getLogger('QuillsteadMarkdownSurface')
  const { localeRevision } = useLocalizedText()
  const latchedRoot = ref('')
  let sourceSequence = 0
  let sourceObservedAt = 0
  let isPending = false
  let isMounted = false
  /** The blocks to look at, or all of them. */
  let changed: Set<Node> | 'all' = 'all'
  /** The block that was still being written. */
  let openEnd: Element | undefined

  // Runs once during setup, so the variables above must be declared by then. `schedule` does
  // nothing yet; mounting asks for the first run.
  watch(
    () => [props.content, props.nodes],
    () => {
      sourceSequence += 1
      sourceObservedAt = performance.now()
      latchRoot()
      schedule()
    },
    { immediate: true },
  )
  watch(
    () => props.workspaceRoot,
    () => latchRoot() && scheduleAll(),
  )
  watch(() => props.streaming, schedule)
  watch(
    () => [
      props.viewportOwner,
      props.interactive,
      props.externalUrlOpenMode,
      props.localPathOpenMode,
      localeRevision.value,
    ],
    scheduleAll,
  )

  const subtree = new MutationObserver((records) => {
    records.forEach(noteChange)
    schedule()
  })
  // A new size marks no block, yet the run that it causes reports `layoutCommit`.
  const size = new ResizeObserver(schedule)

  onMounted(() => {
    isMounted = true
    observe()
    size.observe(surface.value!)
    scheduleAll()
  })
  onBeforeUnmount(() => {
    isMounted = false
    subtree.disconnect()
    size.disconnect()
  })

  function latchRoot(): boolean {
    // The answer is true only for the call that sets the root, and a blank root doesn't count as
    // one.
    if (latchedRoot.value || !props.workspaceRoot.trim()) return false
    latchedRoot.value = props.workspaceRoot.trim()
    return true
  }

  /** The blocks lie below the renderers, and those below the surface. */
  function noteChange({ target, addedNodes }: MutationRecord) {
    if (changed === 'all') return
    // Climbs to the block around the change. When the change is in the list of blocks itself there
    // is none, and the added nodes are the new blocks.
    let block: Node | null = target
    while (block && block.parentElement?.parentElement !== surface.value) block = block.parentNode
    for (const node of block ? [block] : addedNodes) changed.add(node)
  }

  function scheduleAll() {
    changed = 'all'
    schedule()
  }

  function schedule() {
    if (isPending || !isMounted) return
    isPending = true
    queueMicrotask(() => {
      run().catch((error: unknown) => logger.error('Links could not be made active', error))
    })
  }

  async function run() {
    // Freed before the wait, so that a change during it gets a run of its own.
    isPending = false
    const startedAt = performance.now()
    // Watchers fire before Vue updates the DOM, so the new blocks are there only after this.
    await nextTick()
    const root = surface.value
    if (!isMounted || !root) return
    // What the decoration itself changes is no reason to run again.
    subtree.takeRecords().forEach(noteChange)
    // This drops records that are still waiting, hence they were taken just before. From here to
    // `observe` nothing is awaited, so no other change can slip by.
    subtree.disconnect()
    const allBlocks = () => new Set<Node>([...root.children].flatMap(({ children }) => [...children]))
    const blocks = changed === 'all' ? allBlocks() : changed
    // What is noted from now on belongs to the next run, and this one may add to `blocks`.
    changed = new Set()
    const end = props.streaming ? findLastBlock(root) : undefined
    // When another block follows or the streaming ends, the block that was open is decorated once
    // more, now without `streaming`.
    if (openEnd && openEnd !== end) {
      blocks.add(openEnd)
      letColumnsGo(openEnd)
    }
    if (end) holdColumns(end)
    openEnd = end
    const context = createDecorationContext()
    for (const block of blocks) {
      if (block instanceof HTMLElement) decorateMarkdown(block, { ...context, streaming: block === end })
    }
    observe()
    commit(root, startedAt)
  }

  function createDecorationContext(): Omit<DecorationContext, 'streaming'> {
    const { interactive, externalUrlOpenMode, localPathOpenMode } = props
    return { workspaceRoot: latchedRoot.value, interactive, externalUrlOpenMode, localPathOpenMode, translate }
  }

  function observe() {
    subtree.observe(surface.value!, { subtree: true, childList: true, characterData: true, attributeFilter: ['href'] })
  }

  function commit(root: HTMLElement, startedAt: number) {
    listeners.layoutCommit()
    if (!props.diagnosticId) return
    const committedAt = performance.now()
    // New content during the wait for Vue can move `sourceObservedAt` past `startedAt`, hence the
    // 0. Observed at 100, started at 103 and committed at 110 gives 3 of delay, 7 of rendering and
    // 10 in all.
    const queueDelayMs = Math.max(0, startedAt - sourceObservedAt)
    const record: MarkdownCommitRecord = {
      sourceSequence,
      streaming: props.streaming,
      contentLength: props.content.length,
      stableBlockCount: [...root.children].reduce((count, piece) => count + piece.childElementCount, 0),
      renderPath: 'markstream-nodes',
      sourceObservedAt,
      scheduleMs: queueDelayMs,
      queueDelayMs,
      renderMs: Math.max(0, committedAt - startedAt),
      committedAt,
      totalLatencyMs: Math.max(0, committedAt - sourceObservedAt),
    }
    listeners.diagnosticCommit(record)
    root.dispatchEvent(new CustomEvent(RENDERER_COMMIT_EVENT, { detail: record }))
  }

  return { latchedRoot: readonly(latchedRoot) }
}

function findLastBlock(root: HTMLElement): Element | undefined {
  // Renderers that have no block yet are passed over.
  return [...root.children].findLast((piece) => piece.lastElementChild)?.lastElementChild ?? undefined
}
