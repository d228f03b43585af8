import { call, refuse, reply, send, think } from '@quillstead/test-model-provider/turns'
import { test } from 'vitest'
import { WRITTEN_CALLS } from '../calls-in-text/written-calls.fixture.ts'
import { calling, delta, type Habit, halves, json, works } from './habits.fixture.ts'

/** Calls that their server leaves in the text. */
const WRITTEN = Object.entries(WRITTEN_CALLS).flatMap(([form, write]): [string, Habit][] => [
  [form, (name, args) => [write(name, args).match(/.{1,5}/gs)!]],
])

const OF_BOTH: [string, Habit][] = [
  ...WRITTEN,
  ['thoughts in the text', (name, args) => [['\n<th', 'ink>I think <b>', '</thi', 'nk>\n\nSo.', call(name, args)]]],
  ['thoughts in the text that never end', (name, args) => [['<think>I think', call(name, args)]]],
  ...[
    ['<thinking>', '</thinking>'],
    ['<thought>', '</thought>'],
    ['[THINK]', '[/THINK]'],
    ['<|channel|>analysis<|message|>', '<|end|><|start|>assistant<|channel|>final<|message|>'],
  ].map(([begin, end]): [string, Habit] => [
    `${begin} before its thoughts`,
    (name, args) => [[...`${begin}I think${end}So.`.match(/.{1,5}/g)!, call(name, args)]],
  ]),
  ['thoughts that only end', (name, args) => [['I think', '</think', '>So.', call(name, args)]]],
  ['null for what is left out', (name, args) => [[call(name, { ...args, timeout_seconds: null, replace_all: null })]]],
  ['a comma too many', (name, args) => [[call(name, json(args).replace(/}$/, ',}'))]]],
  ['an empty first answer', (name, args) => (name === 'edit_file' ? [[], [call(name, args)]] : [[call(name, args)]])],
]

const braces: Habit = (name, args) => [
  calling(
    { index: 0, id: 'a', function: { name, arguments: '{}' } },
    ...halves(json(args)).map((part) => ({ index: 0, function: { arguments: part } })),
  ),
]

