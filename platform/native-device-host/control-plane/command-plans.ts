import { create, type Message, type MessageInitShape } from '@bufbuild/protobuf'
import type { CommandMetadataSchema } from '@quillstead/agent-protocol/runtime'
import { type Fields, fieldsOf } from './command-fields.ts'
import { type CommandPlan, CONVERSATION_COMMANDS } from './conversation-commands.ts'
import { RESOURCE_COMMANDS } from './resource-commands.ts'

/** What a command says, but for its metadata: the request, and the identifiers that stand beside it. */
export interface CommandContents {
  /** Of the product port. */
  operation: string
  deviceId: string
  request: object
  names: Fields
}

/**
 * Makes the command for a request. The control plane signs what comes of it, and whoever has asked makes it once more,
 * to see that the signed one is the same.
 */
export function buildCommand(
  { operation, deviceId, request, names }: CommandContents,
  metadata: MessageInitShape<typeof CommandMetadataSchema> | undefined,
): Message {
  const { schema, build } = planFor(operation)
  return create(schema, { ...build(fieldsOf(request), names, deviceId), metadata })
}

export function planFor(operation: string): CommandPlan {
  const plan = PLANS.get(operation)
  if (!plan) throw new Error(`There is no command for ${operation}`)
  return plan
}

const PLANS: ReadonlyMap<string, CommandPlan> = new Map(
  Object.entries<object>({ ...CONVERSATION_COMMANDS, ...RESOURCE_COMMANDS }) as [string, CommandPlan][],
)
