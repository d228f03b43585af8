/*
 * Drives the reconciler with fake timers against an in-memory list of conversations and decks. The
 * harness records which artifacts were asked for, which conversations were read and which list
 * pages were fetched, and a map of error codes makes chosen ids fail. Tests start the reconciler,
 * let its first look settle, then move the clock by one pause or more and compare the records.
 * State that outlives a reconciler, the delivery memory and the seen conversations, is passed in
 * so that a second one can take it over.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import {
  type ArtifactWorkspaceReconcilerOptions,
  createArtifactWorkspaceReconciler,
  createDeliveryMemory,
} from './artifact-workspace-reconciler.ts'
import { keepSeenConversations } from './seen-conversations.ts'

// Has to come before a reconciler is created, because that is when it takes Date.now as its clock.
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/**
 * What is left out means active, in a workspace, at revision '1', changed at 0 and without a
 * running agent.
 */
interface TestConversation {
  id: string
  lifecycle?: 'archived'
  workspace?: false
  revision?: string
  /** In milliseconds since 1970. */
  changedAt?: number
  isActive?: boolean
  decks: Record<string, string>
}

/** Lists conversations as the device does, in pages of two. */
function createTestReconciler(
  conversations: TestConversation[],
  { delivered, seen }: Pick<ArtifactWorkspaceReconcilerOptions, 'delivered' | 'seen'> = {},
) {
  const delivering: string[] = []
  const listed: string[] = []
  const asked: string[] = []
  // Maps the id of an artifact or a conversation to the error code it fails with, until the entry
  // is deleted.
  const failing = new Map<string, string>()
  const warn = vi.fn()
  const reconciler = createArtifactWorkspaceReconciler({
    ...(delivered && { delivered }),
    ...(seen && { seen }),
    logger: { warn },
    async materialize({ artifactId }) {
      // Recorded before the failure is thrown, so failed tries count as well.
      delivering.push(artifactId)
      const code = failing.get(artifactId)
      if (code) throw Object.assign(new Error(code), { code })
    },
    productPort: {
      async listConversations({ lifecycle, after }) {
        const all = conversations.filter((conversation) => (conversation.lifecycle ?? 'active') === lifecycle)
        // The cursor is simply the index of the next conversation, and the log then reads "active
        // 2" for the second page.
        const start = Number((after as { at?: number } | undefined)?.at ?? 0)
        asked.push(`${lifecycle} ${start}`)
        return {
          conversations: all.slice(start, start + 2).map(({ id, workspace, revision, changedAt = 0, isActive }) => ({
            conversation_id: id,
            ...(workspace !== false && { workspace_id: 'w' }),
            latest_cursor: revision ?? '1',
            updated_at: new Date(changedAt).toISOString(),
            has_active_run: isActive ?? false,
          })),
          ...(start + 2 < all.length && { next_cursor: { at: start + 2 } }),
        }
      },
      async listArtifacts(id, { beforeArtifactId }) {
        listed.push(id)
        const code = failing.get(id)
        if (code) throw Object.assign(new Error(code), { code })
        const decks = Object.entries(conversations.find((conversation) => conversation.id === id)?.decks ?? {})
        // Pages hold one artifact each. Without a cursor findIndex gives -1, so the start is 0;
        // with the first deck as cursor it is 1.
        const start = decks.findIndex(([deck]) => deck === beforeArtifactId) + 1
        const artifacts = decks.slice(start, start + 1).map(([artifact_id, current_version]) => ({
          artifact_id,
          current_version,
          kind: artifact_id.startsWith('note') ? ('note' as const) : ('presentation' as const),
        }))
        const has_more = start + 1 < decks.length
        return { artifacts, has_more, ...(has_more && { next_before_artifact_id: decks[start]?.[0] }) }
      },
    },
  })
  // Clears the records and passes one pause of ten seconds, so the result shows what a single
  // further look did. A conversation is read once for each page of artifacts, hence the set.
  const scan = async () => {
    delivering.length = 0
    listed.length = 0
    asked.length = 0
    await vi.advanceTimersByTimeAsync(10_000)
    return { delivering: [...delivering], listed: [...new Set(listed)] }
  }
  return { reconciler, delivering, asked, failing, warn, scan }
}

