import { existsSync } from 'node:fs'
import { call } from '@quillstead/test-model-provider/turns'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { openTestAgent, type TestAgent } from '../../loop/agent-loop.fixture.ts'
import { createPlainText } from './plain-text.ts'

test.each([
  [['\x1b[?2004h$ ls\r\n', '\x1b[?2004l\r\x1b[34mfolder\x1b[0m\r\n'], '$ ls\nfolder\n'],
  [['10 %\r20 %\r', '30 %\r\nDone'], '20 %\n30 %\nDone'],
  [['\x1b]0;A title\x07a\x1b(B', 'b\x1b[1', ';31mc\x07'], 'abc'],
  [['git ps\b\x1b[Kull'], 'git pull'],
  [['\x1b[2J\x1b[1;1HMenu\x1b[2;1HQuit'], '\nMenu\nQuit'],
])('%j reads %j', (pieces, text) => {
  const plain = createPlainText()
  expect(pieces.map((piece) => plain(Buffer.from(piece))).join('')).toBe(text)
})

// Took minutes when the time grew with the square of the length.
test('a line of a megabyte is read at once', () => {
  const line = 'x'.repeat(1024 ** 2)
  expect(createPlainText()(Buffer.from(`Old\r${line}\n`)) === `${line}\n`).toBe(true)
})

test('characters that come in halves are whole', () => {
  const plain = createPlainText()
  const bytes = Buffer.from('你好')
  expect(plain(bytes.subarray(0, 4)) + plain(bytes.subarray(4))).toBe('你好')
})

let agent: TestAgent | undefined
beforeEach(() => void vi.stubEnv('SHELL', '/bin/sh'))
afterEach(async () => {
  await agent?.close()
  agent = undefined
  vi.unstubAllEnvs()
})

interface Result {
  session: { session_id: string; state: string }
  output: string
}

async function use(tool: string, args: object): Promise<Result> {
  agent!.provider.play([call(tool, args)])
  const { calls } = await agent!.outcome(await agent!.ask('Go on'))
  return calls.at(-1)!.result as Result
}

/** Goes on reading until the agent has seen it. */
async function shows({ session: { session_id }, output }: Result, text: string): Promise<void> {
  for (let seen = output; !seen.includes(text);) seen += (await use('read_terminal', { session_id })).output
}

test('the agent opens a terminal, answers what a program asks there, and leaves the user’s alone', async () => {
  agent = await openTestAgent({ mode: 'full_access' })
  const command = 'printf "Your ""name? "; read name; echo "Hello, $name"; sleep 60'
  const opened = await use('open_terminal', { command, description: '' })
  const { session_id } = opened.session
  await shows(opened, 'Your name? ')
  await use('write_terminal', { session_id, text: 'Ada', keys: ['Enter'] })
  expect(agent.terminals.isBusy()).toBe(true)
  await use('write_terminal', { session_id, keys: ['Ctrl+C'] })
  await use('write_terminal', { session_id, text: 'ex""it 0', keys: ['Enter'] })
  await vi.waitFor(() => expect(agent!.terminals.isBusy()).toBe(false))
  expect(await use('write_terminal', { session_id, text: 'ls' })).toEqual({
    error: expect.stringContaining('has ended'),
  })
  expect(await use('close_terminal', { session_id })).toMatchObject({ session: { state: 'closed', exit_code: 0 } })
  expect(JSON.stringify(agent.provider.requests.at(-1)!.body.messages)).toContain('Hello, Ada')

  const place = { conversationId: agent.chat.id, workspaceId: '', openedBy: 'user' } as const
  const order = { folder: agent.workspace, commandPath: '', size: { rows: 9, cols: 9 } }
  const { id } = await agent.terminals.open(place, order)
  expect(await use('read_terminal', { session_id: id })).toEqual({ error: expect.stringContaining('the user') })
  expect(await use('read_terminal', { session_id })).toEqual({ error: expect.stringContaining('not exist') })
})

test('one read waits for the end of a command, or for its question', async () => {
  agent = await openTestAgent({ mode: 'full_access' })
  const command =
    'for i in 1 2 3 4; do echo "Step $i"; sleep 0.7; done; printf "Go on? "; read answer; echo "Sa""id $answer"'
  const { session } = await use('open_terminal', { command })
  const { session_id } = session
  const asked = await use('read_terminal', { session_id, seconds: 600 })
  expect(asked.output).toMatch(/Step 4\nGo on\? $/)
  await use('write_terminal', { session_id, text: 'yes; sleep 3', keys: ['Enter'] })
  await use('write_terminal', { session_id, text: 'sleep 3; echo "Do""ne"', keys: ['Enter'] })
  expect((await use('read_terminal', { session_id, seconds: 600 })).output).toContain('Done\n')
})

test('a build that stands within a line is told of once', async () => {
  agent = await openTestAgent({ mode: 'full_access' })
  const { session } = await use('open_terminal', { command: 'printf "Com""piling"; sleep 8; echo " Do""ne"' })
  const { session_id } = session
  const reads: string[] = []
  while (!reads.join('').includes('Done')) reads.push((await use('read_terminal', { session_id, seconds: 60 })).output)
  expect(reads.length).toBeLessThanOrEqual(2)
})

test('of a flood the agent reads the end', async () => {
  agent = await openTestAgent({ mode: 'full_access' })
  await shows(await use('open_terminal', { command: 'seq 300000; echo "Do""ne"', description: '' }), 'Done')
  const outcomes = agent.provider.requests.at(-1)!.body.messages.filter(({ role }) => role === 'tool')
  for (const { content } of outcomes) expect(Buffer.byteLength(content as string)).toBeLessThan(49_000)
})

test.each([
  [100_000, /^\$ |seq/],
  [2_000_000, /^\[There was more before this/],
])('after %i lines the agent is told how much it does not see', async (lines, beginning) => {
  agent = await openTestAgent({ mode: 'full_access' })
  const { session } = await use('open_terminal', {})
  const { terminal } = agent.terminals.find(agent.chat.id, session.session_id)
  const { nextCursor } = terminal.output.after(0, Infinity)
  terminal.write(Buffer.from(`seq ${lines}; echo "Do""ne"\r`))
  const printed = () => terminal.output.after(nextCursor, Infinity).chunks.map(({ data }) => data)
  await vi.waitFor(() => expect(printed().at(-1)?.toString()).toMatch(/Done\s+\S+ $/), { timeout: 30_000 })

  const { output } = await use('read_terminal', { session_id: session.session_id })
  expect(output).toMatch(beginning)
  const leftOut = Number(/\n\[(\d+) characters left out\]\n/.exec(output)![1])
  const shown = output.replace(/^\[There was.*\n/, '').replace(/\n\[\d+ characters left out\]\n/, '')
  expect(shown.length + leftOut).toBe(createPlainText()(Buffer.concat(printed())).length)
})

test.runIf(existsSync('/bin/bash'))(
  'no sign stands for an earlier command, which nobody has read in the question',
  async () => {
    vi.stubEnv('SHELL', '/bin/bash')
    agent = await openTestAgent({ mode: 'full_access' })
    const opened = await use('open_terminal', { command: 'echo first' })
    const { session_id } = opened.session
    await shows(await use('write_terminal', { session_id, text: 'echo "<!!>" "<!ec>"', keys: ['Enter'] }), '<!!> <!ec>')
  },
)
