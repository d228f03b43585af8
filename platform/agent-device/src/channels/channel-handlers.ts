/*
 * Answers what pages ask about channels, in three ways. askChannels looks up a named operation,
 * checks its JSON body against a schema, lets the setup or the store do the work and returns the
 * record as JSON. watchChannels reports the connector's state now and after each wake-up from the
 * store, and channelCreate ties an outside chat to a conversation. A ChannelFailure within
 * askChannels becomes a refusal that the page can read, while other errors are thrown on to the
 * caller.
 */
import { create } from '@bufbuild/protobuf'
import { ChannelBindingStatus } from '@quillstead/agent-protocol/channel_product_services'
import { ActorSchema } from '@quillstead/agent-protocol/common'
import { timestampFromMs } from '@quillstead/agent-protocol/timestamp'
import type { App } from '@quillstead/feishu-connector/protocol'
import type {
  ChannelOperation,
  ChannelRecords,
  ChannelRequest,
  ChannelRuntimeState,
} from '@quillstead/types/channel-records'
import { DEFAULT_AGENT_ID } from '@quillstead/types/default-agent'
import { isJsonObject } from '@quillstead/types/json-object'
import { type Static, type TSchema, Type } from '@sinclair/typebox'
import { Value } from '@sinclair/typebox/value'
import { CHANNEL_PROVIDER } from '../../wire/channel-provider.ts'
import { DeviceFailure } from '../failure.ts'
import type { DeviceHandlers } from '../handlers.ts'
import type { Ledger } from '../ledger/ledger.ts'
import { ownConversation } from '../ledger/own-conversation.ts'
import { type AccountSetup, ChannelFailure } from './account-setup.ts'
import { ASSIGNMENT_EPOCH, type ChannelRecordsOfDevice, revisionOf } from './channel-catalog.ts'
import type { ChannelStore } from './channel-store.ts'
import type { Actor } from './incoming.ts'

export interface ChannelHandlerDependencies {
  deviceId: string
  ledger: Ledger
  channels: ChannelStore
  records: ChannelRecordsOfDevice
  setup: AccountSetup
  connector: { state(): ChannelRuntimeState }
  actor(): Actor
  /** Somebody was let in, or an account goes on. */
  onFreed(): void
}

