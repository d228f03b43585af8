/*
 * Checks the path of a case from the raw record to what is shown: its timeline, its files, its
 * loading and its error texts. Most records go through `readCase` first, so alternative names and
 * missing members are tested together with the code that uses them. Loading is tested with a fake
 * service and fake caches passed in as arguments.
 */
import { describe, expect, it, vi } from 'vitest'
import { createCaseArtifactRepository, caseArtifacts, openedCaseArtifact } from './case-artifacts.ts'
import { caseTimelineEntries } from './case-entries.ts'
import { sanitizeCaseError } from './case-error.ts'
import { readCase } from './case-record.ts'
import { fetchCaseShowcase, type CaseCache } from './public-cases.ts'

/**
 * Reduces each entry to its id and status, so one list shows order, kind and outcome together.
 */
const entriesOf = (record: object) =>
  caseTimelineEntries(readCase({ id: 'c', ...record })).map(({ id, status }) => `${id} ${status}`)

describe('the conversation of a case', () => {
  it('shows thoughts before the answer, and nothing for a request without words', () => {
    // The user's message has neither text nor results and gives no entry. The other gives two with
    // the same time, so their order rests on the stable sort.
    const messages = [
      { message_id: 'a', role: 'user', text: '' },
      { message_id: 'b', role: 'assistant', text: 'Done', reasoning: 'Let me see' },
    ]
    expect(entriesOf({ messages })).toEqual(['case-reasoning:b completed', 'case-message:b completed'])
  })

  it('makes one step of all events of a call, before what was said about it', () => {
    // `payload` is spread last, so a single event can override the name or the time.
    const event = (seq: number, type: string, payload: object = {}) => ({
      seq,
      type: `tool.${type}`,
      payload: { tool_call_id: 't', name: 'search', timestamp: seq, ...payload },
    })
    // The events are out of order on purpose. Sorted they run 6, 7, 8, 9. The first is of an
    // unknown type and is ignored, so the call begins at 7 and fails at 9.
    const record = {
      messages: [
        { message_id: 'q', role: 'user', text: 'Look', timestamp: 1, metadata: { turnId: 'one' } },
        { message_id: 'a', role: 'assistant', text: 'Found', timestamp: 2, metadata: { turn_id: 'one', runId: 'r' } },
      ],
      tool_events: [
        event(9, 'complete', { status: 'failed', duration: '3', turn_id: 'other' }),
        event(7, 'start', { turn_id: 'one' }),
        event(8, 'progress'),
        event(6, 'noise'),
      ],
    }
    // The question shares the turn as well but is no answer. The step therefore goes before the
    // reply, although 7 is later than the reply's time of 2.
    expect(entriesOf(record)).toEqual(['case-message:q completed', 'case-tool:t failed', 'case-message:a completed'])
    // The turn comes from the event at 7, not from the 'other' named at 9, and the duration '3'
    // has become a number.
    expect(caseTimelineEntries(readCase(record))[1]).toMatchObject({
      turnId: 'one',
      occurredAt: 7,
      updatedAt: 9,
      tool: { name: 'search', error: true, duration: 3 },
    })
  })

  it('hands results over with the answers of their request alone', () => {
    const metadata = { turn_id: 'one' }
    // All three messages share a turn, so only the role keeps 'plan.md' from the user's.
    const messages = ['user', 'assistant', 'assistant'].map((role, index) => ({ role, text: `${index}`, metadata }))
    // The second asset has an empty `messageId`, and so do the messages. It must still reach none
    // of them.
    const assets = [
      { id: 'x', name: 'plan.md', metadata_json: { origin: { turnId: 'one' } } },
      { id: 'y', name: 'lost.md', metadata_json: { origin: { messageId: '' } } },
    ]
    const entries = caseTimelineEntries(readCase({ messages, assets }))
    expect(entries.map(({ artifacts }) => artifacts.map(({ name }) => name))).toEqual([[], ['plan.md'], ['plan.md']])
  })
})

