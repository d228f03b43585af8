/*
 * Checks how the projection cuts a long conversation to its newest items, counts what it dropped,
 * joins older history, remembers refusals and turns away what doesn't fit. Most tests write their
 * items as short texts and read the result back in the same form, so that order and places are
 * compared at once. Where `toBe` stands, the identity of an object is the point, not just its
 * content.
 */
import { expect, test } from 'vitest'
import { aConversation, anEvent, anItem, aRun, type ConversationParts } from './conversation.fixture.ts'
import { ConversationId, RunId, TimelineItemId } from './identifiers.ts'
import { PersistentOverlayMap } from './overlay-map.ts'
import type { ConversationSnapshot } from './snapshot.ts'
import { WorkbenchConversationProjection } from './workbench-projection.ts'

/** Items named a, b and so on, as the places in front of them tell: "0a 1b". */
const items = (text: string): ConversationParts => ({
  items: text
    .split(' ')
    .filter(Boolean)
    .map((place) => anItem(place.slice(1), { order: Number(place[0]) })),
})
/**
 * Walks the list of ids and looks each one up, so an id without an item would show up as
 * "undefined" before its name.
 */
const shown = ({ timeline, timelineOrder }: ConversationSnapshot) =>
  timelineOrder.map((id) => `${timeline.get(id)?.order}${id}`).join(' ')

test('keeps the newest items of a long conversation, and counts the others', () => {
  // One of the three items is too many, and 5 were dropped before: 1 + 5 = 6.
  const projection = new WorkbenchConversationProjection(aConversation(items('0a 1b 2c')), { maxTimelineItems: 2 }, 5)
  expect(shown(projection.snapshot.conversation)).toBe('1b 2c')
  expect(projection.snapshot.window).toEqual({ droppedTimelineItems: 6, firstRetainedItemId: 'b' })

  // The two items that were kept and the new one make three, so "b" falls out and the count goes
  // from 6 to 7.
  const { conversation } = projection.apply(anEvent('timeline.item.upserted', { item: anItem('d', { order: 3 }) }))
  expect(shown(conversation)).toBe('2c 3d')
  // The map must lose the dropped items as well as the list, which `shown` alone wouldn't reveal.
  expect([...conversation.timeline.keys()]).toEqual(['c', 'd'])
  expect(projection.snapshot.window.droppedTimelineItems).toBe(7)

  // The checkpoint holds two items and the count of 7. The smaller limit drops one more, which
  // makes 8.
  const restored = WorkbenchConversationProjection.fromCheckpoint(projection.checkpoint(), { maxTimelineItems: 1 })
  expect(restored.snapshot.window).toEqual({ droppedTimelineItems: 8, firstRetainedItemId: 'd' })

  projection.replaceSnapshot(aConversation())
  // Strict, because `firstRetainedItemId` must be missing from an empty window, not merely
  // undefined.
  expect(projection.snapshot.window).toStrictEqual({ droppedTimelineItems: 0 })
})

test('a long conversation that comes whole with each event is cut once, and its unchanged items stay the same', () => {
  const projection = new WorkbenchConversationProjection(aConversation(), { maxTimelineItems: 2 })
  const replace = (snapshot: ConversationSnapshot) =>
    projection.apply(anEvent('conversation.snapshot.replaced', { snapshot, snapshotCursor: 1, recentEventIds: [] }))
      .conversation
  const whole = aConversation(items('0a 1b 2c'))
  const first = replace(whole)
  const last = anItem('c', { order: 2, text: 'more' })
  const timeline = PersistentOverlayMap.set(whole.timeline, last.id, last)
  // The list of ids is the same object as in `whole`, which lets the projection reuse its last cut
  // and put only the changed "c" into it.
  const second = replace({ ...whole, timeline })
  // Each whole conversation is counted anew, so two of them with one item too many give 1, not 2.
  expect(projection.snapshot.window.droppedTimelineItems).toBe(1)
  expect(second.timelineOrder).toBe(first.timelineOrder)
  expect([...second.timeline.values()]).toEqual([anItem('b'), last])
  // An item that is out of sight stays there.
  const hidden = anItem('a', { text: 'late' })
  // The overlay now reports "a" as changed, but the window doesn't hold it. If it were put in
  // regardless, the size would be 3 and the list wouldn't name it.
  const third = replace({ ...whole, timeline: PersistentOverlayMap.set(timeline, hidden.id, hidden) })
  expect(third.timeline.size).toBe(2)
})