test.each<[string, Habit]>([
  [
    'calls without index and id',
    (name, args) => [calling({ function: { name } }, { function: { arguments: json(args) } })],
  ],
  [
    'a name that comes with each piece',
    (name, args) => [calling(...[...halves(json(args)), ''].map((part) => ({ function: { name, arguments: part } })))],
  ],
  [
    'another id in each piece',
    (name, args) => {
      const [first, second] = halves(json(args))
      const pieces = [
        { id: 'a', function: { name, arguments: first } },
        { id: 'b', function: { arguments: second } },
      ]
      return [calling(...pieces.map((piece) => ({ index: 0, ...piece })), { index: 0, id: 'c' })]
    },
  ],
  ['a slip of the model', (name, args) => [[refuse(400, 'Failed to call a function. See it')], [call(name, args)]]],
  ['arguments as an object', (name, args) => [calling({ index: 0, id: 'a', function: { name, arguments: args } })]],
  ['a room before the name', (name, args) => [[call(`functions.${name}`, args)]]],
  ['marks behind the name', (name, args) => [[call(`${name}<|channel|>commentary`, args)]]],
  [
    'content as a list with its thoughts',
    (name, args) => [
      [
        ...delta({ content: [{ type: 'thinking', thinking: [{ type: 'text', text: 'I think' }] }] }),
        ...delta({ content: [{ type: 'text', text: 'So.' }] }),
        call(name, args),
      ],
    ],
  ],
  [
    'words before a marked call',
    (name, args) => [['I’ll do “it”.\n\n', ...halves(WRITTEN_CALLS['a marked call']!(name, args))]],
  ],
  [
    'an answer that isn’t streamed',
    (name, args) => {
      const tool_calls = [{ id: 'a', type: 'function', function: { name, arguments: json(args) } }]
      return [
        [
          reply({
            choices: [{ message: { role: 'assistant', content: null, tool_calls }, finish_reason: 'tool_calls' }],
          }),
        ],
      ]
    },
  ],
  ['no arguments before they come', braces],
  ['calls that are counted from 1', (name, args) => [calling({ index: 1, function: { name, arguments: json(args) } })]],
  [
    'null for all that it leaves out',
    (name, args) => {
      const [first, second] = halves(json(args))
      const nothing = { role: 'assistant', content: null, refusal: null, function_call: null }
      const pieces = [
        { index: 0, id: 'a', type: 'function', function: { name, arguments: first } },
        { index: 0, id: null, type: null, function: { name: null, arguments: second } },
      ]
      return [delta(...pieces.map((piece) => ({ ...nothing, tool_calls: [piece] })))]
    },
  ],
  [
    'the only call of older servers',
    (name, args) => {
      const pieces = [{ name, arguments: '' }, ...halves(json(args)).map((part) => ({ arguments: part }))]
      return [delta(...pieces.map((function_call) => ({ function_call })))]
    },
  ],
  ...['reasoning_text', 'reasoning'].map((field): [string, Habit] => [
    `thoughts as “${field}”`,
    (name, args) => [[...delta({ reasoning_content: '', [field]: 'I think' }), call(name, args)]],
  ]),
  ['thoughts as an object', (name, args) => [[...delta({ reasoning: { content: 'I think' } }), call(name, args)]]],
  ...[{ prompt_tokens_details: [{ modality: 'TEXT' }] }, { prompt_tokens_details: null }, ''].map(
    (usage): [string, Habit] => [
      `costs with each piece (${json(usage)})`,
      (name, args) => [['So.', send({ choices: [{ delta: { content: '' } }], usage }), call(name, args)]],
    ],
  ),
  [
    'all that it has said once more with each piece',
    (name, args) => [
      [
        send({ choices: [{ delta: { content: 'So.' }, message: { content: 'So.' } }] }),
        send({ choices: [{ delta: { content: ' Now.' }, message: { content: 'So. Now.' } }] }),
        call(name, args),
      ],
    ],
  ],
  ...[{}, undefined].map((rest): [string, Habit] => [
    `all that it has said once more at the end (${json(rest)})`,
    (name, args) => {
      const tool_calls = [{ id: 'a', type: 'function', function: { name, arguments: json(args) } }]
      const message = { role: 'assistant', content: 'So.', tool_calls }
      return [['So.', send({ choices: [{ delta: rest, message, finish_reason: 'tool_calls' }] })]]
    },
  ]),
  [
    'no thinking',
    (name, args) => (name === 'edit_file' ? [[refuse(400, 'No effort')], [call(name, args)]] : [[call(name, args)]]),
  ],
  [
    'a full minute, which it says in the text',
    (name, args) => [[reply([{ error: { code: 429, message: 'Please retry in 0.01s.' } }], 429)], [call(name, args)]],
  ],
  [
    'an error with status 200',
    (name, args) => [[reply({ error: { code: 503, message: 'Try again in 10ms' } })], [call(name, args)]],
  ],
  [
    'an error in the stream',
    (name, args) => [[send({ error: { code: 'overloaded', message: 'Try again in 10ms' } })], [call(name, args)]],
  ],
  ...OF_BOTH,
])('openai: work gets done with %s', (_, habit) => works('openai', habit))

test.each<[string, Habit]>([
  [
    'calls that come in one piece',
    (name, input) => [
      [send({ type: 'content_block_start', index: 0, content_block: { type: 'tool_use', id: 'a', name, input } })],
    ],
  ],
  [
    'an answer that isn’t streamed',
    (name, input) => [
      [
        reply({
          type: 'message',
          content: [
            { type: 'text', text: 'So.' },
            { type: 'tool_use', id: 'a', name, input },
          ],
          stop_reason: 'tool_use',
        }),
      ],
    ],
  ],
  ['thoughts of its own', (name, args) => [[think('I reckon'), call(name, args)]]],
  [
    'thoughts that nobody may read',
    (name, args) => [
      [
        send({ type: 'content_block_start', index: 9, content_block: { type: 'redacted_thinking', data: 'abc' } }),
        call(name, args),
      ],
    ],
  ],
  [
    'calls that come whole, and again in pieces',
    (name, input) => [
      [
        send({ type: 'content_block_start', index: 0, content_block: { type: 'tool_use', id: 'a', name, input } }),
        ...halves(json(input)).map((partial_json) =>
          send({ type: 'content_block_delta', index: 0, delta: { type: 'input_json_delta', partial_json } }),
        ),
      ],
    ],
  ],
  [
    'an error in the stream',
    (name, args) => [
      [send({ type: 'error', error: { type: 'overloaded_error', message: 'Try again in 10ms' } })],
      [call(name, args)],
    ],
  ],
  ...OF_BOTH,
])('anthropic: work gets done with %s', (_, habit) => works('anthropic', habit))