test('presentations of workspaces are delivered once, those of archived conversations last', async () => {
  const talk = { id: 'talk', decks: { deck: '1', 'note-a': '1', other: '1' } }
  const conversations: TestConversation[] = [
    { id: 'old', lifecycle: 'archived', decks: { oldest: '1' } },
    talk,
    { id: 'private', workspace: false, decks: { secret: '1' } },
    { id: 'third', decks: { last: '1' } },
  ]
  const { reconciler, delivering, scan } = createTestReconciler(conversations)
  reconciler.start()
  // A second start while running must not bring a second round of deliveries.
  reconciler.start()
  // Passes no time, but lets the promises of the first look settle.
  await vi.advanceTimersByTimeAsync(0)
  // The note and the conversation without a workspace are left out, and "oldest" comes last
  // although its conversation stands first in the list.
  expect(delivering).toEqual(['deck', 'other', 'last', 'oldest'])

  // The revisions are unchanged, so not even the artifacts are listed again.
  expect(await scan()).toEqual({ delivering: [], listed: [] })
  Object.assign(talk, { revision: '2', decks: { deck: '2', other: '1' } })
  // The new revision has the conversation read again, but "other" is still at version 1, which is
  // remembered as delivered.
  expect(await scan()).toEqual({ delivering: ['deck'], listed: ['talk'] })
  await reconciler.stop()
  Object.assign(talk, { revision: '3', decks: { deck: '3' } })
  expect(await scan()).toEqual({ delivering: [], listed: [] })
})

test('a failed delivery comes again after a minute, and is told once for each reason', async () => {
  const { reconciler, failing, warn, scan } = createTestReconciler([{ id: 'talk', decks: { deck: '1' } }])
  failing.set('deck', 'DISK_FULL')
  reconciler.start()
  await vi.advanceTimersByTimeAsync(0)
  const soon = await scan()
  // The conversation is read again because something is left to do there, yet the delivery itself
  // waits until its minute is over.
  expect(soon).toEqual({ delivering: [], listed: ['talk'] })
  // The clock now stands at 70 seconds. The second try came at 60 and failed with the same code,
  // so there is still one warning.
  await vi.advanceTimersByTimeAsync(60_000)
  expect(warn.mock.calls).toEqual([['Artifact workspace delivery failed', { artifactId: 'deck', code: 'DISK_FULL' }]])

  // The user has deleted the file: that is settled.
  failing.set('deck', 'ARTIFACT_WORKSPACE_FILE_MISSING')
  // Reaches 140 seconds and so includes the try at 120. Its code is a new one, which gives the
  // second warning, and it settles the artifact.
  await vi.advanceTimersByTimeAsync(70_000)
  expect(warn).toHaveBeenCalledTimes(2)
  expect(await scan()).toEqual({ delivering: [], listed: [] })
  await reconciler.stop()
})

