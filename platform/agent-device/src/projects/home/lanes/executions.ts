/*
 * Takes in the commands that start work, as bytes in pieces, and gives them to the ledger once
 * they are whole. A transfer begins with its length and digest, is written in order and is then
 * finished, which checks, decodes and runs the command. Unfinished bytes live only in memory, but
 * what became of a command is read from the store by its id. A command that the device refuses is
 * noted there, so finishing it again tells the same state and doesn't run it twice.
 */
import { createHash } from 'node:crypto'
import { create, toBinary } from '@bufbuild/protobuf'
import { decodeStrict, sameBytes } from '@quillstead/agent-protocol/codec'
import {
  HostedCommandAdmissionState as State,
  type SharedExecutionEnvelope,
  SharedExecutionEnvelopeSchema,
} from '@quillstead/agent-protocol/hosted_product_command'
import {
  RetryRunCommandSchema,
  type RetryRunCommand,
  type SubmitMessageCommand,
  SubmitMessageCommandSchema,
} from '@quillstead/agent-protocol/runtime'
import { replyUnder } from '../../../commands/command-executor.ts'
import { DeviceFailure } from '../../../failure.ts'
import { HomeRefusal, REFUSAL } from '../../contract.ts'
import type { ProductAnswers } from './product-answers.ts'
import type { Speaker } from './speaker.ts'
import type { Visit } from './visit.ts'

/**
 * This is 262144 bytes, the limit itself included. The buffer is set aside in full when a transfer
 * begins, so this and the number of uploads bound the memory used.
 */
const MAX_COMMAND_BYTES = 256 * 1024
/**
 * A finished upload keeps its place until it is discarded, which is what lets finishCommand be
 * sent again for it.
 */
const MAX_UPLOADS = 8
/** Beside the commands of the ledger: those that were refused for good. */
const REFUSED = 'refusedByHome'

/**
 * The buffer has its full length from the start; only its first `received` bytes have been
 * written.
 */
interface Upload {
  bytes: Uint8Array
  received: number
  digest: Uint8Array
}

/** Has the agent work on what members write. Their commands arrive in pieces. */
export function executionAnswers(visit: Visit, speaker: Speaker): ProductAnswers {
  const { home } = visit
  const { project, parts } = home
  const { store } = home.ledger
  const uploads = new Map<string, Upload>()

  function uploadOf(id: { value: string } | undefined): Upload {
    const upload = uploads.get(id?.value ?? '')
    if (!upload) throw new HomeRefusal(REFUSAL.closed)
    return upload
  }

  // The store keeps answers by operation, so the id is looked up under each of them. Any answer
  // there means accepted, and only then does a noted refusal count. With neither, the command is
  // unseen and may still run.
  function stateOf(commandId: string): State {
    const hasReply = (operation: string): boolean =>
      replyUnder(store, project.tenant, commandId, operation) !== undefined
    if (OPERATIONS.some(hasReply)) return State.ACCEPTED
    return hasReply(REFUSED) ? State.NOT_ACCEPTED : State.UNSEEN
  }

  function statusOf(commandId: string) {
    const value = { commandId: { value: commandId }, state: stateOf(commandId), residentActive: true }
    return { case: 'commandStatus', value } as const
  }

  /** Members know the ids of all messages. What others have said, or the agent, must not be told under the same one. */
  function requireNewMessage(conversationId: string, messageId: string): void {
    // The id is given as bytes and looked for anywhere in a record, so it counts in whichever
    // field it stands.
    const named = 'SELECT 1 FROM record WHERE conversation = ? AND instr(bytes, ?) > 0 LIMIT 1'
    if (!store.first(named, conversationId, Buffer.from(messageId))) return
    // A DeviceFailure and not a HomeRefusal, because finishCommand notes only the former as
    // refused for good.
    throw new DeviceFailure('IDEMPOTENCY_CONFLICT', 'There is a message with this id already')
  }

  /** The model and all that the agent may do are the home's to choose. */
  function begin({ submission, retry }: Execution): void {
    // readExecution lets through exactly one of both, so a missing submission means there is a
    // retry.
    const given = submission ?? retry!
    const conversationId = visit.requireConversation(given.metadata?.conversationGuard?.conversationId)
    const metadata = speaker.metadata(given.metadata, conversationId)
    // Only named fields are taken over from the member's command. The rest comes from the home,
    // and the metadata and participant are set after it, so it can't replace them. That there are
    // runs was checked when the transfer began.
    const wishes = parts!.runs!.requestFor(conversationId)
    // Joining and giving the command succeed or fail as one, so a refused message doesn't leave
    // its writer joined by this attempt.
    store.transaction(() => {
      const participantId = { value: speaker.join(conversationId) }
      if (retry) {
        const { sourceRunId, sourceMessageId, expectedAttemptNumber } = retry
        const source = { sourceRunId, sourceMessageId, expectedAttemptNumber }
        speaker.give('retryRun', create(RetryRunCommandSchema, { ...source, ...wishes, metadata, participantId }))
      } else {
        const { messageId, content } = submission!
        requireNewMessage(conversationId, messageId?.value ?? '')
        const message = { messageId, content, ...wishes, metadata, participantId }
        speaker.give('submitMessage', create(SubmitMessageCommandSchema, message))
      }
    })
  }

  return {
    commandStatus({ commandId }) {
      visit.require()
      if (!commandId) throw new HomeRefusal(REFUSAL.invalid)
      return statusOf(commandId.value)
    },

    beginCommand({ transferId, byteLength, encodedDigest }) {
      visit.require('canStartRun')
      if (!parts?.runs) throw new HomeRefusal(REFUSAL.notAvailable)
      // The length is a bigint, and turning it into a number below is exact because it is bounded
      // here.
      if (byteLength < 1n || byteLength > MAX_COMMAND_BYTES) throw new HomeRefusal(REFUSAL.tooMuch)
      const id = transferId!.value
      if (!encodedDigest || uploads.has(id)) throw new HomeRefusal(REFUSAL.invalid)
      if (uploads.size >= MAX_UPLOADS) throw new HomeRefusal(REFUSAL.tooMuch)
      uploads.set(id, { bytes: new Uint8Array(Number(byteLength)), received: 0, digest: encodedDigest.value })
      return { case: 'commandProgress', value: { transferId, receivedBytes: 0n } }
    },

    writeCommand({ transferId, offset, content }) {
      visit.require('canStartRun')
      const upload = uploadOf(transferId)
      // Pieces must follow one another without gap or overlap: with 4 of 10 bytes received, only
      // offset 4 and at most 6 bytes are taken. An empty piece is refused as well.
      const isNext = offset === BigInt(upload.received) && upload.received + content.length <= upload.bytes.length
      if (!isNext || content.length === 0) throw new HomeRefusal(REFUSAL.invalid)
      upload.bytes.set(content, upload.received)
      upload.received += content.length
      return { case: 'commandProgress', value: { transferId, receivedBytes: BigInt(upload.received) } }
    },

    finishCommand({ transferId }) {
      visit.require('canStartRun')
      const execution = readExecution(uploadOf(transferId))
      const commandId = (execution.submission ?? execution.retry!).metadata!.commandId!.value
      // Sent again after a lost answer. What was refused once stays refused.
      if (stateOf(commandId) !== State.UNSEEN) return statusOf(commandId)
      try {
        begin(execution)
      } catch (error) {
        // Other errors go on to the caller and leave the command unseen, so it can be finished
        // again later.
        if (!(error instanceof DeviceFailure)) throw error
        const refusal = 'INSERT INTO command (tenant, operation, key, identity, ack) VALUES (?, ?, ?, ?, ?)'
        // The row's being there is all that stateOf asks for, so its identity and answer stay
        // empty.
        store.run(refusal, project.tenant, REFUSED, commandId, new Uint8Array(), new Uint8Array())
      }
      return statusOf(commandId)
    },

    /** Nobody brings environments here: the agent works in that of the home. */
    environment({ operation }) {
      visit.require()
      if (operation.case === 'status') {
        // No environment is kept here, so none is ever stored, and a discard has nothing to do but
        // is still answered.
        const status = { environmentDigest: operation.value, stored: false }
        return { case: 'environment', value: { result: { case: 'status', value: status } } }
      }
      if (operation.case !== 'discard') throw new HomeRefusal(REFUSAL.notAvailable)
      const progress = { transferId: operation.value.transferId }
      return { case: 'environment', value: { result: { case: 'progress', value: progress } } }
    },

    discardCommand({ transferId }) {
      // An id that isn't known gets the same answer, so discarding twice is no error.
      uploads.delete(transferId!.value)
      return { case: 'commandProgress', value: { transferId, receivedBytes: 0n } }
    },
  }
}

