/*
 * Checks how compaction outcomes and note preview headers are decoded. An unknown outcome throws,
 * while text without a fitting header just gives undefined.
 */
import { expect, test } from 'vitest'
import { decodeCompactionOutcome, decodeNotePreviewHeader } from './document-decoders.ts'

test('compaction outcomes are told by their endings', () => {
  expect(decodeCompactionOutcome('CONTEXT_COMPACTION_OUTCOME_FAILED_CONTINUED_UNCOMPRESSED')).toBe('failed_continued')
  expect(() => decodeCompactionOutcome(undefined)).toThrow('ContextCompactionResolved has an unknown outcome')
})

test('only the tool that writes a note heads its text', () => {
  const header = {
    schema: 'quillstead.note-preview.v3',
    artifact_id: 'note',
    tool_invocation_id: 'output',
    model_invocation_id: 'call',
    operation: 'patch',
    title: ' Tea ',
  }
  // Only the first line break ends the header, so the content keeps its own.
  const decode = (fields: object) =>
    decodeNotePreviewHeader('output', `${JSON.stringify({ ...header, ...fields })}\nA\nB`)
  expect(decode({})).toEqual({
    metadata: {
      artifactId: 'note',
      toolInvocationId: 'output',
      modelInvocationId: 'call',
      operation: 'patch',
      title: 'Tea',
    },
    content: 'A\nB',
  })
  expect(decode({ schema: 'tavel.note-preview.v1', operation: 'append' })).toBeDefined()
  // The header's default operation is "patch", which the older schema refuses although it accepted
  // "append" above.
  const refused = [{ tool_invocation_id: 'other' }, { schema: 'tavel.note-preview.v1' }, { schema: 'other' }]
  for (const fields of refused) expect(decode(fields)).toBeUndefined()
  // In turn: no line break at all, a first line that is not JSON, and JSON that is not a header.
  for (const text of ['no line', 'no header\nA', '[]\nA'])
    expect(decodeNotePreviewHeader('output', text)).toBeUndefined()
})
