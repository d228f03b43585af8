/*
 * Feeds made-up ledger events and output frames through a projector and checks what becomes of a
 * note: its entry in a message, and the change that each step answers with. Before each test the
 * store of contents, the ledger and the projector are made anew, and a run is admitted, so that
 * there is a message to hold what follows. The helpers share these three, and their order counts:
 * the ledger makes a record and the projector applies it before the next one comes. The tests go
 * from drafts that tools stream, through failures and retries, to versions that the runtime
 * commits whole, in segments or in blocks.
 */
import { beforeEach, expect, test } from 'vitest'
import { utf8Length } from '@quillstead/types/utf8'
import { aProjector } from './projector.fixture.ts'
import { Contents, Ledger, timeAt, wireRef } from './records.fixture.ts'

let contents: Contents
let ledger: Ledger
let page: ReturnType<typeof aProjector>

beforeEach(async () => {
  contents = new Contents()
  ledger = new Ledger()
  page = aProjector(contents)
  await event('run_admitted')
})

/**
 * Data comes after the default id, so a test can name another artifact. Events about runs and
 * calls carry the id 'note' too.
 */
const event = (type: string, data?: Record<string, unknown>) =>
  page.apply(ledger.event(type, { artifact_id: { value: 'note' }, ...data }))
const entry = (id = 'note') => page.projector.artifactMessages.get(id)?.entry
/**
 * Looks through the messages rather than the projector's map, so an entry left behind in an old
 * message or shown twice is found here.
 */
const entries = () => page.projector.messages.flatMap(({ artifacts = [] }) => artifacts)

/** What a tool streams of a note, with the header that each of its outputs begins with. */
async function write(call: string, operation: string, text: string, fields: object = {}) {
  const header = {
    schema: 'quillstead.note-preview.v3',
    artifact_id: 'note',
    tool_invocation_id: call,
    model_invocation_id: 'model',
    operation,
    ...fields,
  }
  // JSON.stringify escapes line breaks inside strings, so the first real one ends the header and
  // the rest is the note's text.
  const inline_utf8 = `${JSON.stringify(header)}\n${text}`
  return page.apply(ledger.frame({ output_id: call, channel: 'artifact_content', inline_utf8 }))
}

/**
 * Gives the note its first whole version. The content has to be stored before the event, since the
 * event carries just a reference to it.
 */
async function commit(content: string): Promise<void> {
  await event('artifact_created', { kind: 'ARTIFACT_KIND_NOTE', title: 'Tea' })
  const content_ref = wireRef(contents.refer({ title: 'Tea', content }))
  await event('artifact_version_committed', { content_ref, version: '1' })
}

test('a note grows while a tool writes it, and stays once the runtime has it', async () => {
  const change = await write('call', 'create', 'Warm', { title: 'Tea' })
  expect(change).toMatchObject({ messageIndex: 0, artifactPresentation: { phase: 'generating', content: 'Warm' } })
  expect(entry()).toMatchObject({ preview_placeholder: true, status: 'draft', authoring: { content: 'Warm' } })
  const content_ref = wireRef(contents.refer({ title: 'Tea', content: 'Warm the cup' }))
  const committed = await event('artifact_version_committed', { content_ref, version: '1' })
  expect(committed.artifactPresentation).toMatchObject({ phase: 'committed', content: 'Warm the cup', revision: 1 })
  // The committed version takes the place of the streamed placeholder. A second entry beside it
  // would make this list longer than one.
  expect(entries()).toEqual([entry()])
  expect(entry()).toMatchObject({ kind: 'note', status: 'committed', content: { content: 'Warm the cup' } })
})

test('a failed call leaves the note as it was', async () => {
  await commit('A')
  // Copied, because a mere reference would follow a change made to the entry in place, and the
  // comparison at the end would prove nothing.
  const before = structuredClone(entry())
  expect((await write('more', 'append', '')).artifactPresentation?.content).toBe('A')
  // The second frame of the same output has no header. Its offset is taken from the projector
  // because the header's bytes were counted as well, though they never show in the note.
  await page.apply(
    ledger.frame({
      output_id: 'more',
      channel: 'artifact_content',
      frame_index: '1',
      inline_utf8: 'B',
      byte_offset_start: String(page.projector.outputStates.get('more')!.nextByteOffset),
    }),
  )
  expect(entry()?.authoring?.content).toBe('A\n\nB')
  // A patch doesn't touch the text that shows: 'C' stands apart as the agent's preview, while the
  // new title is taken over at once.
  const patch = await write('patch', 'patch', 'C', { title: 'Coffee' })
  expect(patch.artifactPresentation).toMatchObject({
    content: 'A\n\nB',
    agentPreview: { content: 'C' },
    title: 'Coffee',
  })

  // The append fails after the patch has begun, and yet both are undone: the title goes from
  // 'Coffee' back to 'Tea' and the text from 'A\n\nB' back to 'A'.
  const failed = await event('tool_invocation_failed', { invocation_id: 'more', error: { safe_message: 'Full' } })
  expect(failed.artifactPresentation).toMatchObject({ phase: 'reverted', title: 'Tea', content: 'A', error: 'Full' })
  expect(entry()).toEqual({ ...before, preview_placeholder: false })

  // A note that was never committed has nothing to go back to, so its entry goes away with the
  // cancelled call.
  await write('new', 'create', 'D', { artifact_id: 'other' })
  await event('tool_invocation_cancelled', { invocation_id: 'new' })
  expect(entries()).toEqual([entry()])
})