/** What pages do with messaging channels. */
export function channelHandlers(dependencies: ChannelHandlerDependencies): DeviceHandlers {
  const { deviceId, ledger, channels, records, setup, connector, actor, onFreed } = dependencies

  /** Accounts live where they were connected. */
  function requireHere({ kind, device_id }: Static<typeof Home>): void {
    // Only the given id is put in lower case, so deviceId has to be in lower case already. A
    // missing or null device_id is refused as well.
    if (kind !== 'device' || device_id?.toLowerCase() !== deviceId) throw new ChannelFailure('not_available_here')
  }

  // The mapped type demands a handler for each ChannelOperation, so adding an operation to the
  // type without one here fails to compile.
  const operations: { [Name in ChannelOperation]: (request: ChannelRequest) => Answer<Name> } = {
    loadCatalog: records.catalog,

    async setupProviderAccount({ providerId, body }) {
      requireProvider(providerId)
      const { account_id, placement, configuration, secret } = read(SetupBody, body)
      requireHere(placement)
      // Text demands at least one character that isn't white space, so trimming can't leave the
      // app id or the secret empty.
      const app: App = {
        region: configuration.domain === 'Lark' ? 'lark' : 'feishu',
        appId: configuration.app_id.trim(),
        secret: secret.app_secret.trim(),
      }
      return records.account(await setup.add(account_id, app))
    },

    async startProviderQrFlow({ providerId, body }) {
      requireProvider(providerId)
      const { account_id, placement } = read(LoginBody, body)
      requireHere(placement)
      return records.login(await setup.beginLogin(account_id))
    },

    pollProviderQrFlow({ providerId, flowId }) {
      requireProvider(providerId)
      // The flow id is the account id that records.login gave out when the login began.
      return records.login(setup.login(read(Text, flowId)))
    },

    async rotateAccountCredential({ accountId, body }) {
      const { secret } = read(RotationBody, body)
      return records.account(await setup.changeSecret(read(Text, accountId), secret.app_secret.trim()))
    },

    // Moves nothing: it checks that the wanted home is this device and answers with the present
    // placement. A revoked account is refused as changed, an unknown one as unknown.
    placeAccount({ accountId, body }) {
      requireHere(read(PlacementBody, body).placement)
      const account = channels.account(read(Text, accountId))
      if (!account) throw new ChannelFailure('channel_unknown')
      if (account.status === 'revoked') throw new ChannelFailure('channel_changed')
      return records.placement(account)
    },

    createCloudBinding() {
      throw new ChannelFailure('not_available_here')
    },

    claimIdentity({ accountId, identityId, body }) {
      const { expected_revision } = read(ClaimBody, body)
      const sender = channels.sender(read(Text, identityId))
      // The sender must belong to the account named in the request. One of another account is
      // treated as unknown.
      if (!sender || sender.account !== accountId) throw new ChannelFailure('channel_unknown')
      // Whoever asks again, since the first answer got lost, gets the same one.
      if (expected_revision > revisionOf(sender)) throw new ChannelFailure('channel_changed')
      // With expected_revision 1, the first request finds revision 1 and claims. Repeated, it
      // finds revision 2, passes since 1 > 2 is false, and skips this block, so claimed_at keeps
      // its first time and onFreed isn't called again. Expecting 2 of somebody who still waits is
      // refused above.
      if (sender.claimed_at === null) {
        channels.claim(sender)
        onFreed()
      }
      // Claiming changes the row in the store, not the object read before, so it is read again to
      // show the new status and revision.
      return records.identity(channels.sender(sender.id)!)
    },

    pauseAccount: ({ accountId }) => records.account(setup.pause(read(Text, accountId))),
    resumeAccount({ accountId }) {
      // Resume first, then onFreed: whoever is told has to find the account already going on.
      const account = setup.resume(read(Text, accountId))
      onFreed()
      return records.account(account)
    },
    revokeAccount: ({ accountId }) => records.account(setup.revoke(read(Text, accountId))),
    // Only its platform can void a secret.
    markAccountCompromised: ({ accountId }) => records.account(setup.revoke(read(Text, accountId))),
  }

  return {
    async askChannels({ operation, requestJson }) {
      // The name comes from outside. Looking at own properties keeps inherited ones such as
      // 'toString' from passing as operations.
      if (!Object.hasOwn(operations, operation)) {
        throw new DeviceFailure('INVALID_REQUEST', 'Channels have no such operation')
      }
      try {
        // Some operations return a record and others a promise. The await inside the try brings
        // failures of both kinds to the catch below.
        const record = await operations[operation as ChannelOperation](parseRequest(requestJson))
        return { answer: { case: 'recordJson', value: JSON.stringify(record) } }
      } catch (error) {
        if (!(error instanceof ChannelFailure)) throw error
        return { answer: { case: 'refusal', value: error.refusal } }
      }
    },

    async *watchChannels(_, { signal }) {
      while (!signal.aborted) {
        // The wait is set up before the state is yielded. A change that comes while the reader is
        // busy with that state then resolves this promise, where a later call would miss it.
        // Several changes in between lead to one more report. An abort resolves it too, and the
        // loop ends.
        const change = channels.nextChange(signal)
        yield { connector: connector.state() }
        await change
      }
    },

    channelCreate(request) {
      const { accountId, bindingId, externalThreadRef: thread, conversationId, targetAgentId } = request
      const [account, id] = [accountId?.value ?? '', bindingId?.value ?? '']
      if (id === '' || thread.trim() === '') throw new DeviceFailure('INVALID_REQUEST', 'The binding is incomplete')
      if (channels.account(account)?.status !== 'active') {
        throw new DeviceFailure('RUNTIME_PRECONDITION_FAILED', 'This account isn’t connected')
      }
      // The epoch arrives as a bigint, and 1n === 1 is false, so the constant is converted first.
      if (request.expectedPlacementAssignmentEpoch !== BigInt(ASSIGNMENT_EPOCH)) {
        throw new DeviceFailure('RUNTIME_CONFLICT', 'This account has moved')
      }
      if (targetAgentId?.value !== DEFAULT_AGENT_ID) {
        throw new DeviceFailure('AGENT_NOT_AVAILABLE', 'This device has no such agent')
      }
      const conversation = ownConversation(ledger, create(ActorSchema, actor()), conversationId)
      if (conversation.archived_at !== null) {
        throw new DeviceFailure('RUNTIME_PRECONDITION_FAILED', 'This conversation has been archived')
      }
      // Say chat A is tied to conversation X by binding 1. Asking again for A and X gives back
      // binding 1, even if another binding id was sent. Asking for A and Y is a conflict, and so
      // is using binding 1 for a chat B that isn't tied yet.
      const known = channels.thread(account, thread)
      const isTiedElsewhere = known
        ? known.conversation !== conversation.id
        : channels.threads().some((other) => other.id === id)
      if (isTiedElsewhere) {
        throw new DeviceFailure('RUNTIME_CONFLICT', 'This chat, or this binding, belongs to another conversation')
      }
      // A chat whose conversation was archived isn't found by thread(), so it counts as unknown
      // here, and tie() replaces its old row.
      if (!known) channels.tie({ id, account, thread, conversation: conversation.id })
      // A new tie is read back for the created_at that the store gave it. An existing one keeps
      // its id and time.
      const tied = known ?? channels.thread(account, thread)!
      const time = timestampFromMs(tied.created_at)
      return {
        binding: {
          tenantId: { value: conversation.tenant },
          bindingId: { value: tied.id },
          accountId: { value: account },
          conversationId: { value: conversation.id },
          targetAgentId: { value: DEFAULT_AGENT_ID },
          externalThreadRef: thread,
          status: ChannelBindingStatus.ACTIVE,
          revision: 1n,
          createdAt: time,
          updatedAt: time,
        },
      }
    },
  }
}

