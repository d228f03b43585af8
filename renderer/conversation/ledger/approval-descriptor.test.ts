/*
 * Checks how the text of an approval request becomes what the user is shown. Ordinary requests are
 * built inline, while requests to remember something start from two complete fixtures, which
 * changed() alters one path at a time. The fixtures repeat some values in two places, and the
 * refusal cases rely on those copies having to agree. The last test covers the layout of
 * conditions by itself.
 */
import { expect, test } from 'vitest'
import { decodeApprovalDescriptor } from './approval-descriptor.ts'
import { formatApprovalConditions } from './memory-approvals.ts'
import { anId } from './records.fixture.ts'

/**
 * Goes through JSON text, so the parsing step is tested too.
 */
const decode = (descriptor: object) => decodeApprovalDescriptor(JSON.stringify(descriptor))

test('an ordinary request says what would happen', () => {
  const command = { title: 'Run', tool: 'run_terminal_command', effect: 'execute', session_reusable: true }
  // The spaces around the command and its description must be gone from the result.
  expect(decode({ ...command, arguments: { command: ' ls ', description: ' List the files ' } })).toEqual({
    title: 'Run',
    description: '',
    sessionReusable: true,
    tool: 'run_terminal_command',
    effect: 'execute',
    purpose: 'List the files',
    operation: { tool: 'run_terminal_command', detail: 'ls', detailMode: 'code' },
  })
  // A line break, too great a length and a blank text each leave the purpose out. The emoji takes
  // two UTF-16 units, so 241 of them have a length of 482.
  for (const description of ['two\nlines', '😀'.repeat(241), ' ']) {
    expect(decode({ ...command, arguments: { command: 'ls', description } }).purpose).toBeUndefined()
  }
  // 240 emoji have a length of 480 and still pass: the limit counts code points, not UTF-16 units.
  expect(decode({ ...command, arguments: { command: 'ls', description: '😀'.repeat(240) } }).purpose).toBeDefined()
  // Without a command the arguments themselves are shown, as indented JSON.
  expect(decode({ title: 'Write', arguments: { path: 'a' } }).operation?.detail).toBe('{\n  "path": "a"\n}')
  // With no arguments the name of the tool is all there is to show, and it counts as text, not
  // code.
  expect(decode({ title: 'Look', tool: 'look', arguments: {} }).operation).toMatchObject({
    detail: 'look',
    detailMode: 'text',
  })
  // A truthy 1 isn't enough for reuse; it must be true itself. With neither tool nor arguments
  // there is no operation at all.
  expect(decode({ title: 'Look', session_reusable: 1 })).toEqual({
    title: 'Look',
    description: '',
    sessionReusable: false,
  })
  const lasting = { for: 'site', names: ['a.test'] }
  const page = { title: 'Open', question: 'openPage', address: 'https://a.test/', lasting, session_reusable: true }
  expect(decode(page).leave).toEqual({ question: 'openPage', address: 'https://a.test/', lasting })
  // An unknown subject, a name that isn't a string, missing names and a value that isn't an
  // object. As the question is unknown too and there is no address, nothing remains to make a
  // leave of.
  for (const other of [{ for: 'all', names: [] }, { for: 'site', names: [1] }, { for: 'site' }, 'site']) {
    expect(decode({ title: 'Open', question: 'other', lasting: other }).leave).toBeUndefined()
  }
  expect(() => decode({ tool: 'look' })).toThrow('violates the product contract')
  expect(() => decodeApprovalDescriptor('Look?')).toThrow('is not valid JSON')
})

/**
 * 64 hexadecimal digits, the length of a SHA-256 digest.
 */
const SHA256 = 'ab'.repeat(32)
const reference = (media_type: string) => ({ content_id: anId(1), media_type, byte_length: 9, sha256: SHA256 })
const REQUEST = reference('application/json')

/** Sets members along a path of keys, in a copy. */
function changed(document: object, path: string, value: unknown): object {
  // Copying through JSON also separates REQUEST, which a fixture holds in two places as one
  // object. Changing 'request.sha256' thus leaves the nested copy alone and makes the two differ.
  const copy = JSON.parse(JSON.stringify(document)) as object
  const keys = path.split('.')
  // Taken off the list, so that the walk below ends at the parent: for 'request.sha256' it stops
  // at request and sets sha256 there. The keys before the last must exist.
  const last = keys.pop()!
  const target = keys.reduce((node, key) => (node as Record<string, object>)[key]!, copy) as Record<string, unknown>
  target[last] = value
  return copy
}

/**
 * The fact key, the content and the request stand both at the top and in content_json, with equal
 * values.
 */
