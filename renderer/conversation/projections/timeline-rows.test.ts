/*
 * Checks how entries of a conversation become timeline rows, mostly by the ids of the rows, which
 * tell the group, its ordinal and the kind of a notice. The first tests call projectTimelineRows
 * directly, for grouping, artifacts, notices and pauses. The last two drive TimelineRowProjector,
 * which keeps its previous result, so there the order of the calls is part of what is tested.
 * Identity matters as much as content: where `toBe` or `===` is used, an equal copy of a row would
 * fail.
 */
import { expect, test } from 'vitest'
import type { ConversationEntry } from '../domain/entry.ts'
import { ArtifactId, ParticipantId, RunId } from '../domain/identifiers.ts'
import type { RunStatus } from '../domain/status-tests.ts'
import { anEntry, aQuestion } from './entry.fixture.ts'
import { TimelineRowProjector } from './timeline-row-projector.ts'
import { projectTimelineRows, type TimelineRowOptions } from './timeline-rows.ts'

/**
 * The id of the first row of the agent in this run. Without a turn the run id takes its place in
 * the key, and later rows of the same group append `:2`, `:3` and so on.
 */
const RUN = 'assistant-response:run:agent'
const anInteraction = (id: string, fields: Partial<ConversationEntry> = {}) =>
  anEntry(id, { kind: 'interaction', ...fields })
const ids = (entries: readonly ConversationEntry[], options?: TimelineRowOptions) =>
  projectTimelineRows(entries, options).map(({ id }) => id)

test('joins what one agent did for one question into one row', () => {
  const artifact = (id: string, name = id) => ({
    id: ArtifactId(id),
    name,
    mediaType: 'text/plain',
    availability: 'available' as const,
  })
  // The blank message shows nothing and is missing from the blocks, yet its times count: the row's
  // update of 9 is its own. Of the two artifacts with id `x` the first is kept, so the name
  // `again` must not turn up.
  const parts = [
    anEntry('thought', { kind: 'reasoning', turnId: 'turn', participantAvatar: 'a.svg', occurredAt: 5, updatedAt: 5 }),
    anEntry('tool', { kind: 'tool', turnId: 'turn', text: '', artifacts: [artifact('x'), artifact('y')] }),
    anEntry('interim', { turnId: 'turn', artifacts: [artifact('x', 'again')] }),
    anEntry('blank', { turnId: 'turn', text: '', occurredAt: 3, updatedAt: 9 }),
    anEntry('answer', { turnId: 'turn', occurredAt: 7, updatedAt: 7, runStatus: 'completed', runAttempt: 2 }),
  ]
  const [row, ...others] = projectTimelineRows(parts)
  expect(others).toEqual([])
  expect(row).toMatchObject({
    id: 'assistant-response:turn:agent',
    kind: 'message',
    status: 'completed',
    text: 'interim\n\nanswer',
    participantAvatar: 'a.svg',
    runAttempt: 2,
    artifacts: [artifact('x'), artifact('y')],
    occurredAt: 1,
    updatedAt: 9,
  })
  expect(row!.blocks).toEqual(parts.filter(({ id }) => id !== 'blank'))

  // While the run goes on, only artifacts with a draft text are shown. These have none, so the
  // list is empty.
  const running = parts.map((entry): ConversationEntry => ({ ...entry, runStatus: 'running' }))
  expect(projectTimelineRows(running)).toMatchObject([{ status: 'streaming', artifacts: [] }])
})

test('a published file is one thing: the file, and once that is gone the copy that the agent keeps', () => {
  const common = { name: 'a.txt', mediaType: 'text/plain', availability: 'available' } as const
  // The copy is tied to the file by `materializedFrom`, which equals the file's `source`. The ids
  // differ, so joining by id alone would show both.
  const copy = { ...common, id: ArtifactId('copy'), provenance: { materializedFrom: 'a.txt' } }
  const file = { ...common, id: ArtifactId('file'), source: 'a.txt' }
  const shown = (delivered: ConversationEntry['artifacts']) => {
    const tool = anEntry('tool', { kind: 'tool', artifacts: [copy] })
    const [row] = projectTimelineRows([tool, anEntry('answer', { runStatus: 'completed', artifacts: delivered })])
    return row!.artifacts.map(({ id }) => id)
  }
  expect(shown([copy, file])).toEqual(['file'])
  expect(shown([copy, { ...file, availability: 'missing' }])).toEqual(['copy'])
})

