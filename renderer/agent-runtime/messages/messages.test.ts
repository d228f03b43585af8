/*
 * Checks how chat messages are made, read from the cloud service and split from their agent
 * context. The tests call the real modules with small literal inputs and use no mocks. Most
 * expectations match partially, so members that aren't named may differ; where absence matters, a
 * stricter check is used. The helpers loader, said and fence build the steps and fenced blocks
 * that several cases share.
 */
import { expect, test } from 'vitest'
import { ChatAttachmentConverter } from './chat-attachments.ts'
import { ChatMessageFactory } from './chat-message-factory.ts'
import { parseMessageContext } from './message-context.ts'
import { type BackendChatMessage, MessageTransformer } from './message-transformer.ts'

/**
 * A content part without a name or type of its own, so the expected "image" and "image/jpeg" below
 * are defaults.
 */
const picture = { type: 'image_url', image_url: { url: 'https://files.test/a' } }

test('a message of pictures alone says so, and has them as attachments', () => {
  // The first file has an empty url: it must be missing from the attachments yet still stand in
  // the message's files.
  const files = [
    { name: 'a.txt', url: '' },
    { name: 'b.txt', url: 'b', size: 2, type: 'text/plain', file_id: '7' },
  ]
  expect(ChatMessageFactory.createUserMessage([picture], { files })).toMatchObject({
    type: 'user',
    status: 'sent',
    content: '发送了图片',
    files,
    extra_data: {
      file_attachments: [
        { file_name: 'image', file_url: 'https://files.test/a', mime_type: 'image/jpeg' },
        { file_name: 'b.txt', file_url: 'b', file_size: 2, mime_type: 'text/plain', file_id: '7' },
      ],
    },
  })
  // An explicit undefined still brings the default empty content, while the id from the options
  // replaces the generated one.
  expect(ChatMessageFactory.createAIMessage(undefined, { id: 'own' })).toMatchObject({
    id: 'own',
    content: '',
    streaming: true,
    tool_results: {},
  })
})

test('a file that several sources name is one attachment', () => {
  // Trimmed, " a " equals "a", so the first and last sources meet in one attachment and the
  // earlier name stays. The blank url and the plain string give nothing, and an undefined source
  // is allowed.
  const merged = ChatAttachmentConverter.merge(
    [{ file_url: ' a ', name: 'first.png', id: 7, file_id: '', size: '3' }, { file_url: ' ' }, 'nothing'],
    undefined,
    [{ url: 'a', name: 'second.png' }, { url: 'b' }],
  )
  // Matching a list also checks its length, so exactly two attachments must remain. The empty
  // file_id gives way to the id 7, as text, and the size "3" becomes a number.
  expect(merged).toMatchObject([
    { file_url: 'a', file_name: 'first.png', file_id: '7', file_size: 3, mime_type: 'application/octet-stream' },
    { file_url: 'b', file_name: 'file' },
  ])
  // A partial match would let an extra member pass, so absence needs its own check.
  expect(merged[1]).not.toHaveProperty('file_id')
})

/**
 * An internal tool call, which should vanish from the steps and from the tool calls.
 */
const loader = { type: 'tool_call', id: 'l', name: 'skill_loader' }
const said = (content: string) => ({ type: 'text', content })