type Answer<Name extends ChannelOperation> = ChannelRecords[Name] | Promise<ChannelRecords[Name]>

/**
 * At least one character that isn't white space, and at most 1000 in all.
 */
const Text = Type.String({ pattern: '\\S', maxLength: 1000 })
const Home = Type.Object({ kind: Type.String(), device_id: Type.Optional(Type.Union([Type.String(), Type.Null()])) })
const Secret = Type.Object({ app_secret: Text })
const SetupBody = Type.Object({
  account_id: Text,
  placement: Home,
  configuration: Type.Object({ domain: Type.Union([Type.Literal('Feishu'), Type.Literal('Lark')]), app_id: Text }),
  secret: Secret,
})
const LoginBody = Type.Object({ account_id: Text, placement: Home })
const RotationBody = Type.Object({ secret: Secret })
const PlacementBody = Type.Object({ placement: Home })
/**
 * Revisions start at 1, as in revisionOf, so 0 is turned away as incomplete.
 */
const ClaimBody = Type.Object({ expected_revision: Type.Integer({ minimum: 1 }) })

/**
 * Checks without converting: the same value comes back, now typed, and "1" doesn't pass for 1.
 * Properties that a schema doesn't name are let through. The ChannelFailure reaches the page as a
 * refusal.
 */
function read<Schema extends TSchema>(schema: Schema, value: unknown): Static<Schema> {
  if (Value.Check(schema, value)) return value
  throw new ChannelFailure('incomplete_request')
}

function requireProvider(providerId: string | undefined): void {
  if (providerId !== CHANNEL_PROVIDER.id) throw new ChannelFailure('channel_unknown')
}

/**
 * Unlike read(), this throws a DeviceFailure, so askChannels passes it on as an error and not as a
 * refusal.
 */
function parseRequest(json: string): ChannelRequest {
  const request: unknown = JSON.parse(json)
  if (isJsonObject(request)) return request
  throw new DeviceFailure('INVALID_REQUEST', 'The request is malformed')
}
