/*
 * Starts the connector as a child process and speaks its protocol of JSON lines for the tests. A
 * single reader sorts what comes out: events pile up in order, answers are kept by the id of their
 * request. `ask` and `events` poll these two stores until what they want is there or `PATIENCE`
 * runs out.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { createInterface } from 'node:readline'
import { text } from 'node:stream/consumers'
import { writeConnectorProgram } from '@quillstead/test-feishu/connector-program'
import { expect, onTestFinished, vi } from 'vitest'
import { type Answer, type Event, parseAnswer, parseReply, type Refused, type Request } from '../protocol.ts'

type EventOf<Kind extends Event['event']> = Extract<Event, { event: Kind }>

export interface TestConnector {
  folder: string
  ask<Do extends Request['do']>(request: Extract<Request, { do: Do }>): Promise<Answer<Do> | Refused>
  /** All of a kind, as soon as there are so many. */
  events<Kind extends Event['event']>(kind: Kind, count?: number): Promise<EventOf<Kind>[]>
  /** Ends its input, and answers all that it has logged. */
  end(): Promise<string>
}

/** The connector's program, as the device starts it. */
export async function startConnector(service: string): Promise<TestConnector> {
  const folder = await mkdtemp(path.join(tmpdir(), 'connector-'))
  const program = spawn(process.execPath, [await writeConnectorProgram(folder, service)])
  // Listened for from the start, so an exit before `end` isn't missed, and `end` can be called by
  // a test and again by the cleanup.
  const ended = once(program, 'exit')
  const log = text(program.stderr)
  const events: Event[] = []
  const answers = new Map<number, { id: number }>()
  createInterface({ input: program.stdout }).on('line', (line) => {
    const reply = parseReply(line)
    if ('event' in reply) events.push(reply)
    else answers.set(reply.id, reply)
  })
  async function end(): Promise<string> {
    program.stdin.end()
    await ended
    return log
  }
  onTestFinished(async () => {
    await end()
    await rm(folder, { recursive: true })
  })

  let lastId = 0
  return {
    folder,
    async ask(request) {
      const id = ++lastId
      program.stdin.write(`${JSON.stringify({ id, ...request })}\n`)
      // The failure thrown here only makes `waitFor` look again. It surfaces when the time is up.
      const reply = await vi.waitFor(() => answers.get(id) ?? expect.fail(`No answer to ${request.do}`), PATIENCE)
      return parseAnswer(request.do, reply) as never
    },
    events: (kind, count = 1) =>
      vi.waitFor(() => {
        // Searches everything since the start, so `count` includes events that earlier calls have
        // already returned.
        const found = events.filter((each) => each.event === kind)
        expect(found.length, `${kind} events`).toBeGreaterThanOrEqual(count)
        return found as never
      }, PATIENCE),
    end,
  }
}

export const PATIENCE = { timeout: 20_000, interval: 10 }