// Each row has a title, the fields that differ from a minimal user message, and the part of the
// outcome that matters.
test.each<[string, Partial<BackendChatMessage>, object]>([
  ['an unknown role as the user', { role: 'tool' }, { type: 'user', status: 'sent' }],
  [
    'an answer that is stored as one text',
    {
      role: 'assistant',
      content: JSON.stringify({ type: 'agent_response', interaction_flow: [said('a'), loader, said('b')] }),
      interaction_flow: [said('old')],
    },
    { type: 'ai', content: 'a\nb', interaction_flow: [said('a'), said('b')] },
  ],
  [
    'older tool calls where no visible step is left',
    {
      role: 'ai',
      interaction_flow: [loader],
      extra_data: {
        tool_calls: [
          { id: 'o', function: { name: 'search', arguments: '{"q":1}' } },
          { id: 'l', name: 'skill_loader' },
        ],
      },
    },
    {
      interaction_flow: undefined,
      tool_calls: [{ tool_call_id: 'o', function_name: 'search', arguments: { q: 1 }, status: 'completed' }],
      tool_results: {},
    },
  ],
  [
    'the work of another agent',
    {
      role: 'ai',
      interaction_flow: [
        { type: 'tool_call', id: 't', name: 'ask', result: { tool_type: 'task_agent', has_task_agent_outputs: true } },
      ],
    },
    { tool_results: { t: { tool_type: 'task_agent', content_stream: [], needs_lazy_load: true } } },
  ],
  [
    'the folder that a message is about, without touching its text',
    {
      role: 'user',
      content: '```json\n{"local_project_context":{"selected_local_project_dir":" /home/ada "}}\n```\nHi',
    },
    { content: expect.stringContaining('```json'), extra_data: { local_project_dir: '/home/ada' } },
  ],
])('reads %s', (_, message, expected) => {
  expect(MessageTransformer.transform({ id: 'm', role: 'user', ...message })).toMatchObject(expected)
})

test('a batch is in the order of its numbers, then of its times', () => {
  // The messages x and y have no number and count as 0, so they come before 1 and 3, and their
  // dates put x ahead of y.
  const batch = [
    { id: 'c', sequence_number: 3 },
    { id: 'a', sequence_number: 1 },
    { id: 'y', created_at: '2030-01-02T00:00:00Z' },
    { id: 'x', created_at: '2030-01-01T00:00:00Z' },
  ]
  const messages = MessageTransformer.transformBatch(batch.map((message) => ({ role: 'user', ...message })))
  expect(messages.map(({ id }) => id)).toEqual(['x', 'y', 'a', 'c'])
})

/**
 * The line break can be chosen, so that a block with Windows line ends is tried too.
 */
const fence = (value: unknown, newline = '\n') => `\`\`\`json${newline}${JSON.stringify(value)}${newline}\`\`\``

test('blocks for the agent leave the text, all others stay', () => {
  // An end that isn't a number makes the whole range drop out, while the selected word stays.
  const selection = { text: 'word', range: { from: 1, to: 'end' } }
  const code = fence({ name: 'a package' })
  // Three blocks should go: the folder, the references and the edit request. The package, the
  // broken JSON and the block without an end should stay. The reference without a title and the
  // revision 0 are dropped from what was read.
  const text = [
    fence({ local_project_context: { selected_local_project_dir: ' C:\\work\\plan\\ ' } }, '\r\n'),
    'Please',
    fence({ note_references: [{ note_id: 'n', note_title: 'Plan' }, { note_id: 'untitled' }] }),
    fence({ note_id: 'n', selection, expected_revision: 0 }),
    `shorten this:\n${code}`,
    '```json\nnot json\n```',
    '```json\nwithout an end',
  ].join('\n\n')
  // This match is exact, so a leftover range or expected_revision would fail it.
  expect(parseMessageContext(text)).toEqual({
    cleanContent: `Please\n\nshorten this:\n${code}\n\n\`\`\`json\nnot json\n\`\`\`\n\n\`\`\`json\nwithout an end`,
    localProjectDir: 'C:\\work\\plan\\',
    localProjectDirName: 'plan',
    noteEditRequest: { note_id: 'n', selections: [{ text: 'word' }], instruction: expect.stringMatching(/^Please/) },
    noteReferences: [{ note_id: 'n', note_title: 'Plan' }],
    hasLocalProjectContext: true,
  })
})

test('what the sender has said beside the text counts first', () => {
  const context = { local_project_dir: '/a', noteReference: { noteId: 'n', noteTitle: 'Own' } }
  // The folder block is removed although "/a" wins over "/b". The reference block stays in the
  // text, because a reference was already known from the context.
  const text = `${fence({ local_project_context: { selected_local_project_dir: '/b' } })} ${fence({ note_reference: { note_id: 'm', note_title: 'Other' } })}`
  expect(parseMessageContext(text, context)).toMatchObject({
    cleanContent: expect.stringContaining('note_reference'),
    localProjectDir: '/a',
    noteReferences: [{ note_id: 'n', note_title: 'Own' }],
  })
})