test('questions, and what names no run, stand between the rows of an agent', () => {
  // `silent` has neither text nor a run and gives no row, while `picture` has no text but shows
  // for its attachment. The other participant starts a group of its own and therefore bears no
  // ordinal.
  const entries = [
    anEntry('a'),
    aQuestion('question'),
    anEntry('b'),
    anEntry('free', { runId: undefined }),
    anEntry('silent', { runId: undefined, text: '' }),
    anInteraction('ask'),
    aQuestion('picture', { text: '', attachments: [{ name: 'a.png', kind: 'image' }] }),
    anEntry('c'),
    anEntry('other', { participantId: ParticipantId('other') }),
  ]
  const rows = [RUN, 'question', `${RUN}:2`, 'free', 'ask', 'picture', `${RUN}:3`, 'assistant-response:run:other']
  expect(ids(entries)).toEqual(rows)
  expect(projectTimelineRows(entries)[1]).toBe(entries[1])
})

// Each case holds the end of the test's title, the entries, the options and the expected row ids.
// Notices are placed from the end of the timeline backwards, so one for a run with several rows
// lands below the last of them. The third part of a notice's id is the run where one is known: the
// notice for the message `q` ends in `run`, not in `q`.
test.for<[string, ConversationEntry[], TimelineRowOptions, string[]]>([
  [
    'a failure below its last row, though it has several',
    [anEntry('a', { runStatus: 'failed' }), anInteraction('ask'), anEntry('b', { runStatus: 'failed' })],
    {},
    [RUN, 'ask', `${RUN}:2`, 'system-notice:run.failed:run'],
  ],
  [
    'a failure that has its entry already no second time',
    [
      anEntry('a', { runStatus: 'failed' }),
      anEntry('known', { kind: 'system', participantKind: 'system', systemNotice: 'run.failed' }),
    ],
    {},
    [RUN, 'known'],
  ],
  [
    'a run that was stopped before it said anything',
    [anEntry('a', { text: '', status: 'streaming', runStatus: 'cancelled' })],
    {},
    ['system-notice:run.interrupted:run'],
  ],
  [
    'nothing of a run that was taken back',
    [
      anEntry('a', { text: '', runStatus: 'cancelled' }),
      anEntry('back', { kind: 'system', participantKind: 'system', systemNotice: 'conversation.recalled' }),
    ],
    {},
    ['back'],
  ],
  [
    'a stop once, below the last row of its run',
    [
      anEntry('a', { runStatus: 'running' }),
      anInteraction('ask'),
      anEntry('b', { runStatus: 'running' }),
      aQuestion('q'),
    ],
    { stoppingRunId: 'run' },
    [RUN, 'ask', `${RUN}:2`, 'system-notice:run.cancelling:run', 'q'],
  ],
  ['a stop of a run without rows at the end', [], { stoppingRunId: 'x' }, ['system-notice:run.cancelling:x']],
  [
    'a message that is being taken back',
    [aQuestion('q'), anEntry('a')],
    { recallingEntryIds: ['q'] },
    ['q', 'system-notice:conversation.recalling:run', RUN],
  ],
])('tells of %s', ([, entries, options, rows]) => {
  expect(ids(entries, options)).toEqual(rows)
})

test('why a run waits is told once, by its last row', () => {
  const runRetry = { nextAttempt: 2 }
  // All three carry the reason, and so does `b`, which is added last and shows despite its empty
  // text because it is pending. As the agent's last row it alone may keep the reason.
  const entries = [aQuestion('q', { runRetry }), anEntry('a', { runRetry }), anInteraction('ask', { runRetry })]
  const rows = projectTimelineRows([...entries, anEntry('b', { text: '', status: 'pending', runRetry })])
  expect(rows.map((row) => row.runRetry)).toEqual([undefined, undefined, undefined, runRetry])
  // Stripping the reason makes a new object, but only once for an entry. A second projection must
  // hand out that same object again.
  expect(projectTimelineRows(entries)[0]).toBe(rows[0])
})

