import { type ChildProcessByStdio, spawn } from 'node:child_process'
import type { Socket } from 'node:net'
import { createInterface } from 'node:readline'
import type { Readable, Writable } from 'node:stream'
import type { VaultReply, VaultRequest } from '@quillstead/agent-device/wire/vault-messages'

export interface ModelCredentialInvocation {
  /** Of the device's slot. */
  runtimeRoot: string
  deviceId: string
  command: VaultRequest['command']
}

/** The vault has refused or failed. */
class ModelCredentialVaultError extends Error {
  override readonly name = 'ModelCredentialVaultError'
  readonly code: string

  constructor(code: string, message: string) {
    super(message)
    this.code = code
  }
}

const helpers = new Map<string, VaultHelper>()

/**
 * Has the vault of a device carry out one command. The vault runs in a process of its own, which stays for a while,
 * since callers come in groups. Keys go through its standard streams alone.
 */
export function invokeNativeModelCredentialHelper(
  binaryPath: string,
  { runtimeRoot, deviceId, command }: ModelCredentialInvocation,
  options?: VaultHelperOptions,
): Promise<unknown> {
  const key = JSON.stringify([binaryPath, runtimeRoot, deviceId])
  const running = helpers.get(key)
  if (running) return running.ask(command)
  const helper = startHelper(binaryPath, runtimeRoot, options)
  helpers.set(key, helper)
  void helper.retired.then(() => {
    if (helpers.get(key) === helper) helpers.delete(key)
  })
  return helper.ask(command)
}

export interface VaultHelperOptions {
  /** How long one command may take. */
  deadlineMs?: number
  idleMs?: number
}

interface VaultHelper {
  /** Resolves when it takes no further commands. */
  retired: Promise<void>
  ask(command: VaultRequest['command']): Promise<unknown>
}

interface Waiting {
  resolve(value: unknown): void
  reject(error: Error): void
  deadline: NodeJS.Timeout
}

function startHelper(
  binaryPath: string,
  runtimeRoot: string,
  { deadlineMs = 30_000, idleMs = 30_000 }: VaultHelperOptions = {},
): VaultHelper {
  const child: ChildProcessByStdio<Writable, Readable, null> = spawn(
    process.execPath,
    [binaryPath, 'vault', runtimeRoot],
    { stdio: ['pipe', 'pipe', 'ignore'], windowsHide: true },
  )
  const waiting = new Map<number, Waiting>()
  let lastId = 0
  // An idle vault must not keep this process alive. Without it the vault's input closes, and it ends.
  for (const stream of [child.stdin, child.stdout] as unknown as Socket[]) stream.unref()
  const retired = Promise.withResolvers<void>()
  const idle = setTimeout(() => {
    retired.resolve()
    child.stdin.end()
  }, idleMs).unref()

  function fail(code: string, message: string): void {
    retired.resolve()
    clearTimeout(idle)
    for (const id of waiting.keys()) settle(id)?.reject(new ModelCredentialVaultError(code, message))
  }

  function settle(id: number): Waiting | undefined {
    const request = waiting.get(id)
    clearTimeout(request?.deadline)
    waiting.delete(id)
    if (waiting.size === 0) {
      child.unref()
      idle.refresh()
    }
    return request
  }

  createInterface({ input: child.stdout }).on('line', (line) => {
    const reply = parseReply(line)
    // Another program, or a broken one.
    if (!reply) return void child.kill('SIGKILL')
    const request = settle(reply.id)
    if ('error' in reply) request?.reject(new ModelCredentialVaultError(reply.error.code, reply.error.message))
    else request?.resolve(reply.value)
  })
  child.once('error', () => fail('MODEL_CREDENTIAL_VAULT_UNAVAILABLE', 'The vault of model keys cannot be started'))
  child.once('close', () => fail('MODEL_CREDENTIAL_VAULT_UNAVAILABLE', 'The vault of model keys has ended'))
  // A vault that has ended is told of by its "close".
  child.stdin.on('error', () => {})

  return {
    retired: retired.promise,
    ask(command) {
      const id = ++lastId
      const { promise, resolve, reject } = Promise.withResolvers<unknown>()
      const deadline = setTimeout(() => {
        fail('MODEL_CREDENTIAL_VAULT_TIMEOUT', 'The vault of model keys does not answer')
        child.kill('SIGKILL')
      }, deadlineMs)
      waiting.set(id, { resolve, reject, deadline })
      child.ref()
      child.stdin.write(`${JSON.stringify({ id, command } satisfies VaultRequest)}\n`)
      return promise
    },
  }
}

function parseReply(line: string): VaultReply | null {
  try {
    return JSON.parse(line) as VaultReply
  } catch {
    return null
  }
}
