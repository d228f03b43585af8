/*
 * Wraps the device's invoke in a sender typed by command name, which waits for the runtime first
 * if need be. The snapshot is read anew for each command, so readiness is not remembered.
 */
import type { AnswerOf, PayloadOf } from '@quillstead/types/desktop-commands'
import type { EvolutionCommands } from '@quillstead/types/desktop-commands/device-services'
import type { InvokeCommand } from '../../agent-runtime/port/device-commands.ts'
import type { DesktopSessionRuntime } from '../../agent-runtime/readiness/session-runtime.ts'

export interface EvolutionClientDependencies {
  invoke: InvokeCommand
  runtime: Pick<DesktopSessionRuntime, 'getSnapshot' | 'ensureControlPlaneReadyForRead'>
}

/** Asks the device something about the agent's learning, once it is there. */
export type SendToEvolution = <Name extends keyof EvolutionCommands>(
  command: Name,
  request: PayloadOf<Name>[0]['request'],
) => Promise<AnswerOf<Name>>

export function createEvolutionCommands({ invoke, runtime }: EvolutionClientDependencies): SendToEvolution {
  return async <Name extends keyof EvolutionCommands>(command: Name, request: PayloadOf<Name>[0]['request']) => {
    const { state, status } = runtime.getSnapshot()
    // A null status doesn't hold back a ready state; only an explicit false does. If the wait
    // rejects, the command is not sent.
    if (state !== 'ready' || status?.ready === false) {
      // For example, agent_runtime_evolution_approve_proposal becomes
      // evolution_product:approve_proposal.
      await runtime.ensureControlPlaneReadyForRead(
        `evolution_product:${command.replace('agent_runtime_evolution_', '')}`,
      )
    }
    return invoke(command, ...([{ request }] as PayloadOf<Name>))
  }
}
