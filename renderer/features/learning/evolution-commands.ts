import type { InvokeCommand } from '../../agent-runtime/port/device-commands.ts'
import type { DesktopSessionRuntime } from '../../agent-runtime/readiness/session-runtime.ts'

export interface EvolutionClientDependencies {
  invoke: InvokeCommand
  runtime: Pick<DesktopSessionRuntime, 'getSnapshot' | 'ensureControlPlaneReadyForRead'>
}

/** Asks the device something about the agent's learning, once it is there. */
export type SendToEvolution = (operation: string, request: object) => Promise<unknown>

export function createEvolutionCommands({ invoke, runtime }: EvolutionClientDependencies): SendToEvolution {
  return async (operation, request) => {
    const { state, status } = runtime.getSnapshot()
    if (state !== 'ready' || status?.ready === false) {
      await runtime.ensureControlPlaneReadyForRead(`evolution_product:${operation}`)
    }
    return invoke(`agent_runtime_evolution_${operation}`, { request })
  }
}
