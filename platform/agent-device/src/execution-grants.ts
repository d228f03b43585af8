/*
 * Wraps a device's handlers so that a request whose input type has a metadata field is checked
 * before its handler runs, while other requests go straight through. The check compares the sender
 * with the actor last given to `trust`, then demands a signature over the command by one of the
 * keys that came with that actor; creating a direct conversation needs no signature. Until `trust`
 * has been called there is no actor, so commands are refused, those for direct conversations too.
 * Guarded handlers look up actor and keys at each call, so they may be made before `trust` and
 * follow a later one.
 */
import { createHash, createPublicKey, type KeyObject, verify } from 'node:crypto'
import { type Message, toBinary } from '@bufbuild/protobuf'
import { PrincipalKind } from '@quillstead/agent-protocol/common'
import { ConversationKind } from '@quillstead/agent-protocol/conversation_records'
import type { CommandMetadata, CreateConversationCommand } from '@quillstead/agent-protocol/runtime'
import { grantStatement, SIGNATURE_BYTES } from '../wire/execution-grant.ts'
import { DEVICE_METHODS } from '../wire/methods.ts'
import { DeviceFailure } from './failure.ts'
import type { CallContext, DeviceHandlers } from './handlers.ts'
import type { DeviceBootstrap } from './surroundings.ts'

export interface ExecutionGrants {
  /** The same handlers, with all that take commands guarded. */
  guard(handlers: DeviceHandlers): DeviceHandlers
  /** From now on commands of this actor count, if one of these keys has signed them. */
  trust(bootstrap: Pick<DeviceBootstrap, 'actor' | 'keyring'>): void
}

/**
 * Keeps the device to commands that its own user's control plane has granted. Private conversations alone begin without
 * a grant: the user shall be able to start one at any time.
 */
export function createExecutionGrants(deviceId: string): ExecutionGrants {
  let actor: DeviceBootstrap['actor'] | null = null
  let keys = new Map<string, KeyObject>()

  function isOwnActor({ actor: sender }: CommandMetadata): boolean {
    return (
      actor !== null &&
      sender?.tenantId?.value === actor.tenantId &&
      sender.principalId?.value === actor.principalId &&
      sender.principalKind === PrincipalKind[actor.principalKind]
    )
  }

  function isGranted(method: string, command: Command): boolean {
    const { executionGrant, commandId, actor: sender } = command.metadata
    // A grant is the signature followed by the id of its key as text. An id that isn't in the
    // keyring leaves this undefined, which refuses the grant below.
    const key = keys.get(Buffer.from(executionGrant.subarray(SIGNATURE_BYTES)).toString())
    const schema = DEVICE_METHODS.get(method)!.input
    // The grant can't be part of what it signs, so the digest covers a copy with that field
    // emptied. The request itself stays whole for the handler.
    const ungranted = { ...command, metadata: { ...command.metadata, executionGrant: new Uint8Array() } }
    const statement = grantStatement({
      tenantId: sender?.tenantId?.value ?? '',
      principalId: sender?.principalId?.value ?? '',
      deviceId,
      method,
      commandId: commandId?.value ?? '',
      commandSha256: createHash('sha256').update(toBinary(schema, ungranted)).digest('hex'),
    })
    // With null as algorithm, Node takes the digest that belongs to the type of the key.
    return key !== undefined && verify(null, Buffer.from(statement), key, executionGrant.subarray(0, SIGNATURE_BYTES))
  }

  function check(method: string, command: Command): void {
    if (!command.metadata) throw new DeviceFailure('INVALID_COMMAND', 'The command says nothing of its sender')
    if (!isOwnActor(command.metadata)) deny('This device belongs to another account')
    if (!isPrivateCreation(method, command) && !isGranted(method, command)) deny('This command has not been granted')
  }

  return {
    guard(handlers) {
      const guarded = Object.entries(handlers as Record<string, LooseHandler>).map(([method, handler]) => [
        method,
        (request: Message, call: CallContext) => {
          // A refusal is thrown here and now, not as a rejected promise, and the handler is never
          // called.
          if (takesCommands(method)) check(method, request as Command)
          return handler(request, call)
        },
      ])
      return Object.fromEntries(guarded)
    },
    trust({ actor: trusted, keyring }) {
      actor = trusted
      // Replaces the whole map: a key that the latest keyring lacks no longer counts.
      keys = new Map(Object.entries(keyring.keys).map(([id, key]) => [id, readKey(key)]))
    },
  }
}

type Command = Message & { metadata: CommandMetadata }
type LooseHandler = (request: Message, call: CallContext) => unknown

/**
 * Decided by the schema of the input. A method that passes here has an entry in `DEVICE_METHODS`,
 * which `isGranted` relies on.
 */
function takesCommands(method: string): boolean {
  return DEVICE_METHODS.get(method)?.input.field.metadata !== undefined
}

function deny(message: string): never {
  throw new DeviceFailure('POLICY_DENIED', message)
}

function isPrivateCreation(method: string, command: Command): boolean {
  if (method !== 'createConversation' && method !== 'recoverConversationCreation') return false
  return (command as Command & CreateConversationCommand).kind === ConversationKind.DIRECT
}

function readKey(base64: string): KeyObject {
  return createPublicKey({ key: Buffer.from(base64, 'base64'), format: 'der', type: 'spki' })
}
