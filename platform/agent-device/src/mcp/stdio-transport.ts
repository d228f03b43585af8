import { spawn } from 'node:child_process'
import { homedir } from 'node:os'
import type { Readable, Writable } from 'node:stream'
import { getDefaultEnvironment, StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js'
import { ReadBuffer, serializeMessage, STDIO_DEFAULT_MAX_BUFFER_SIZE } from '@modelcontextprotocol/sdk/shared/stdio.js'
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js'
import { closeFilesFrom, SHELL } from '../terminals/program-start.ts'
import { ServerFailure } from './server-failure.ts'

export interface ProgramOptions {
  command: string
  args: readonly string[]
  environment: Readonly<Record<string, string>>
  /** Where it finds programs. */
  searchPath: string
}

export interface ProgramTransport extends Transport {
  /** Why the program is gone, with its last words. */
  failure(): ServerFailure
}

/**
 * The server gets a process group of its own, with a guard in it that reads from a pipe of ours. When the pipe ends, also
 * because this process is killed, the guard ends the group with all that the server has started.
 */
const GUARD = `exec ${SHELL} -c 'read -r _ <&3; kill -KILL 0'`
/** As a program of its own, the guard doesn't go on showing the server's arguments, which may hold a key, to everybody. */
const GUARDED = closeFilesFrom(4) + `{ trap "" TERM; ${GUARD}; } >/dev/null 2>&1 & exec 3<&- "$@"`

/** How long a server has to end by itself once its input is closed. */
const LAST_WORDS_MS = 500
/** Of the error output. */
const MAX_DETAIL = 2000
/** As shells tell it. */
const NO_SUCH_COMMAND = 127
/** How this machine reaches the network, and whom it trusts there: `npx` fetches servers. */
const NETWORK = /^(NODE_EXTRA_CA_CERTS|SSL_CERT_(FILE|DIR)|(HTTPS?|ALL|NO)_PROXY)$/i

export function createProgramTransport(options: ProgramOptions): ProgramTransport {
  return process.platform === 'win32' ? createUnguarded(options) : createGuarded(options)
}

function createGuarded({ command, args, environment, searchPath }: ProgramOptions): ProgramTransport {
  const received = new ReadBuffer()
  let unfinished: Buffer[] = []
  let unfinishedBytes = 0
  const lastWords = createLastWords()
  const closed = Promise.withResolvers<void>()
  let input: Writable | null = null
  let guard: Writable | null = null
  let failure: ServerFailure['code'] = 'server_ended'

  function giveUp(): void {
    failure = 'answer_too_large'
    unfinished = []
    guard?.destroy()
  }

  function receive(chunk: Buffer): void {
    unfinished.push(chunk)
    unfinishedBytes += chunk.length
    if (unfinishedBytes > STDIO_DEFAULT_MAX_BUFFER_SIZE) return giveUp()
    // The library copies all that it has with each piece, so it gets whole messages.
    if (!chunk.includes('\n')) return
    try {
      received.append(Buffer.concat(unfinished))
    } catch {
      return giveUp()
    }
    unfinished = []
    unfinishedBytes = 0
    for (;;) {
      try {
        const message = received.readMessage()
        if (!message) return
        transport.onmessage?.(message)
      } catch {
        // Some programs write notes between their messages.
      }
    }
  }

  const transport: ProgramTransport = {
    async start() {
      const child = spawn(SHELL, ['-c', GUARDED, SHELL, command, ...args], {
        cwd: homedir(),
        env: environmentOf(environment, searchPath),
        detached: true,
        stdio: ['pipe', 'pipe', 'pipe', 'pipe'],
      })
      const [stdin, stdout, stderr] = [child.stdin, child.stdout, child.stderr] as [Writable, Readable, Readable]
      input = stdin
      guard = child.stdio[3] as Writable
      // A server that has ended can't be written to. Its "exit" tells of that.
      for (const pipe of [stdin, guard]) pipe.on('error', () => {})
      stdout.on('data', receive)
      stderr.on('data', lastWords.add)
      child.once('exit', (code) => {
        if (code === NO_SUCH_COMMAND) failure = 'command_not_found'
        guard?.destroy()
        // Whoever has left the group may hold the output for ever.
        setTimeout(() => [stdout, stderr].forEach((output) => output.destroy()), LAST_WORDS_MS).unref()
      })
      child.once('close', () => {
        closed.resolve()
        transport.onclose?.()
      })
      await new Promise<void>((resolve, reject) => {
        child.once('spawn', resolve)
        child.once('error', reject)
      })
    },

    async send(message) {
      if (!input?.writable) throw new ServerFailure(failure, lastWords.text())
      if (!input.write(serializeMessage(message))) {
        await Promise.race([new Promise((resolve) => input!.once('drain', resolve)), closed.promise])
      }
    },

    async close() {
      if (!input) return
      input.end()
      const patience = setTimeout(() => guard?.destroy(), LAST_WORDS_MS)
      await closed.promise
      clearTimeout(patience)
    },

    failure: () => new ServerFailure(failure, lastWords.text()),
  }
  return transport
}

/** Windows has nothing that would keep the server's own programs in hand. */
function createUnguarded({ command, args, environment, searchPath }: ProgramOptions): ProgramTransport {
  const lastWords = createLastWords()
  const env = environmentOf(environment, searchPath)
  const transport = new StdioClientTransport({ command, args: [...args], env, cwd: homedir(), stderr: 'pipe' })
  transport.stderr?.on('data', lastWords.add)
  return Object.assign(transport, { failure: () => new ServerFailure('server_ended', lastWords.text()) })
}

function environmentOf(own: Readonly<Record<string, string>>, searchPath: string): Record<string, string> {
  const network = Object.entries(process.env).filter(([name]) => NETWORK.test(name)) as [string, string][]
  return {
    ...getDefaultEnvironment(),
    ...Object.fromEntries(network),
    // Without it, bash takes our pipe for a call from the network, and runs the user's `.bashrc` first.
    SHLVL: '1',
    ...(searchPath !== '' && { PATH: searchPath }),
    ...own,
  }
}

function createLastWords() {
  let text = ''
  return {
    add(chunk: Buffer): void {
      text = (text + chunk.toString()).slice(-MAX_DETAIL)
    },
    text: () => text.trim().toWellFormed(),
  }
}