const USER_MEMORY = {
  title: 'Remember',
  tool: 'user_memory_remember',
  schema: 'quillstead.tool.approval.prompt.v4',
  session_reusable: false,
  arguments: { fact_key: 'tea', content: 'Likes tea' },
  request: REQUEST,
  capability_detail: {
    media_type: 'application/vnd.quillstead.user-memory-approval+json',
    content_text: null,
    byte_length: 100,
    sha256: SHA256,
    content_json: {
      schema: 'quillstead.user-memory.approval.v1',
      scope: 'account',
      fact_key: 'tea',
      content: 'Likes tea',
      request: REQUEST,
    },
  },
}

/**
 * Spreads capability_detail again, since naming it replaces the whole object; its byte_length,
 * sha256 and null content_text carry over from USER_MEMORY.
 */
const PUBLICATION = {
  ...USER_MEMORY,
  tool: 'experience__publish__v1',
  arguments: { proposal_id: anId(2) },
  capability_detail: {
    ...USER_MEMORY.capability_detail,
    media_type: 'application/vnd.quillstead.agent-memory-publication-approval+json',
    content_json: {
      schema: 'quillstead.agent-memory.publication-approval.v1',
      proposal_id: anId(2),
      evaluation_id: anId(3),
      scope: 'agent',
      scope_id: anId(4),
      claim: { kind: 'procedure', claim: 'Warm the cup', conditions: {}, outcome: 'hot tea', sensitivity: 'private' },
      claim_ref: reference('application/vnd.quillstead.experience-claim.v2+json'),
      canonical_statement: reference('application/vnd.tavel.evolution-approval.v2+text'),
      request: REQUEST,
    },
  },
}

// The title 'Remember' of the fixture must not show up: the wording comes from the decoder.
test('leave to remember something is asked for in fixed words', () => {
  expect(decode(USER_MEMORY)).toEqual({
    title: '保存到长期记忆？',
    description: '这项记忆将在你账号的后续对话中使用。',
    sessionReusable: false,
    tool: 'user_memory_remember',
    memoryScope: { kind: 'account' },
    operation: { label: '记忆内容', detail: 'Likes tea', detailMode: 'text' },
  })
  const publication = decode(PUBLICATION)
  expect(publication).toMatchObject({ sessionReusable: false, memoryScope: { kind: 'agent', id: anId(4) } })
  // Empty conditions leave out their whole section, heading included.
  expect(publication.operation?.detail).toBe('Warm the cup\n\n记忆用途：hot tea')
  const conditional = changed(PUBLICATION, 'capability_detail.content_json.claim.conditions', { nature: 'green' })
  expect(decode(conditional).operation?.detail).toBe('Warm the cup\n\n适用条件：\n资料性质：green\n\n记忆用途：hot tea')
})

test('a request to remember that differs in anything is refused, never shown as an ordinary one', () => {
  const document = 'capability_detail.content_json'
  // Starting document, path and new value. Content that is too long is first put into the
  // arguments as well, so that the two copies agree and the case doesn't fail merely for their
  // difference.
  const refused: [object, string, unknown][] = [
    [USER_MEMORY, 'tool', 'other'],
    [USER_MEMORY, 'session_reusable', true],
    [USER_MEMORY, 'arguments.more', 1],
    [USER_MEMORY, 'arguments.content', 'Likes coffee'],
    [USER_MEMORY, 'request.sha256', 'cd'.repeat(32)],
    [USER_MEMORY, 'capability_detail', {}],
    [USER_MEMORY, 'capability_detail.content_text', 'Likes tea'],
    [USER_MEMORY, `${document}.request.byte_length`, '9'],
    [changed(USER_MEMORY, 'arguments.content', 'é'.repeat(1001)), `${document}.content`, 'é'.repeat(1001)],
    [PUBLICATION, `${document}.scope`, 'everybody'],
    [PUBLICATION, `${document}.scope_id`, '00000000-0000-0000-0000-000000000000'],
    [PUBLICATION, `${document}.claim.outcome`, ' '],
    [PUBLICATION, `${document}.claim_ref.media_type`, 'application/json'],
    [PUBLICATION, `${document}.more`, 1],
  ]
  // The path is passed to expect as its message, so a failing case names itself.
  for (const [descriptor, path, value] of refused) {
    expect(() => decode(changed(descriptor, path, value)), path).toThrow(
      /^Agent Runtime Memory (publication )?approval/,
    )
  }
})

// List items are numbered from 1, an empty text, false and an empty list get words of their own,
// and the second line of a text is indented deeper than its key.
test('conditions become an indented list', () => {
  expect(
    formatApprovalConditions({ nature: 'a', items: ['x', ''], old: false, more: { note: 'one\ntwo', none: [] } }),
  ).toBe(
    [
      '资料性质：a',
      'items：',
      '  1：x',
      '  2：空文本',
      'old：否',
      'more：',
      '  note：one\n    two',
      '  none：空列表',
    ].join('\n'),
  )
})
