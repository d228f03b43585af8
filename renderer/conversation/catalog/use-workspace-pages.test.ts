/*
 * Checks that useWorkspacePages stops reading by itself when a folder holds little but runs of one
 * automation. A fake observer reports the folder as visible, and a mocked loadMore adds a hundred
 * runs at a time to the catalog, which makes the composable decide anew whether to read on.
 */
import { expect, test, vi } from 'vitest'
import { computed, createApp, h, nextTick, shallowRef, withDirectives } from 'vue'
import { desktopConversationCatalog } from './app-catalog.ts'
import { foldRuns } from './automation-runs.ts'
import type { CatalogReadState, ConversationCatalogSnapshot } from './catalog-records.ts'
import { catalogRow } from './catalog.fixture.ts'
import { useWorkspacePages } from './use-workspace-pages.ts'
import type { WorkspaceGroup, WorkspaceGroups } from './workspace-groups.ts'

/** Sees everything at once. */
class OpenEye {
  readonly #tell: (entries: object[]) => void
  constructor(tell: (entries: object[]) => void) {
    this.#tell = tell
  }
  observe(target: Element) {
    // Reported a moment later, as a real observer does: the callback in useSight calls `end`,
    // which is assigned only once observe has returned.
    queueMicrotask(() =>
      this.#tell([{ target, isIntersecting: true, boundingClientRect: target.getBoundingClientRect() }]),
    )
  }
  unobserve() {}
  disconnect() {}
}

test('not all runs of years, which take one line, are read for the sake of other lines', async () => {
  // Has to be in place before the composable is set up, since that creates its observer.
  vi.stubGlobal('IntersectionObserver', OpenEye)
  const workspaces: ReadonlyMap<string, CatalogReadState> = new Map()
  const catalog = shallowRef({
    rows: [],
    connection: 'fresh',
    nextCursor: {},
    workspaces,
  } as unknown as ConversationCatalogSnapshot)
  const load = vi.spyOn(desktopConversationCatalog, 'loadMore').mockImplementation(async () => {
    const known = catalog.value.rows
    const run = { kind: 'automation', title: 'Watch the tide' } as const
    const rows = [...known, ...Array.from({ length: 100 }, (_, index) => catalogRow(known.length + index, run))]
    // The folder counts as read only at 5000 rows, after 50 pages, so it isn't running out that
    // ends the reading at 20.
    const state = rows.length < 5000 ? 'partly' : 'whole'
    catalog.value = { ...catalog.value, rows, workspaces: new Map([['harbour', state]]) }
    return true
  })
  const workspaceGroups = computed(() => {
    const { rows } = catalog.value
    return [
      { id: 'harbour', scopeIds: ['harbour'], conversations: rows, lines: foldRuns(rows) } as unknown as WorkspaceGroup,
    ]
  })

  const app = createApp({
    setup() {
      const groups = { workspaceGroups, workspaceCollapsed: () => false } as unknown as WorkspaceGroups
      const { vSight } = useWorkspacePages(catalog, groups)
      // Marking the element with the folder's id is what makes the folder count as seen.
      return () => withDirectives(h('div'), [[vSight, 'harbour']])
    },
  })
  app.mount(document.createElement('div'))
  // The pages come one after another, each needing a few turns of the queue until the watcher asks
  // for the next.
  for (let tick = 0; tick < 200; tick++) await nextTick()
  // All runs fold into one line, so the folder stays short of lines. It is the limit of 2000
  // conversations that stops it: 20 pages of 100.
  expect(load).toHaveBeenCalledTimes(20)
  app.unmount()
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
})