describe('a file of a case', () => {
  const record = readCase({
    id: 'c',
    updated_at: '2030-01-02',
    assets: [
      { id: 'x', source_artifact_id: 'made', name: 'plan.md', mime_type: 'text/markdown', preview: '# Plan' },
      { id: 'p', name: 'map.png', mime_type: 'image/png', preview: 'data:image/png;base64,AAAA' },
    ],
  })
  const repository = createCaseArtifactRepository(() => record)
  const read = async (name: string) => {
    // The id matches no asset, so the asset has to be found by its name.
    const reference = { id: 'unknown', name, mediaType: '', availability: 'available' } as never
    return repository.read!({ artifact: openedCaseArtifact(record, reference), workspace: {} as never })
  }

  it('shows the text that was published, and can be neither changed nor taken away', async () => {
    expect(caseArtifacts(record)[0]).toMatchObject({
      id: 'x',
      kind: 'text',
      backing: 'cloud',
      workspaceId: 'case-readonly-workspace',
    })
    // The asset has no size, so the 6 is the length of '# Plan', which was read from the preview.
    expect(await read('plan.md')).toMatchObject({ textContent: '# Plan', editable: false, openable: false, size: 6 })
    expect(Object.values(repository.getCapabilities!({} as never))).not.toContain(true)
  })

  it('shows a picture, and says of all else that there is nothing to read', async () => {
    expect(await read('map.png')).toMatchObject({ base64Content: 'AAAA' })
    // No asset has this name. The reference alone supplies the file name, and missing text makes
    // the result binary.
    expect(await read('gone.pdf')).toMatchObject({ isBinary: true, fileName: 'gone.pdf' })
  })
})

describe('reading a case', () => {
  // A cache that never holds anything, so each load has to reach the service unless it joins one
  // under way.
  const missing: CaseCache = { read: async () => undefined, write: async () => {} }

  it('asks once for all who wait, and again for whoever comes later', async () => {
    const get = vi.fn(async (id: string) => ({ id }))
    // The spaces around the id show that it is trimmed before the service is asked.
    const load = () => fetchCaseShowcase(' c ', {}, { api: { get }, cache: missing })
    expect(await Promise.all([load(), load()])).toEqual([{ id: 'c' }, { id: 'c' }])
    // Two loads at the same time share one request. The later one makes a second, so a finished
    // request isn't reused.
    expect(get.mock.calls).toEqual([['c']])
    await load()
    expect(get).toHaveBeenCalledTimes(2)
    await expect(fetchCaseShowcase(' ')).rejects.toThrow('caseId is required')
  })

  it('takes a cached one unless told otherwise, and does without a broken cache', async () => {
    const get = vi.fn(async (id: string) => ({ id, fresh: true }))
    // Both reading and writing fail, and the fresh case must come back all the same.
    const broken = {
      read: async () => Promise.reject(new Error('full')),
      write: async () => Promise.reject(new Error()),
    }
    // Answers without `fresh`, which tells a cached case from one that `get` delivered.
    const cache = { ...missing, read: async () => ({ id: 'c' }) }
    expect(await fetchCaseShowcase('c', {}, { api: { get }, cache })).toEqual({ id: 'c' })
    expect(await fetchCaseShowcase('c', { forceRefresh: true }, { api: { get }, cache })).toMatchObject({ fresh: true })
    expect(await fetchCaseShowcase('c', {}, { api: { get }, cache: broken })).toMatchObject({ fresh: true })
  })
})

// Apart from the first two, each row trips one reason for the fallback: a code in capitals, an
// address with a port, a stack frame, a page of HTML, an error's type, a printed object and, with
// 141 characters, the length limit.
it.each([
  ['The case is being renewed.', 'The case is being renewed.'],
  ['', 'fallback'],
  ['Refused with CASE_NOT_PUBLISHED', 'fallback'],
  ['No answer from 10.0.0.1:8080', 'fallback'],
  ['broken at load (file.js:1)', 'fallback'],
  ['<!DOCTYPE html><p>Bad gateway', 'fallback'],
  ['TypeError: x is undefined', 'fallback'],
  ['[object Object]', 'fallback'],
  ['x'.repeat(141), 'fallback'],
])('says "%s" as "%s"', (message, shown) => {
  expect(sanitizeCaseError({ message }, 'fallback')).toBe(shown)
})
