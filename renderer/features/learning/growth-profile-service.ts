/*
 * Reads and changes an agent's growth profile, its manual dream requests and the models for
 * dreaming. Every method goes through send, which packs a document as JSON text into the request
 * and unpacks the one in the reply. What comes back is still unknown data, so each method decodes
 * it before handing it on. Dream requests also need the device's identity for that, which
 * executionHome gets from readiness.
 */
import type { GrowthDocumentResponse } from '@quillstead/agent-protocol/evolution_services'
import {
  decodeGrowthModelEntry,
  decodeGrowthProfile,
  decodeGrowthSettings,
  decodeManualDreamRequest,
  type ExecutionHome,
  type GrowthModelEntry,
  type GrowthProfile,
  type GrowthSettings,
  type ManualDreamRequest,
} from '@quillstead/growth/growth-profile'
import type { ProductReadiness } from '@quillstead/types/agent-runtime-device'
import type { EvolutionCommands } from '@quillstead/types/desktop-commands/device-services'
import { createEvolutionCommands, type EvolutionClientDependencies } from './evolution-commands.ts'
import { DEFAULT_AGENT_ID } from './evolution-records.ts'
import { listOf, requireMembers, textIn } from './evolution-scalars.ts'

/** When and how an agent dreams. Whoever changes it must have seen its latest revision. */
export interface GrowthProfileService {
  loadGrowthProfile(agentId: string): Promise<GrowthProfile>
  /**
   * The revision travels in the document beside the settings, so it has to be the one of the
   * profile that was edited.
   */
  saveGrowthProfile(agentId: string, expectedRevision: number, settings: GrowthSettings): Promise<GrowthProfile>
  requestDreamNow(
    agentId: string,
    expectedRevision: number,
  ): Promise<{ profile: GrowthProfile; request: ManualDreamRequest }>
  listManualDreamRequests(agentId: string, limit: number): Promise<ManualDreamRequest[]>
  loadGrowthModels(): Promise<GrowthModelEntry[]>
}

export interface GrowthProfileDependencies extends EvolutionClientDependencies {
  /** Who the agent's device is. */
  readiness(): Promise<Pick<ProductReadiness, 'identity'>>
}

export function createGrowthProfileService(dependencies: GrowthProfileDependencies): GrowthProfileService {
  const sendToEvolution = createEvolutionCommands(dependencies)

  // Rejects when the reply lacks its document or the text isn't JSON; the shape of the parsed
  // value is left to the caller to check.
  async function send(command: GrowthCommand, agentId: string, document: object): Promise<unknown> {
    // The document is a string inside the request and so is encoded separately, even when it is an
    // empty object.
    const request = { agentId: { value: agentId }, document: JSON.stringify(document) }
    const reply = await sendToEvolution(command, request)
    return JSON.parse(
      textIn(requireMembers<GrowthDocumentResponse>(reply, 'growth response').document, 'growth document'),
    )
  }

  /** The device that this page works with is the one that dreams. */
  async function executionHome(): Promise<ExecutionHome> {
    // Asked anew on each call; nothing is kept between calls.
    const { identity } = await dependencies.readiness()
    return { kind: 'device', deviceId: identity?.deviceId ?? '' }
  }

  return {
    // The decoder gets the agent's id along with the reply, as it does wherever a profile comes
    // back.
    loadGrowthProfile: async (agentId) =>
      decodeGrowthProfile(await send('agent_runtime_evolution_get_growth_profile', agentId, {}), agentId),

    async saveGrowthProfile(agentId, expected_revision, settings) {
      // Settings pass the decoder in its update mode first, so if it throws, no command is sent.
      const document = { expected_revision, settings: decodeGrowthSettings(settings, 'update') }
      return decodeGrowthProfile(await send('agent_runtime_evolution_save_growth_profile', agentId, document), agentId)
    },

    async requestDreamNow(agentId, expected_revision) {
      // The reply holds two things, so it is checked as an object before its members are decoded
      // one by one.
      const reply = requireMembers<{ profile: GrowthProfile; request: ManualDreamRequest }>(
        await send('agent_runtime_evolution_request_dream', agentId, { expected_revision }),
        'dream request',
      )
      return {
        profile: decodeGrowthProfile(reply.profile, agentId),
        request: decodeManualDreamRequest(reply.request, await executionHome()),
      }
    },

    async listManualDreamRequests(agentId, limit) {
      const reply = await send('agent_runtime_evolution_list_dream_requests', agentId, { limit })
      // Fetched once for the whole list, before the decoding, because the callback below doesn't
      // wait for anything.
      const home = await executionHome()
      return listOf(reply, 'dream requests', (request) => decodeManualDreamRequest(request, home))
    },

    // The list isn't asked for by agent, but send needs an id, so the default one goes along.
    loadGrowthModels: async () =>
      listOf(
        await send('agent_runtime_evolution_list_dream_models', DEFAULT_AGENT_ID, {}),
        'dream models',
        decodeGrowthModelEntry,
      ),
  }
}

/** Their requests and answers are documents. */
type GrowthCommand = Extract<
  keyof EvolutionCommands,
  `${string}_${'growth_profile' | 'dream' | 'dream_requests' | 'dream_models'}`
>