test('an answer that grows makes only its own row anew', () => {
  const projector = new TimelineRowProjector()
  // Makes new objects for both parts at each call, even for a part that stays the same. The two
  // join into one row, hence `ab` twice in its text.
  const grown = (text: string) =>
    ['thought', 'answer'].map((id) => anEntry(id, { text, status: 'streaming', runStatus: 'running' }))
  const earlier = [
    aQuestion('first'),
    anEntry('old', { runId: RunId('old') }),
    aQuestion('second'),
    anEntry('before'),
    anInteraction('ask'),
  ]
  const rows = projector.project([...earlier, ...grown('a')])
  expect(projector.lastProjectionMode).toBe('full')
  // All parts of the answer are new objects.
  const next = projector.project([...earlier, ...grown('ab')])
  expect(projector.lastProjectionMode).toBe('tail')
  expect(next.slice(0, -1).every((row, index) => row === rows[index])).toBe(true)
  expect(next.at(-1)).toMatchObject({ id: `${RUN}:2`, text: 'ab\n\nab' })

  // One more entry changes the length, which rules out the short way. The rows before the last
  // must still be the same objects, since unchanged groups reuse their merged row.
  const longer = projector.project([...earlier, ...grown('ab'), anEntry('more')])
  expect(projector.lastProjectionMode).toBe('full')
  expect(longer.slice(0, -1).every((row, index) => row === rows[index])).toBe(true)

  const stopping = [...earlier, ...grown('abc')]
  // The order matters. Stopping a run forces a full projection, and the next one is full as well,
  // because the rows kept from before may contain the notice of the stop. Only the third can
  // replace the tail alone.
  for (const [options, mode] of [
    [{ stoppingRunId: 'run' }, 'full'],
    [{}, 'full'],
    [{}, 'tail'],
  ] as const) {
    // The last entry is copied because the short way needs a new object with the same id; passing
    // the very same one would lead to a full projection.
    projector.project([...stopping.slice(0, -1), { ...stopping.at(-1)! }], options)
    expect(projector.lastProjectionMode).toBe(mode)
  }
})

test('the short way gives the same rows as the whole one, whatever happens', () => {
  // A fixed seed makes each run of the test repeat the same steps. The first pick computes 7 *
  // 48271 = 337897, which 7 divides, so it takes the first of the seven changes, `append`. One
  // more or one fewer call of `pick` shifts all values after it.
  let seed = 7
  const pick = <Value>(values: readonly Value[]) => {
    seed = (seed * 48271) % 2147483647
    return values[seed % values.length]!
  }
  // Repeated values raise their odds: here `running` has three places of seven.
  const statuses: RunStatus[] = ['running', 'running', 'running', 'completed', 'failed', 'cancelled', 'cancelling']
  const make = (id: string): ConversationEntry =>
    anEntry(id, {
      kind: pick(['message', 'message', 'reasoning', 'tool', 'interaction', 'system']),
      participantKind: pick(['agent', 'agent', 'agent', 'user', 'system']),
      text: pick(['', 'text', 'more text']),
      runId: pick([RunId('a'), RunId('b'), undefined]),
      runStatus: pick(statuses),
      systemNotice: pick([undefined, undefined, undefined, undefined, 'conversation.recalled', 'run.failed']),
    })
  const projector = new TimelineRowProjector()
  const modes = { full: 0, tail: 0 }
  let entries: ConversationEntry[] = []
  for (let step = 0; step < 3000; step++) {
    const last = entries.at(-1)
    // `replace` keeps the id but may change anything else, including the group. `clear` does
    // nothing up to 12 entries, and then the same list is projected again.
    const change = pick(['append', 'grow', 'grow', 'grow', 'grow', 'replace', 'clear'])
    if (!last || change === 'append') entries = [...entries, make(`entry-${step}`)]
    else if (change === 'grow') entries = [...entries.slice(0, -1), { ...last, text: `${last.text}.` }]
    else if (change === 'replace') entries = [...entries.slice(0, -1), make(last.id)]
    else if (entries.length > 12) entries = []
    // Compared after every step, as a wrong row kept by the projector could be covered up by a
    // later full projection.
    expect(projector.project(entries)).toStrictEqual(projectTimelineRows(entries))
    modes[projector.lastProjectionMode]++
  }
  // Makes sure that both ways were really taken, more than 300 times each in 3000 steps. Otherwise
  // the comparison could pass without testing the short one.
  expect(Math.min(modes.full, modes.tail)).toBeGreaterThan(300)
})
