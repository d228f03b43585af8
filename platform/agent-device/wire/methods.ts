/*
 * Collects the methods of all listed services into one map by local name, and derives the types of
 * names and descriptors from the same list. A service added there thus appears at run time and in
 * the types together.
 */
import type { DescMethod } from '@bufbuild/protobuf'
import { ChannelProductService } from '@quillstead/agent-protocol/channel_product_services'
import { EvolutionService } from '@quillstead/agent-protocol/evolution_services'
import { LocalHostedClientService } from '@quillstead/agent-protocol/local_hosted_client'
import { LocalHostedSharingService } from '@quillstead/agent-protocol/local_hosted_sharing'
import { LocalReplicaMaintenanceService } from '@quillstead/agent-protocol/local_replica_maintenance'
import { AutomationService, McpService, SkillService, TerminalService } from '@quillstead/agent-protocol/local_runtime'
import { AgentRuntimeService } from '@quillstead/agent-protocol/runtime'
import { StandingGoalService } from '@quillstead/agent-protocol/standing_goal'
import { DeviceChannels, DeviceTemplates } from '../gen/device_pb.js'

/**
 * Names should differ between services: the map keeps the last of two equal ones, while `MethodOf`
 * would give both.
 */
const SERVICES = [
  AgentRuntimeService,
  TerminalService,
  AutomationService,
  StandingGoalService,
  SkillService,
  McpService,
  EvolutionService,
  ChannelProductService,
  LocalHostedClientService,
  LocalHostedSharingService,
  LocalReplicaMaintenanceService,
  DeviceChannels,
  DeviceTemplates,
] as const

/** What the device can be asked for, of whatever service, by name. */
export const DEVICE_METHODS: ReadonlyMap<string, DescMethod> = new Map(
  SERVICES.flatMap((service) => service.methods.map((method) => [method.localName, method])),
)

type MethodsByService = (typeof SERVICES)[number]['method']
export type MethodName = KeyOfAny<MethodsByService>
export type MethodOf<Name extends MethodName> = Extract<MethodsByService, Record<Name, unknown>>[Name]

/**
 * The condition spreads over the union: for {a} | {b} it gives 'a' | 'b', where a plain `keyof`
 * would keep only shared keys, here none.
 */
type KeyOfAny<Union> = Union extends unknown ? keyof Union : never
