/*
 * Puts a snapshot through 150 changes and checks each result twice: once against the last
 * faultless snapshot and once from scratch. Both answers must name the same faults. A result
 * without a fault becomes the base of the next step, while a faulty one is dropped.
 */
import { expect, test } from 'vitest'
import { aConversation, anItem, aRun } from './conversation.fixture.ts'
import { RunId, TimelineItemId } from './identifiers.ts'
import { PersistentOverlayMap } from './overlay-map.ts'
import { validateConversationSnapshot } from './snapshot-check.ts'
import type { ConversationSnapshot } from './snapshot.ts'

test('finds the same faults when it looks only at what is new', () => {
  let faultless = aConversation({
    runs: [aRun('a'), aRun('b')],
    items: Array.from({ length: 200 }, (_, index) => anItem(`item-${index}`, { runId: RunId(index % 2 ? 'a' : 'b') })),
  })
  const first = faultless.timelineOrder[0]!
  // An id that is already there gets its item replaced. A new id doesn't enter timelineOrder, so
  // adding it that way alone is a fault.
  const put = (snapshot: ConversationSnapshot, ...items: ReturnType<typeof anItem>[]): ConversationSnapshot => ({
    ...snapshot,
    timeline: items.reduce((timeline, item) => PersistentOverlayMap.set(timeline, item.id, item), snapshot.timeline),
  })
  const changes: ((snapshot: ConversationSnapshot) => ConversationSnapshot)[] = [
    (snapshot) => put(snapshot, anItem(first, { text: 'more' })),
    (snapshot) => put(snapshot, anItem(first, { runId: RunId('missing') })),
    (snapshot) => put(snapshot, anItem('unordered')),
    (snapshot) => ({
      ...put(snapshot, anItem('new')),
      timelineOrder: [...snapshot.timelineOrder, TimelineItemId('new')],
    }),
    (snapshot) => ({ ...snapshot, timelineOrder: [...snapshot.timelineOrder, first] }),
    (snapshot) => ({ ...snapshot, timelineOrder: snapshot.timelineOrder.slice(1) }),
    (snapshot) => ({ ...snapshot, timeline: new Map([...snapshot.timeline].slice(1)) }),
    (snapshot) => ({ ...snapshot, runs: new Map([...snapshot.runs].slice(1)) }),
    // Another item in place of one, in a list of the same length.
    (snapshot) => ({
      ...snapshot,
      timeline: new Map([...snapshot.timeline].slice(1)).set(TimelineItemId('x'), anItem('x')),
    }),
  ]
  let faults = 0
  for (let step = 0; step < 150; step++) {
    // 7 shares no factor with the 9 changes, so the picks run 0, 7, 5, 3, 1, 8, 6, 4, 2 and then
    // repeat.
    const next = changes[(step * 7) % changes.length]!(faultless)
    const found = validateConversationSnapshot(next, faultless)
    const all = validateConversationSnapshot(next)
    // Compared as sets, because the shorter check may come upon the faults in another order.
    expect(new Set(found.map(({ path, message }) => path + message))).toEqual(
      new Set(all.map(({ path, message }) => path + message)),
    )
    // The check may lean only on a snapshot without faults. Adding "new" passes once; from then on
    // it repeats an id in the order.
    if (all.length === 0) faultless = next
    else faults++
  }
  // Two empty answers are equal too, so enough steps must really have been faulty.
  expect(faults).toBeGreaterThan(50)
})