/**
 * An operation that can be given but isn't listed would be told as unseen, and finishing it again
 * would run it again.
 */
const OPERATIONS = [
  'submitMessage',
  'retryRun',
  'createConversation',
  'setConversationTitle',
  'archiveConversation',
  'cancelRun',
  'respondInteraction',
  'cancelInteraction',
]

/** One of both. */
interface Execution {
  submission?: SubmitMessageCommand
  retry?: RetryRunCommand
}

/**
 * Checks from the outside in: first that the bytes are complete and match the digest promised at
 * the start, then that they decode, then that they hold one command with an id. Bytes that stop
 * short fail even before the digest is computed.
 */
function readExecution({ bytes, received, digest }: Upload): Execution {
  const isWhole = received === bytes.length && createHash('sha256').update(bytes).digest().equals(digest)
  const envelope = isWhole && readEnvelope(bytes)
  if (!envelope) throw new HomeRefusal(REFUSAL.invalid)
  const { startRun, action } = envelope
  if (action.case === 'editMessage') throw new HomeRefusal(REFUSAL.notAvailable)
  const submission = startRun?.submission
  const retry = action.value?.command
  const command = submission ?? retry
  // An envelope that both starts a run and carries an action is ambiguous, so it is refused and
  // neither is preferred.
  if (!command?.metadata?.commandId || (startRun && action.case)) throw new HomeRefusal(REFUSAL.invalid)
  // Nothing of what a member wants is left out in silence.
  const { admissionSelection, presentationTemplate, projectTaskTarget } = command
  // The skills are spread into the list, so a single one is enough to refuse the command. An empty
  // list adds nothing.
  const wants = [presentationTemplate, projectTaskTarget, ...(admissionSelection?.requestedSkillRefs ?? [])]
  const hasContents = submission && (submission.attachmentRefs.length > 0 || submission.content.case !== 'text')
  if (hasContents || wants.some(Boolean)) throw new HomeRefusal(REFUSAL.notAvailable)
  return { submission, retry }
}

/**
 * Encodes the decoded envelope again and wants the very same bytes. Bytes that decode but aren't
 * written as this encoder writes them, with fields in another order for instance, give null like
 * those that don't decode.
 */
function readEnvelope(bytes: Uint8Array): SharedExecutionEnvelope | null {
  try {
    const envelope = decodeStrict(SharedExecutionEnvelopeSchema, bytes)
    return sameBytes(toBinary(SharedExecutionEnvelopeSchema, envelope), bytes) ? envelope : null
  } catch {
    return null
  }
}