test('a call that is tried again never shows less than the first time', async () => {
  // With this disposition the failure brings no presentation, and the draft stays for the next
  // attempt to take over.
  const retry_disposition = 'TOOL_RETRY_DISPOSITION_RETRY_NEW_ATTEMPT'
  await write('first', 'create', 'Warm the cup', { artifact_id: 'one' })
  const failed = await event('tool_invocation_failed', { invocation_id: 'first', retry_disposition })
  expect(failed.artifactPresentation).toBeUndefined()
  // The new attempt has another call id and another artifact id. Its 4 characters are fewer than
  // the 12 already shown, so the longer text stays, now under 'two', and 'one' is gone.
  const again = await write('second', 'create', 'Warm', { artifact_id: 'two' })
  expect(again.artifactPresentation?.content).toBe('Warm the cup')
  expect(entries()).toEqual([entry('two')])
})

test('the creation of a note is told of from its arguments on', async () => {
  // The title comes out trimmed, and of the tags just the text 'a' is kept; the number 1 is
  // dropped.
  const request_ref = wireRef(contents.refer({ title: ' Tea ', initial_content: '', tags: ['a', 1] }))
  const tool_ref = { key: 'artifact.note.create@2' }
  const asked = await event('tool_invocation_requested', { invocation_id: 'call', tool_ref, request_ref })
  // No artifact exists yet, so the presentation goes by the id of the call, although the event
  // carries 'note' as well.
  const started = { kind: 'note', artifactId: 'call', title: 'Tea', tags: ['a'], revision: 1 }
  // The admitted run was the first record and this request is the second, hence the time.
  expect(asked.artifactPresentation).toEqual({ ...started, phase: 'started', occurredAt: timeAt(2) })
  const cancelled = await event('tool_invocation_cancelled', { invocation_id: 'call' })
  expect(cancelled.artifactPresentation).toMatchObject({ ...started, phase: 'failed', error: '笔记创建已取消' })
})

test('the runtime commits a note piece by piece', async () => {
  // Counts are taken from the text unless a test overrides them. Array.from counts code points:
  // '绿茶🍵' has 3, where its length would be 4.
  const segment = (ordinal: number, text: string, counts: object = {}) =>
    event('note_segment_committed', {
      ordinal,
      content_ref: wireRef(contents.refer(text)),
      character_count: Array.from(text).length,
      utf8_byte_count: String(utf8Length(text)),
      ...counts,
    })
  await event('artifact_created', { kind: 'ARTIFACT_KIND_NOTE', title: 'Tea' })
  // Whoever comes in the middle waits for the whole.
  expect(await segment(3, 'late')).toEqual({})
  await event('note_authoring_started', { session_id: { value: 'session' }, base_revision: '0' })
  await segment(0, '绿茶🍵')
  // The tool's preview of 'Hot' comes before the segment with the same text. Once that is
  // committed, 'Hot' must show once, not twice.
  await write('call', 'append', 'Hot')
  expect((await segment(1, 'Hot')).artifactPresentation?.content).toBe('绿茶🍵\n\nHot')
  // The counts add up the segments without the blank line between them: 3 + 3 characters, and 10 +
  // 3 bytes, as the two Chinese characters take 3 bytes each and the emoji 4.
  expect(entry()?.authoring).toMatchObject({
    session_id: 'session',
    segment_count: 2,
    character_count: 6,
    utf8_byte_count: 13,
  })
  expect(entry()?.authoring).not.toHaveProperty('preview_output_id')
  // Two segments are there, so ordinal 2 is due and 3 is refused. The refusal doesn't move the
  // count: the next line gets past the order check with 2 and fails for its length, 4 instead of
  // 3.
  await expect(segment(3, 'late')).rejects.toThrow('segment sequence is invalid')
  await expect(segment(2, 'tea', { character_count: 4 })).rejects.toThrow('length does not match')

  // The entry counts as failed, but its authoring stays recoverable, since the segments so far
  // were committed.
  await event('run_interrupted')
  expect(entry()).toMatchObject({
    status: 'failed',
    error: '笔记生成已中断，可从持久化进度恢复',
    authoring: { status: 'recoverable' },
  })
})

