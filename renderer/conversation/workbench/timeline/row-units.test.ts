/*
 * Checks how entries are prepared and cut into the units of the timeline. One half covers the
 * cutting itself, the estimated heights and the reuse of units while an answer grows. The other
 * covers which questions are left out beforehand, and what becomes of the files that hang on them.
 * Several checks ask for the very same object, not just an equal one, because unchanged parts are
 * meant to be recognised by identity.
 */
import { expect, it } from 'vitest'
import type { ConversationEntry } from '../../domain/entry.ts'
import { ArtifactId, RunId } from '../../domain/identifiers.ts'
import { anEntry, aQuestion } from '../../projections/entry.fixture.ts'
import { TimelineRowProjector } from '../../projections/timeline-row-projector.ts'
import { prepareTimelineEntries, withoutAnsweredQuestions, withoutQuestions } from './prepare-entries.ts'
import { estimateBlockHeight, projectRowUnits, TimelineRowUnitProjector } from './row-units.ts'

/**
 * The position is part of the id, so an expected 'message 2' shows which part it was.
 */
const parts = (...kinds: ConversationEntry['kind'][]) =>
  kinds.map((kind, index) => anEntry(`${kind} ${index}`, { kind }))
const answer = (blocks: ConversationEntry[]) => anEntry('answer', { blocks })

it('cuts an answer into thoughts, texts and steps by the half dozen', () => {
  const steps = projectRowUnits(answer(parts(...Array.from({ length: 14 }, () => 'tool' as const))))
  // Fourteen steps make 6, 6 and 2, and each offset counts the steps in the units before.
  expect(steps.map(({ blocks, toolStepOffset, segment }) => [blocks.length, toolStepOffset, segment])).toEqual([
    [6, 0, 'first'],
    [6, 6, 'middle'],
    [2, 12, 'last'],
  ])

  const mixed = projectRowUnits(answer(parts('reasoning', 'reasoning', 'message', 'tool')))
  // Both thoughts share a unit, named after the first of them, so the message starts at part 2.
  expect(mixed.map(({ id, blockIndexOffset, estimatedHeight }) => [id, blockIndexOffset, estimatedHeight])).toEqual([
    ['answer::reasoning:reasoning 0', 0, 104],
    ['answer::message 2', 2, 104],
    ['answer::tool 3', 3, 104],
  ])

  // A change of run cuts as well, though two steps would easily fit into one unit.
  const ofTwoRuns = parts('tool', 'tool').map((part, index) => ({ ...part, runId: RunId(`run ${index}`) }))
  expect(projectRowUnits(answer(ofTwoRuns))).toHaveLength(2)
  expect(projectRowUnits(aQuestion('question'))).toMatchObject([{ id: 'question', segment: 'single' }])
})

// Line breaks count as well as length: four of them come out higher than 150 letters. Even an
// empty text takes up 72, and 2400 is the limit, whether many lines or one long one lead there.
it.each([
  ['x'.repeat(150), 109],
  ['', 72],
  ['\n'.repeat(4), 159],
  ['\n'.repeat(499), 2400],
  ['x'.repeat(50_000), 2400],
])('estimates how high a text will be', (text, height) => {
  expect(estimateBlockHeight(anEntry('text', { text }))).toBe(height)
})

it('gives the same units for what has not changed while an answer grows', () => {
  const rows = new TimelineRowProjector()
  const projector = new TimelineRowUnitProjector()
  // Arguments are evaluated from left to right, so the mode is the one that this very call of
  // project has left behind.
  const project = (entries: ConversationEntry[]) => projector.project(rows.project(entries), rows.lastProjectionMode)
  const entries = [aQuestion('question'), anEntry('text'), aQuestion('other'), anEntry('growing')]
  const before = project(entries)
  // with() copies the list but keeps the other entries as the same objects, which is why their
  // units can be kept too.
  const after = project(entries.with(3, anEntry('growing', { text: 'It grows', updatedAt: 2 })))
  expect(after).toHaveLength(before.length)
  expect(after.map((unit, index) => unit === before[index])).toEqual([true, true, true, false])
  const longer = project([
    ...entries.with(3, anEntry('growing', { text: 'It grows on', updatedAt: 3 })),
    aQuestion('new'),
  ])
  expect(longer.slice(0, 3)).toEqual(before.slice(0, 3))
  expect(longer.at(-1)!.id).toBe('new')
})

it('leaves out the question that stands in place of the composer, and no other', () => {
  // The id serves as approval id as well, so the question in the dock can be matched by it.
  const ask = (id: string) => anEntry(id, { kind: 'approval', approvalStatus: 'pending', approvalId: id as never })
  const entries = [ask('first'), anEntry('text'), ask('second')]
  const inDock = { id: 'first' } as NonNullable<Parameters<typeof prepareTimelineEntries>[1]>
  expect(prepareTimelineEntries(entries)).toBe(entries)
  expect(prepareTimelineEntries(entries, inDock)).toEqual(entries.slice(1))
  // Asked twice with the same list and question, it answers with the same array. Where nothing is
  // left out, that is the list passed in.
  expect(prepareTimelineEntries(entries, inDock)).toBe(prepareTimelineEntries(entries, inDock))
  expect(prepareTimelineEntries(entries, { ...inDock, id: 'gone' })).toBe(entries)
})

it('keeps what a run has made when its last question goes, since the user has answered it or stopped the run', () => {
  const file = { id: ArtifactId('file'), name: 'a.txt', mediaType: 'text/plain', availability: 'available' } as const
  const step = anEntry('step', { kind: 'tool' })
  const question = anEntry('question', { kind: 'approval', approvalStatus: 'cancelled', artifacts: [file] })
  const shown = withoutAnsweredQuestions([aQuestion('asked'), step, question])
  // The file moves to the step before the question, in a copy of that step.
  expect(shown).toEqual([aQuestion('asked'), { ...step, artifacts: [file] }])
  // Another list with the same step and question yields the same copy, so it doesn't hang on the
  // list.
  expect(withoutAnsweredQuestions([step, question])[0]).toBe(shown[1])
})

it('asks nothing in a panel, where nobody could answer', () => {
  const step = anEntry('step', { kind: 'tool' })
  const question = anEntry('question', { kind: 'approval', approvalStatus: 'pending' })
  // A question that is still pending isn't an answered one and stays; only the stricter function
  // drops it.
  expect(withoutAnsweredQuestions([step, question])).toEqual([step, question])
  expect(withoutQuestions([step, question])).toEqual([step])
})
