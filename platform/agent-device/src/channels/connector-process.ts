/*
 * Keeps at most one current child process and turns its lines of JSON into promises and events.
 * ask() starts the child if there is none, writes a numbered request to it and waits on an entry
 * in that child's map, which receive() resolves when a reply with the same number comes; events go
 * to the listener instead. The variable `running` decides which child counts: stop() clears it
 * before the child has ended, so end() reports only a child that went by itself. A program has to
 * be set with use() before the first ask().
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { createInterface } from 'node:readline'
import type { Writable } from 'node:stream'
import { ownProgramCommand } from '@quillstead/desktop-host-storage/own-programs'
import {
  type Answer,
  type Event,
  parseAnswer,
  parseReply,
  type Refused,
  type Request,
} from '@quillstead/feishu-connector/protocol'
import type { ChannelRuntimeState } from '@quillstead/types/channel-records'
import { errorTrace } from '../error-trace.ts'
import type { DeviceLog } from '../surroundings.ts'

/** The program that speaks with the messaging platform, for all accounts. It starts when it is asked for something. */
export interface ConnectorProcess {
  /** Null while there is none. One that runs gives way to another. Answers whether it is another. */
  use(program: string | null): boolean
  state(): ChannelRuntimeState
  /** Fails with a `ConnectorFailure`. */
  ask<Do extends Request['do']>(request: Extract<Request, { do: Do }>): Promise<Answer<Do>>
  close(): Promise<void>
}

/**
 * Besides the connector's own refusals, 'unreachable' stands for a child that ended or kept silent
 * too long, and 'no_connector' for an ask() while no program is set.
 */
export class ConnectorFailure extends Error {
  override readonly name = 'ConnectorFailure'
  readonly code: Refused['code'] | 'no_connector'

  constructor(code: ConnectorFailure['code']) {
    super(code)
    this.code = code
  }
}

export interface ConnectorListener {
  onEvent(event: Event): void
  /** It has gone by itself, and with it all connections. */
  onLost(): void
  onStateChange(): void
  /** Whether it has to run although nobody asks for anything. */
  isNeeded(): boolean
}

/** Files may take that long. */
const MAX_WAIT_MS = 150_000
const LAST_WORDS_MS = 500
/** It takes some 100 MB. */
const MAX_IDLE_MS = 60_000

export function createConnectorProcess(log: DeviceLog, listener: ConnectorListener): ConnectorProcess {
  let program: string | null = null
  let running: Running | null = null
  let hasFailed = false
  let lastId = 0
  let idle: NodeJS.Timeout | undefined

  // Each reply that can be read starts the minute anew. The timer doesn't keep the host process
  // alive.
  function stopWhenIdle(): void {
    clearTimeout(idle)
    idle = setTimeout(() => {
      if (running?.waiting.size === 0 && !listener.isNeeded()) void stop()
    }, MAX_IDLE_MS).unref()
  }

  function note(failed: boolean): void {
    if (hasFailed === failed) return
    hasFailed = failed
    listener.onStateChange()
  }

  function start(path: string): Running {
    const child = startProgram(path)
    const started: Running = { child, waiting: new Map(), ended: Promise.withResolvers() }
    // A program that has gone can't be written to. Its "close" tells of that.
    child.stdin.on('error', () => {})
    createInterface({ input: child.stdout }).on('line', (line) => receive(started, line))
    child.once('error', (error) => {
      log.warn('connector_not_started', errorTrace(error))
      end(started)
    })
    child.once('close', (exitCode) => {
      if (running === started) log.warn('connector_ended', { exitCode })
      end(started)
    })
    return started
  }

  // May run twice for one child, after "error" and after "close". The second time changes nothing:
  // the promise is settled, the map is empty and `running` points elsewhere.
  function end(one: Running): void {
    one.ended.resolve()
    for (const { reject } of one.waiting.values()) reject(new ConnectorFailure('unreachable'))
    one.waiting.clear()
    if (running !== one) return
    // Cleared before the listener is told, so that an ask() from within onLost() starts a new
    // child and doesn't write to the one that has gone.
    running = null
    note(true)
    listener.onLost()
  }

  function receive(from: Running, line: string): void {
    // What a child says after stop() is dropped. Its open requests are rejected once it closes.
    if (running !== from) return
    try {
      const reply = parseReply(line)
      note(false)
      stopWhenIdle()
      if ('event' in reply) listener.onEvent(reply)
      else from.waiting.get(reply.id)?.resolve(reply)
    } catch (error) {
      log.warn('connector_line_failed', errorTrace(error))
    }
  }

  async function stop(): Promise<void> {
    const last = running
    if (!last) return
    running = null
    // The end of its input tells the child to leave. If it hasn't closed after half a second it is
    // killed, so the wait below doesn't depend on its good will.
    last.child.stdin.end()
    const patience = setTimeout(() => last.child.kill('SIGKILL'), LAST_WORDS_MS)
    await last.ended.promise
    clearTimeout(patience)
  }

  return {
    use(next) {
      if (next === program) return false
      program = next
      hasFailed = false
      void stop()
      listener.onStateChange()
      return true
    },

    state: () => (program === null ? 'disabled' : hasFailed ? 'connector_failed' : 'ready'),

    async ask<Do extends Request['do']>(request: Extract<Request, { do: Do }>): Promise<Answer<Do>> {
      if (program === null) throw new ConnectorFailure('no_connector')
      // The child's events come only after start() has returned, so `running` is set before
      // receive() and end() compare with it.
      const { child, waiting } = (running ??= start(program))
      const id = ++lastId
      const { promise, ...answer } = Promise.withResolvers<{ id: number }>()
      waiting.set(id, answer)
      // Covers a child that lives but doesn't answer. A reply that comes later finds no entry in
      // the map and is ignored.
      const patience = setTimeout(() => answer.reject(new ConnectorFailure('unreachable')), MAX_WAIT_MS)
      child.stdin.write(`${JSON.stringify({ id, ...request })}\n`)
      try {
        const reply = parseAnswer(request.do, await promise)
        if ('code' in reply) throw new ConnectorFailure(reply.code)
        return reply as Answer<Do>
      } finally {
        clearTimeout(patience)
        waiting.delete(id)
      }
    },

    close() {
      clearTimeout(idle)
      // Set before stopping, so that a late ask() fails with 'no_connector' and starts nothing.
      program = null
      return stop()
    },
  }
}

interface Running {
  child: Program
  waiting: Map<number, Pick<PromiseWithResolvers<{ id: number }>, 'resolve' | 'reject'>>
  ended: PromiseWithResolvers<void>
}

type Program = ChildProcess & { stdin: Writable; stdout: NodeJS.ReadableStream }

/** What the connector logs are codes. */
function startProgram(path: string): Program {
  const [command, ...args] = ownProgramCommand(path)
  return spawn(command, args, { stdio: ['pipe', 'pipe', 'inherit'] }) as Program
}
