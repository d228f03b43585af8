import type { HostPage } from '../host/desktop-host.ts'
import { WINDOW_HOST_LABEL } from '../host/host-name.ts'
import {
  AGENT_RUNTIME_RELEASE_ON_SENDER_DESTROY_COMMANDS, AGENT_RUNTIME_SENDER_SCOPED_COMMANDS, BROWSER_SURFACE_HOST_COMMANDS,
} from '../registry/agent-runtime-commands.ts'

export interface IpcCommandScopeOptions {
  /** Ends what a page holds through the agent runtime. */
  releaseAgentRuntimeSender(pageId: number): unknown
  logger?: Pick<Console, 'warn'>
}

export interface IpcCommandScope {
  /** The payload to dispatch: always an object, and with the sender's id where the command is bound to its page. */
  scopePayload(event: IpcCommandEvent, command: string, payload: unknown): Record<string, unknown>
  /** To be told of every command that has settled, whatever its outcome. */
  commandSettled(event: IpcCommandEvent, command: string): void
}

export interface IpcCommandEvent {
  sender: Pick<HostPage, 'id' | 'isDestroyed' | 'on'>
}

/** Ties commands to the page that sent them, so that no page acts for another and none leaves anything held. */
export function createQuillsteadIpcCommandScope({
  releaseAgentRuntimeSender,
  logger = console,
}: IpcCommandScopeOptions): Readonly<IpcCommandScope> {
  if (typeof releaseAgentRuntimeSender !== 'function') {
    throw new Error('Quillstead IPC command scope requires an Agent Runtime sender releaser')
  }
  const trackedPages = new Set<number>()

  function release(pageId: number): void {
    Promise.try(releaseAgentRuntimeSender, pageId).catch((error: unknown) => {
      logger.warn('[ipc:quillstead:invoke] releasing a page failed', { pageId, error })
    })
  }

  function track(page: IpcCommandEvent['sender']): void {
    if (page.isDestroyed() || trackedPages.has(page.id)) return
    trackedPages.add(page.id)
    // A reload keeps the page and its id. What the old document held would block the new one.
    const stopWatchingDocuments = page.on('document', () => release(page.id))
    page.on('destroyed', () => {
      trackedPages.delete(page.id)
      stopWatchingDocuments()
      release(page.id)
    })
  }

  return Object.freeze({
    scopePayload(event, command, payload) {
      let scoped = recordOf(payload)
      if (browserSurfaceCommands.has(command)) {
        const { id } = validSender(event)
        scoped = { ...scoped, request: { ...recordOf(scoped.request), hostWebContentsId: id } }
      }
      if (senderScopedCommands.has(command)) {
        const sender = validSender(event)
        scoped = { ...scoped, senderWebContentsId: sender.id }
        if (releasedCommands.has(command)) track(sender)
      }
      return scoped
    },

    commandSettled({ sender }, command) {
      // A command that outlived its page may have taken something after the page's release.
      if (releasedCommands.has(command) && sender.isDestroyed()) release(sender.id)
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
function recordOf(value: unknown): Record<string, unknown> {
  const isRecord = typeof value === 'object' && value !== null && !Array.isArray(value) && !ArrayBuffer.isView(value)
  return isRecord ? (value as Record<string, unknown>) : {}
}