test('puts older history in front, and keeps what the page knows better', () => {
  const run = aRun('run', { status: 'completed' })
  const current = aConversation({ ...items('0c 1d'), runs: [run] }, { revision: 3, capabilities: ['y', 'x'] })
  const projection = new WorkbenchConversationProjection(current)
  const older = aConversation({ ...items('0a 1b'), runs: [aRun('run'), aRun('old')] })
  // The older history knows "c" and "d" by their new places 2 and 3, while the page still has them
  // at 0 and 1. Without the new numbers they would mix with "a" and "b".
  const renumbered = { timeline: new Map([...older.timeline, ...aConversation(items('2c 3d')).timeline]) }
  const timelineOrder = [...renumbered.timeline.keys()]
  projection.mergeOlderSnapshot({ ...older, ...renumbered, timelineOrder, title: 'Old', capabilities: ['x'] })

  const { conversation } = projection.snapshot
  expect(shown(conversation)).toBe('0a 1b 2c 3d')
  // The higher revision stays and the title is filled in from the older history. Capabilities are
  // joined with the older ones first, hence "x" before "y".
  expect(conversation).toMatchObject({ revision: 3, title: 'Old', capabilities: ['x', 'y'] })
  // Both sides have this run, and the page's own object wins. The run "old" is known only to the
  // older history and is added.
  expect(conversation.runs.get(RunId('run'))).toBe(run)
  expect(conversation.runs.size).toBe(2)
})

test('older history that was read before the last events leaves the places alone', () => {
  const current = aConversation(items('0a 1b 2c'), { replay: { cursor: 9, recentEventIds: [] } })
  const projection = new WorkbenchConversationProjection(current)
  // Cursor 8 is behind 9, so the older numbers 0 and 1 for "b" and "c" are ignored. If they
  // counted, "b" would share place 0 with "a".
  projection.mergeOlderSnapshot(aConversation(items('0b 1c'), { replay: { cursor: 8, recentEventIds: [] } }))
  expect(shown(projection.snapshot.conversation)).toBe('0a 1b 2c')
  expect(projection.snapshot.conversation.timeline.get(TimelineItemId('b'))).toBe(
    current.timeline.get(TimelineItemId('b')),
  )
})

test('remembers the latest refusals, until the conversation comes anew', () => {
  const projection = new WorkbenchConversationProjection(aConversation(), { maxRejections: 2 })
  // None of these runs is in the conversation, so each event is refused.
  const refuse = (id: string) => anEvent('run.status.changed', { runId: RunId(id), status: 'running' })
  const outcomes = projection.applyAll([refuse('a'), refuse('b'), anEvent('owner.event.observed', {}), refuse('c')])
  expect(outcomes.map(({ disposition }) => disposition)).toEqual(['rejected', 'rejected', 'applied', 'rejected'])
  // With room for two, the refusal of "a" makes way for that of "c". The applied event between
  // them clears nothing.
  expect(projection.snapshot.recentRejections.map(({ message }) => message)).toEqual([
    'Run b does not exist',
    'Run c does not exist',
  ])
  projection.replaceSnapshot(aConversation())
  expect(projection.snapshot.recentRejections).toEqual([])
})

test('refuses what is no conversation of its own, and stays as it is', () => {
  const projection = new WorkbenchConversationProjection(aConversation())
  const { conversation } = projection.snapshot
  const foreign = aConversation({}, { id: ConversationId('other') })
  const broken = aConversation({}, { timelineOrder: [TimelineItemId('a')] })
  for (const take of ['replaceSnapshot', 'mergeOlderSnapshot'] as const) {
    expect(() => projection[take](foreign)).toThrow('Projection identity mismatch: other != conversation')
  }
  expect(() => projection.replaceSnapshot(broken)).toThrow('timeline.a: Timeline order references a missing item')
  // The checks come before anything is assigned, so a refused conversation leaves even the same
  // object in place.
  expect(projection.snapshot.conversation).toBe(conversation)
  for (const maxTimelineItems of [0, 1.5]) {
    // The conversation is broken as well, yet the error names the limit, because the constructor
    // checks its options first.
    const construct = () => new WorkbenchConversationProjection(broken, { maxTimelineItems })
    expect(construct).toThrow('maxTimelineItems must be a positive integer')
  }
})
