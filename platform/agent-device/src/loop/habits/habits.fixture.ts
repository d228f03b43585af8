import { randomUUID } from 'node:crypto'
import { readFile, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import type { ApiFormat } from '@quillstead/test-model-provider/formats'
import { createTestModelProvider } from '@quillstead/test-model-provider/server'
import { reply, send, type Step, type Turn } from '@quillstead/test-model-provider/turns'
import { afterAll, beforeAll, expect, onTestFinished } from 'vitest'
import { startConversation } from '../../conversations.fixture.ts'
import { openTestAgent, routeTo, type TestAgent } from '../agent-loop.fixture.ts'

/** How a server or a model answers that wants to use a tool. */
export type Habit = (tool: string, args: object) => Turn[]

const EDIT = { path: 'list.txt', old_text: 'two', new_text: '2' }
const COMMAND = { command: 'cat list.txt > seen.txt', description: 'Copies the list' }

/** One for all habits: what it learns, it learns about a model, and each habit has one of its own. */
let agent: TestAgent
beforeAll(async () => void (agent = await openTestAgent()))
afterAll(() => agent.close())

export async function works(format: ApiFormat, habit: Habit): Promise<void> {
  const turns = [...habit('edit_file', EDIT), ...habit('run_terminal_command', COMMAND), ['All done.']]
  const provider = await createTestModelProvider({ format, turns })
  onTestFinished(provider.close)
  const { device, workspace } = agent
  const { workspace_id } = await device.port.getConversation(agent.chat.id)
  const chat = await startConversation(device.port, { workspace_id })
  const model_selection = routeTo(provider, format, { model_id: randomUUID() })
  const ask = async (text: string, part: object = {}): Promise<string> => {
    const run = await chat.say(text, undefined, { model_selection, permission_mode: 'full_access', ...part })
    await agent.reaches(run, 'completed')
    return run
  }
  await writeFile(path.join(workspace, 'list.txt'), 'one\ntwo\n')
  await rm(path.join(workspace, 'seen.txt'), { force: true })

  const run = await ask('Write numbers, and copy the list', { reasoning_effort: 'high' })
  const { replies, toolCalls } = device.journal.read(run)
  const said = replies.map(({ content }) => Buffer.from(device.journal.load(content)).toString())
  expect(toolCalls.map(({ status }) => status)).toEqual(['completed', 'completed'])
  expect(await readFile(path.join(workspace, 'seen.txt'), 'utf8')).toBe('one\n2\n')
  expect(said.at(-1)).toBe('All done.')
  expect(said.join('\n')).not.toMatch(/[<>{}]|So\..*So\./)
  // A strict provider goes on with it, and hears nothing that was only thought.
  await ask('Thanks')
  const told = provider.requests.at(-1)!.body.messages.filter(({ role }) => role === 'assistant')
  expect(told.map(({ content }) => json(content)).join()).not.toContain('I think')
}

export const json = (value: unknown) => JSON.stringify(value)
export const delta = (...deltas: object[]) => deltas.map((part) => send({ choices: [{ delta: part }] }))
export const calling = (...calls: object[]) => delta(...calls.map((one) => ({ tool_calls: [one] })))
export const halves = (text: string) => [text.slice(0, 9), text.slice(9)]

/** An event of a chat as it goes over the line. */
export function line(part: object, finish_reason: string | null = null): string {
  return `data: ${json({ choices: [{ delta: part, finish_reason }] })}\n\n`
}

/** Whole, as one line. */
export function callLine(name: string, args: object): string {
  return line({ tool_calls: [{ index: 0, id: 'a', type: 'function', function: { name, arguments: json(args) } }] })
}

export const END = `${line({}, 'tool_calls')}data: [DONE]\n\n`

/** A whole answer, byte for byte. */
export function over(bytes: string | Uint8Array, headers: Record<string, string> = {}): Step {
  return reply(bytes, 200, { 'content-type': 'text/event-stream', ...headers })
}
