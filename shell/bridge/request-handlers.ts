import type { HostMessages, HostPage } from '../host/desktop-host.ts'
import { traceStartupMilestone } from '../tracing/startup-trace.ts'
import { INVOKE_CHANNEL, INVOKE_RESULT_CHANNEL, SHELL_INTERACTIVE_CHANNEL } from './channels.ts'
import { ipcCommandName, type HandleQuillsteadIpcCommand } from './command-diagnostics.ts'
import { quillsteadIpcFailure } from './ipc-failure.ts'
import type { IpcCommandScope } from './sender-scope.ts'

export interface RequestHandlerDependencies {
  messages: HostMessages
  scope: IpcCommandScope
  handleQuillsteadIpcCommand: HandleQuillsteadIpcCommand
  /** Whether the page belongs to one of the application's own windows. */
  isApplicationPage(page: HostPage): boolean
  startupTraceId: string
  processStartedAtMs: number
  /** Told once in the life of the process, when the first page is usable. */
  onShellInteractive(): void
  logger?: Pick<Console, 'info'>
}

export interface RequestHandlers {
  /** The handlers stay for the life of the process; only the first call installs them. */
  registerIpcHandlerForStartup(): { registered: boolean }
}

/** The shell's end of the channels on which pages ask and report. */
export function createRequestHandlers(dependencies: RequestHandlerDependencies): RequestHandlers {
  const { messages, scope, handleQuillsteadIpcCommand, isApplicationPage, logger = console } = dependencies
  let isRegistered = false
  let isInteractive = false

  /** Fails when the scope refuses the sender; on both channels the request then rejects. */
  function scopedCommand(event: { sender: HostPage }, sent: unknown, payload: unknown): () => Promise<unknown> {
    // One name for scope and dispatch: a blank around it must not lead past the scope.
    const command = ipcCommandName(sent)
    const scoped = scope.scopePayload(event, command, payload)
    return async () => {
      let answer: unknown
      try {
        answer = await handleQuillsteadIpcCommand(command, scoped)
        return answer
      } finally {
        scope.commandSettled(event, command, answer)
      }
    }
  }

  function observeShellInteractive(sender: HostPage): void {
    if (isInteractive || !isApplicationPage(sender)) return
    isInteractive = true
    traceStartupMilestone(logger, {
      startupTraceId: dependencies.startupTraceId,
      component: 'desktop-shell',
      generation: 1,
      state: 'ready',
      startedAtMs: dependencies.processStartedAtMs,
      blocking: true,
    })
    dependencies.onShellInteractive()
  }

  return {
    registerIpcHandlerForStartup() {
      if (isRegistered) return { registered: false }
      isRegistered = true

      messages.handle(INVOKE_CHANNEL, async (event, command, payload) => {
        const run = scopedCommand(event, command, payload)
        return run()
      })
      messages.handle(INVOKE_RESULT_CHANNEL, async (event, command, payload) => {
        const run = scopedCommand(event, command, payload)
        return run().catch(quillsteadIpcFailure)
      })
      messages.on(SHELL_INTERACTIVE_CHANNEL, ({ sender }) => observeShellInteractive(sender))
      return { registered: true }
    },
  }
}
