/*
 * Joins the evolution client, the profile service and the lookup of conversations into one object,
 * so that screens depend on a single interface which tests can replace.
 */
import type { ProductConversation } from '@quillstead/types/conversations'
import { createDeviceCommands } from '../../agent-runtime/port/device-commands.ts'
import { desktopAgentRuntimeClient, desktopSessionRuntime, invokeAgentCommand } from '../../agent-runtime/runtime.ts'
import { createEvolutionClient, type EvolutionClient } from './evolution-client.ts'
import { createGrowthProfileService, type GrowthProfileService } from './growth-profile-service.ts'

/** All that the screens about the agent's growth ask others for. */
export interface GrowthPort extends EvolutionClient, GrowthProfileService {
  getConversation(conversationId: string): Promise<Pick<ProductConversation, 'lifecycle' | 'title' | 'updated_at'>>
}

/**
 * Builds the port on the first call and returns that same object from then on.
 */
export function getGrowthPort(): GrowthPort {
  port ??= {
    ...createEvolutionClient({ invoke: invokeAgentCommand, runtime: desktopSessionRuntime }),
    ...createGrowthProfileService({
      invoke: invokeAgentCommand,
      runtime: desktopSessionRuntime,
      readiness: createDeviceCommands(invokeAgentCommand).productReadiness,
    }),
    getConversation: (conversationId) => desktopAgentRuntimeClient.getConversation(conversationId),
  }
  return port
}

/**
 * Declared below its use, which works because the function reads it only when called, after the
 * module has run.
 */
let port: GrowthPort | undefined
