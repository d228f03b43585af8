import { isUnhandledCommandResult, type HandledEnvelope } from '../registry/command-results.ts'

export interface CommandDispatcherDependencies {
  registry: { dispatch(command: string, payload: unknown): Promise<unknown> }
  /** False until the start-up phase "command-registry" has filled the registry. */
  isRegistryFilled(): boolean
  /** Null until the start-up has made its phases. */
  startupPhases(): { start(phase: 'command-registry'): Promise<unknown> } | null
  /** Null until the domains exist. */
  agentRuntimeCommands(): {
    handleCommand(command: string, payload: unknown): HandledEnvelope | Promise<HandledEnvelope>
  } | null
}

export interface CommandDispatcher {
  /** Answers the command's result. Callers within the shell pass by scope and diagnostics. */
  handleCommand(command: string, payload?: unknown): Promise<unknown>
}

/** Brings a command to its owner, and lets it wait for the owner while the application starts. */
export function createCommandDispatcher(dependencies: CommandDispatcherDependencies): CommandDispatcher {
  const { registry, isRegistryFilled, startupPhases, agentRuntimeCommands } = dependencies
  return {
    async handleCommand(command, payload = {}) {
      // Trouble must be reportable while the start is stuck or has failed.
      if (command === 'desktop_diagnostic_report') return registry.dispatch(command, payload)

      if (!isRegistryFilled()) {
        const phases = startupPhases()
        if (!phases) throw new Error('Quillstead startup phases are not initialized')
        await phases.start('command-registry')
      }
      const answer = await agentRuntimeCommands()?.handleCommand(command, payload)
      if (answer?.handled) return answer.value

      const result = await registry.dispatch(command, payload)
      if (isUnhandledCommandResult(result)) throw new Error(`DESKTOP_COMMAND_NOT_IMPLEMENTED: ${command}`)
      return result
    },
  }
}
