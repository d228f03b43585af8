import { connect } from 'node:net'
import type { ApplicationCall, FromApplication, ToApplication } from '../../wire/application-channel.ts'
import { readMessages } from '../../wire/process-channel.ts'
import type { DeviceBootstrap } from '../surroundings.ts'
import { ToolFailure } from '../tool-contract/tool-failure.ts'
import type { ToolCall } from '../tool-contract/tool.ts'

/** The application, which has the browser and the screens. The device may outlive it, or wait for the next one. */
export interface Application {
  /** Must come before any call, and again whenever the application or what it offers is another one. */
  update(bootstrap: Pick<DeviceBootstrap, 'desktopBridge' | 'deviceProviders'>): void
  offers(tool: 'browser_use' | 'computer_use'): boolean
  /** Whether the user lets the agent see and use the computer in this conversation. */
  isComputerChosen(conversationId: string): boolean
  /** What the user wants the agent to use there, such as "browser" or "terminal". */
  chosenTools(conversationId: string): readonly string[]
  /** Has the application carry out one of its commands. When the user stops the run, it hears that too. */
  call<Reply>(command: string, payload: object, call: Pick<ToolCall, 'runId' | 'signal'>): Promise<Reply>
  close(): void
}

export function createApplication(): Application {
  let offered: ReadonlySet<string> = new Set()
  let address: DeviceBootstrap['desktopBridge'] = { endpoint: null, token: null }
  let connection: Connection | null = null
  /** Of runs that have called something. */
  const watched = new WeakSet<AbortSignal>()

  function connected(): Connection {
    const { endpoint, token } = address
    if (endpoint === null) throw isGone()
    if (!connection?.isOpen()) connection = connectTo(endpoint, token)
    return connection
  }

  /** The user may stop a run between two calls as well. */
  function watch({ runId, signal }: Pick<ToolCall, 'runId' | 'signal'>): void {
    if (watched.has(signal)) return
    watched.add(signal)
    signal.addEventListener('abort', () => connection?.send({ stoppedRunId: runId }), { once: true })
  }

  return {
    update({ desktopBridge, deviceProviders }) {
      offered = new Set(deviceProviders.map(({ id }) => id))
      if (desktopBridge.endpoint !== address.endpoint) {
        connection?.close()
        connection = null
      }
      address = desktopBridge
      // It tells by itself where the computer is chosen.
      if (address.endpoint !== null) connected()
    },
    offers: (tool) => offered.has(tool),
    isComputerChosen: (conversationId) => connection?.choices().computer.has(conversationId) ?? false,
    chosenTools: (conversationId) => connection?.choices().tools.get(conversationId) ?? [],
    async call<Reply>(command: string, payload: object, { runId, signal }: Pick<ToolCall, 'runId' | 'signal'>) {
      signal.throwIfAborted()
      watch({ runId, signal })
      return (await connected().ask({ runId, command, payload }, signal)) as Reply
    },
    close() {
      connection?.close()
      connection = null
      address = { endpoint: null, token: null }
    },
  }
}

interface Connection {
  isOpen(): boolean
  send(message: ToApplication): void
  ask(call: Omit<ApplicationCall, 'id'>, signal: AbortSignal): Promise<unknown>
  choices(): Choices
  close(): void
}

/** By conversation. */
interface Choices {
  computer: ReadonlySet<string>
  tools: ReadonlyMap<string, readonly string[]>
}

const NO_CHOICES: Choices = { computer: new Set(), tools: new Map() }

function connectTo(endpoint: string, token: string | null): Connection {
  const socket = connect(endpoint)
  const waiting = new Map<number, PromiseWithResolvers<unknown>>()
  let choices = NO_CHOICES
  let lastId = 0
  const send = (message: unknown) => {
    if (!socket.destroyed) socket.write(`${JSON.stringify(message)}\n`)
  }

  function receive(message: FromApplication): void {
    if ('computerConversationIds' in message) {
      const { computerConversationIds, chosenTools = {} } = message
      choices = { computer: new Set(computerConversationIds), tools: new Map(Object.entries(chosenTools)) }
    } else if ('error' in message) {
      waiting.get(message.id)?.reject(new ToolFailure(message.error.message))
    } else {
      waiting.get(message.id)?.resolve(message.value)
    }
  }

  async function listen(): Promise<void> {
    const nextMessage = readMessages(socket)
    for (let message; (message = await nextMessage()) !== undefined;) receive(message as FromApplication)
  }

  // A socket that fails closes too, and that is listened for.
  socket.on('error', () => {})
  socket.once('close', () => {
    choices = NO_CHOICES
    for (const { reject } of waiting.values()) reject(isGone())
  })
  listen().catch(() => socket.destroy())
  send(token)

  return {
    isOpen: () => !socket.destroyed,
    send,
    async ask(call, signal) {
      const id = ++lastId
      const reply = Promise.withResolvers<unknown>()
      const stop = () => reply.reject(signal.reason)
      waiting.set(id, reply)
      signal.addEventListener('abort', stop)
      try {
        send({ ...call, id })
        if (socket.destroyed) throw isGone()
        return await reply.promise
      } finally {
        signal.removeEventListener('abort', stop)
        waiting.delete(id)
      }
    },
    choices: () => choices,
    close: () => socket.destroy(),
  }
}

function isGone(): ToolFailure {
  return new ToolFailure('The Quillstead application is not running, so this can’t be used now')
}