test('a note in blocks keeps its preview until the first block is there', async () => {
  const schema_version = 'quillstead.note-manifest.v3'
  const block = contents.refer('Warm the cup', 'text/markdown;charset=utf-8')
  await event('artifact_created', { kind: 'ARTIFACT_KIND_NOTE', title: 'Tea' })
  await write('call', 'replace', 'Warm')
  // A manifest without blocks is a valid version with nothing to show. Taking it as the note's
  // content would blank the preview, so the phase stays 'generating'.
  const empty = { content_ref: wireRef(contents.refer({ schema_version, blocks: [] })) }
  expect((await event('artifact_version_committed', empty)).artifactPresentation).toMatchObject({
    phase: 'generating',
    content: 'Warm',
  })
  const written = {
    content_ref: wireRef(contents.refer({ schema_version, blocks: [{ ordinal: 0, content_ref: block }] })),
    dependency_refs: [wireRef(block)],
  }
  expect((await event('artifact_version_committed', written)).artifactPresentation).toMatchObject({
    phase: 'committed',
    content: 'Warm the cup',
  })
})

test('a result moves to the run that changes it, and an unknown one gets a name', async () => {
  await event('tool_invocation_requested', { invocation_id: 'call' })
  // No event has told of a kind or title and the content is empty, so the entry falls back to
  // 'other' and a general title.
  const content_ref = wireRef(contents.refer({}))
  await event('artifact_version_committed', { content_ref, source_invocation_id: 'call' })
  expect(entry()).toMatchObject({ kind: 'other', title: 'Quillstead 产出物', status: 'committed' })
  // The source invocation ties the artifact to the call that was requested before.
  expect(page.projector.invocationToolCalls.get('call')?.output_artifact_ids).toEqual(['note'])

  const later = { run_id: 'later' }
  await page.apply(ledger.event('run_admitted', {}, later))
  await page.apply(
    ledger.event('artifact_version_committed', { artifact_id: 'note', content_ref, version: '2' }, later),
  )
  // The later run has a message of its own, at index 1, and the new version shows there. The plain
  // text id 'note' finds the same artifact as the wrapped one did.
  expect(page.projector.messages.map(({ artifacts }) => artifacts?.[0]?.version)).toEqual([undefined, '2'])
  expect(page.projector.artifactMessages.get('note')?.messageIndex).toBe(1)
  // This event belongs to the first run, yet it changes message 1: the artifact's own place
  // decides, not the run.
  const failed = await event('artifact_failed')
  expect(failed).toEqual({ messageIndex: 1 })
  expect(entry()).toMatchObject({ status: 'failed', error: 'Quillstead 产出物生成失败' })
})

test('a new version of what an answer has brought that is not loaded shows where it belongs, or not at all', async () => {
  const data = { artifact_id: 'note', content_ref: wireRef(contents.refer({})), version: '2' }
  // Without a run there is no message to put the version in, so nothing happens. With a run, the
  // projector asks for a new reading instead.
  const byUser = ledger.event('artifact_version_committed', data, { run_id: undefined })
  expect(await page.apply(byUser)).toEqual({})
  expect(await event('artifact_version_committed', data)).toEqual({ projectionResetRequired: true })
  expect(entries()).toEqual([])

  await commit('Warm the cup')
  // The same record now finds the note loaded, and brings it from version 1 to 2 while the title
  // stays.
  await page.apply(byUser)
  expect(page.projector.messages[0]?.artifacts).toMatchObject([{ title: 'Tea', version: '2' }])
})

test.each([
  ['FILE', 'text/csv'],
  ['IMAGE', 'image/png'],
])('a published %s is there without being read', async (kind, media_type) => {
  await event('artifact_created', { kind: `ARTIFACT_KIND_${kind}`, title: 'Result' })
  // The id is replaced by one that leads to no stored content, so the entry has to come from the
  // events alone.
  const content_ref = { ...wireRef(contents.refer('nobody')), content_id: { value: 'not here' }, media_type }
  await event('artifact_version_committed', { content_ref, version: '1' })
  expect(entry()).toMatchObject({ title: 'Result', status: 'committed', version: '1' })
})
