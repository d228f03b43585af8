import { type JsonObject, membersOrNone } from '@quillstead/types/json-object'
import type { HostPage } from '../host/desktop-host.ts'
import { WINDOW_HOST_LABEL } from '../host/host-name.ts'
import {
  AGENT_RUNTIME_GIVING_BACK,
  AGENT_RUNTIME_RELEASE_ON_SENDER_DESTROY_COMMANDS,
  AGENT_RUNTIME_SENDER_SCOPED_COMMANDS,
  BROWSER_SURFACE_HOST_COMMANDS,
} from '../registry/agent-runtime-commands.ts'

export interface IpcCommandScopeOptions {
  /** Ends what a page holds through the agent runtime. */
  releaseAgentRuntimeSender(pageId: number): unknown
  /** Sends the agent runtime a command in the name of a page. */
  handleAgentRuntimeCommand(command: string, payload: object): unknown
  logger?: Pick<Console, 'warn'>
}

export interface IpcCommandScope {
  /** The payload to dispatch: always an object, and with the sender's id where the command is bound to its page. */
  scopePayload(event: IpcCommandEvent, command: string, payload: unknown): Record<string, unknown>
  /** To be told of every command that has settled, with its answer unless it has failed. */
  commandSettled(event: IpcCommandEvent, command: string, answer?: unknown): void
}

export interface IpcCommandEvent {
  sender: Pick<HostPage, 'id' | 'isDestroyed' | 'on'>
}

/** Ties commands to the page that sent them, so that no page acts for another and none leaves anything held. */
export function createQuillsteadIpcCommandScope({
  releaseAgentRuntimeSender,
  handleAgentRuntimeCommand,
  logger = console,
}: IpcCommandScopeOptions): Readonly<IpcCommandScope> {
  if (typeof releaseAgentRuntimeSender !== 'function') {
    throw new Error('Quillstead IPC command scope requires an Agent Runtime sender releaser')
  }
  /** How many documents each page has begun since it first took something. */
  const documents = new Map<number, number>()
  const documentOf = new WeakMap<IpcCommandEvent, number | undefined>()

  function release(pageId: number): void {
    Promise.try(releaseAgentRuntimeSender, pageId).catch((error: unknown) => {
      logger.warn('[ipc:quillstead:invoke] releasing a page failed', { pageId, error })
    })
  }

  /** All else that the page holds belongs to its new document. */
  function giveBack(pageId: number, taking: string, answer: unknown): void {
    const { command, handle } = AGENT_RUNTIME_GIVING_BACK.get(taking) ?? {}
    const held = handle && (answer as Partial<Record<string, unknown>> | null | undefined)?.[handle]
    if (!command || !held) return
    const payload = { [handle]: held, senderWebContentsId: pageId }
    Promise.try(handleAgentRuntimeCommand, command, payload).catch((error: unknown) => {
      logger.warn('[ipc:quillstead:invoke] a late answer could not be given back', { pageId, command, error })
    })
  }

  function track(page: IpcCommandEvent['sender']): void {
    if (page.isDestroyed() || documents.has(page.id)) return
    documents.set(page.id, 0)
    // A reload keeps the page and its id. What the old document held would block the new one.
    const stopWatchingDocuments = page.on('document', () => {
      documents.set(page.id, (documents.get(page.id) ?? 0) + 1)
      release(page.id)
    })
    page.on('destroyed', () => {
      documents.delete(page.id)
      stopWatchingDocuments()
      release(page.id)
    })
  }

  return Object.freeze({
    scopePayload(event, command, payload) {
      let scoped = membersOfPayload(payload)
      if (browserSurfaceCommands.has(command)) {
        const { id } = validSender(event)
        scoped = { ...scoped, request: { ...membersOfPayload(scoped.request), hostWebContentsId: id } }
      }
      if (senderScopedCommands.has(command)) {
        const sender = validSender(event)
        scoped = { ...scoped, senderWebContentsId: sender.id }
        if (releasedCommands.has(command)) {
          track(sender)
          documentOf.set(event, documents.get(sender.id))
        }
      }
      return scoped
    },

    // A command that outlived its page or document may have taken something after the release.
    commandSettled(event, command, answer) {
      const { sender } = event
      if (!releasedCommands.has(command)) return
      if (sender.isDestroyed()) release(sender.id)
      else if (documentOf.get(event) !== documents.get(sender.id)) giveBack(sender.id, command, answer)
    },
  } satisfies IpcCommandScope)
}

const browserSurfaceCommands = new Set<string>(BROWSER_SURFACE_HOST_COMMANDS)
const senderScopedCommands = new Set<string>(AGENT_RUNTIME_SENDER_SCOPED_COMMANDS)
const releasedCommands = new Set<string>(AGENT_RUNTIME_RELEASE_ON_SENDER_DESTROY_COMMANDS)

function validSender({ sender }: IpcCommandEvent): IpcCommandEvent['sender'] {
  if (!Number.isSafeInteger(sender?.id) || sender.id < 1 || typeof sender.on !== 'function') {
    throw new Error(`Quillstead IPC command requires a valid ${WINDOW_HOST_LABEL} sender`)
  }
  return sender
}

/** Bytes count as nothing too: they have a key for each byte, and no command reads those. */
function membersOfPayload(value: unknown): JsonObject {
  return ArrayBuffer.isView(value) ? {} : membersOrNone(value)
}
