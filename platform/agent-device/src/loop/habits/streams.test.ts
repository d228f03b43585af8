import { brotliCompressSync, deflateSync, gzipSync } from 'node:zlib'
import { breakOff, call, hold, send, type Step } from '@quillstead/test-model-provider/turns'
import { test } from 'vitest'
import { callLine, END, type Habit, json, line, over, works } from './habits.fixture.ts'

const bytes = (text: string): Step => ({ do: 'send', bytes: text })
const end = send({ choices: [{ delta: {}, finish_reason: 'tool_calls' }] })

/** Once is enough: each waits for a line that stays open. */
const once =
  (habit: Habit): Habit =>
  (name, args) =>
    name === 'edit_file' ? habit(name, args) : [[call(name, args)]]

test.each<[string, Habit]>([
  [
    'lines as in Windows, in small pieces',
    (name, args) => [
      (callLine(name, args) + END)
        .replaceAll('\n', '\r\n')
        .match(/.{1,7}/gs)!
        .map(bytes),
    ],
  ],
  ['comments between its events', (name, args) => [[bytes(': PROCESSING\n\n'), call(name, args), bytes(': on\n\n')]]],
  [
    'pings that look like events',
    (name, args) => [
      [
        bytes('event: ping\ndata: ping\n\ndata: \n\n'),
        bytes('event: heartbeat\ndata: {"type":"heartbeat"}\n\n'),
        call(name, args),
      ],
    ],
  ],
  [
    'no blank behind its “data:”',
    (name, args) => [[over(`\ufeff\n\n${callLine(name, args)}${END}`.replaceAll('data: ', 'data:'))]],
  ],
  ['no line at its end', (name, args) => [[over(callLine(name, args) + line({}, 'tool_calls').trimEnd())]]],
  ['nothing but its end behind the call', (name, args) => [[over(`${callLine(name, args)}data: [DONE]`)]]],
  ['an end without a reason', (name, args) => [[over(`${callLine(name, args)}${line({}, 'stop')}${line({}, '')}`)]]],
  ['a page’s type', (name, args) => [[over(callLine(name, args) + END, { 'content-type': 'text/html' })]]],
  ...Object.entries({ br: brotliCompressSync, deflate: deflateSync, gzip: gzipSync }).map(
    ([encoding, pack]): [string, Habit] => [
      `everything packed (${encoding})`,
      (name, args) => [[over(pack(callLine(name, args) + END), { 'content-encoding': encoding })]],
    ],
  ),
  [
    'blanks before a whole answer',
    (name, args) => {
      const tool_calls = [{ id: 'a', type: 'function', function: { name, arguments: json(args) } }]
      const answer = json({ choices: [{ message: { content: null, tool_calls }, finish_reason: 'tool_calls' }] })
      return [[over(`\n\n\n${answer}`, { 'content-type': 'application/json' })]]
    },
  ],
  ['a line that stays open', once((name, args) => [[call(name, args), end, hold()]])],
  ['a line that breaks behind the end', (name, args) => [[call(name, args), end, breakOff()]]],
])('openai: work gets done with %s', (_, habit) => works('openai', habit))

/** As one answer. */
const events = (...all: object[]) => over(all.map((event) => `data: ${json(event)}\n\n`).join(''))
const stop = { type: 'message_delta', delta: { stop_reason: 'tool_use' } }

test.each<[string, Habit]>([
  ['pings without a type', (name, args) => [[bytes('event: ping\ndata: {}\n\n'), call(name, args)]]],
  ['a line that stays open', once((name, args) => [[call(name, args), send(stop, { type: 'message_stop' }), hold()]])],
  ['a line that breaks behind the end', (name, args) => [[call(name, args), send(stop), breakOff()]]],
  [
    'no reason at its end',
    (name, input) => [
      [
        events(
          { type: 'content_block_start', index: 0, content_block: { type: 'tool_use', id: 'a', name, input } },
          { type: 'message_delta', delta: { stop_reason: null }, usage: null },
          { type: 'message_stop' },
        ),
      ],
    ],
  ],
])('anthropic: work gets done with %s', (_, habit) => works('anthropic', habit))