test('a conversation that cannot be read keeps no other from its files, and one that is gone is forgotten', async () => {
  // Left over from an earlier run. The lists don't contain this conversation, so it is visited
  // only because it is stored as unfinished.
  const memory = new Map<string, unknown>([['ann', { upTo: 0, unfinished: ['gone'] }]])
  const store = {
    read: async (key: string) => memory.get(key),
    write: async (...entry: [string, unknown]) => memory.set(...entry),
  }
  const conversations: TestConversation[] = [
    { id: 'broken', decks: { lost: '1' } },
    { id: 'talk', decks: { deck: '1' } },
  ]
  const { reconciler, delivering, failing, warn, scan } = createTestReconciler(conversations, {
    seen: keepSeenConversations(store, 'ann'),
  })
  failing.set('gone', 'CONVERSATION_NOT_FOUND').set('broken', 'RUNTIME_FAILED')
  reconciler.start()
  await vi.advanceTimersByTimeAsync(0)
  expect(delivering).toEqual(['deck'])
  // The talk is done and the forgotten conversation isn't asked for again; the broken one stays
  // unfinished and is read at the next look.
  expect(await scan()).toEqual({ delivering: [], listed: ['broken'] })
  // Two failed looks give one warning as the code is the same, and the conversation that is gone
  // gives none.
  expect(warn.mock.calls).toEqual([
    ['Artifact workspace scan failed', { conversationId: 'broken', code: 'RUNTIME_FAILED' }],
  ])
  failing.delete('broken')
  expect(await scan()).toEqual({ delivering: ['lost'], listed: ['broken'] })
  await reconciler.stop()
  expect(memory.get('ann')).toMatchObject({ unfinished: [] })
})

test('the next reconciler of the same account knows what was delivered', async () => {
  const memory = createDeliveryMemory()
  const conversations = [{ id: 'talk', decks: { deck: '1' } }]
  // The memory holds one account at a time: ada's second reconciler finds the deck delivered,
  // bob's starts empty, and that makes ada's last one deliver again.
  for (const [account, delivers] of [
    ['ada', 1],
    ['ada', 0],
    ['bob', 1],
    ['ada', 1],
  ] as const) {
    const { reconciler, delivering } = createTestReconciler(conversations, { delivered: memory(account) })
    reconciler.start()
    await vi.advanceTimersByTimeAsync(0)
    await reconciler.stop()
    expect([account, delivering.length]).toEqual([account, delivers])
  }
})

test('a look ends where nothing is new, also after a restart, and comes back to what is unfinished', async () => {
  const memory = new Map<string, unknown>()
  // Each call makes a new store over the same map, as a restart would.
  const seen = () =>
    keepSeenConversations(
      { read: async (key) => memory.get(key), write: async (...entry) => memory.set(...entry) },
      'ann',
    )
  // Newest first, since a look stops at the first page whose oldest change lies before the last
  // one seen.
  const conversations: TestConversation[] = [5, 4, 3, 2, 1].map((changedAt) => {
    return { id: `talk-${changedAt}`, changedAt, decks: { [`deck-${changedAt}`]: '1' } }
  })
  const first = createTestReconciler(conversations, { seen: seen() })
  first.failing.set('deck-1', 'DISK_FULL')
  first.reconciler.start()
  await vi.advanceTimersByTimeAsync(0)
  expect(first.asked).toEqual(['active 0', 'active 2', 'active 4', 'archived 0'])
  // The first page ends with change 4, below the 5 already seen, so paging stops there. The failed
  // conversation is further down and is reached through the unfinished ones, but its retry isn't
  // due yet.
  expect(await first.scan()).toEqual({ delivering: [], listed: ['talk-1'] })
  expect(first.asked).toEqual(['active 0', 'archived 0'])
  await first.reconciler.stop()

  conversations.unshift({ id: 'talk-6', changedAt: 6, decks: { 'deck-6': '1' } })
  const second = createTestReconciler(conversations, { seen: seen() })
  second.reconciler.start()
  await vi.advanceTimersByTimeAsync(0)
  expect(second.delivering).not.toContain('deck-2')
  // The new reconciler has no delivery memory and so also asks for decks on the pages it reads,
  // which is why the list is not compared exactly.
  expect(second.delivering).toEqual(expect.arrayContaining(['deck-6', 'deck-1']))
  // The first page ends with change 5, which isn't older than the last one seen, so a second page
  // is read. That one ends with 3 and closes the look.
  expect(second.asked).toEqual(['active 0', 'active 2', 'archived 0'])
  await second.reconciler.stop()
  expect(memory.get('ann')).toEqual({ upTo: 6, unfinished: [] })
})
