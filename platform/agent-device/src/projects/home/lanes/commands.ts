/*
 * Answers what members ask to do with conversations and with runs already under way. A request
 * first passes the visit's checks of rights and context revision, then the run or conversation it
 * names is looked up, and only then does the speaker make the metadata and give the command to the
 * ledger. The status requests take the same path up to the last step, where they ask what was
 * answered before and give nothing. A failed check ends in a thrown refusal, so none of the
 * answers here stands for one.
 */
import { create, fromBinary, type MessageInitShape } from '@bufbuild/protobuf'
import {
  CancelReason,
  ConversationKind,
  ConversationTitleOrigin,
} from '@quillstead/agent-protocol/conversation_records'
import {
  ActiveRunArchivePolicy,
  ArchiveConversationCommandSchema,
  CancelInteractionCommandSchema,
  CancelRunCommandSchema,
  type CommandMetadata,
  CreateConversationCommandSchema,
  RespondInteractionCommandSchema,
  SetConversationTitleCommandSchema,
  SubmitMessageCommandSchema,
} from '@quillstead/agent-protocol/runtime'
import { InteractionKind } from '@quillstead/agent-protocol/tool_records'
import type { SharedCommands } from '../../../conversations.ts'
import type { InteractionRow, RunRow } from '../../../ledger/tables/conversations.ts'
import { cursorAt } from '../../../projection/conversation-view.ts'
import { HomeRefusal, REFUSAL } from '../../contract.ts'
import type { Asked, ProductAnswers, Told } from './product-answers.ts'
import type { Speaker } from './speaker.ts'
import type { Visit } from './visit.ts'

/**
 * Counted in UTF-8 bytes after trimming, not in characters: 512 bytes pass, while 200 characters
 * of three bytes each make 600 and are refused.
 */
const MAX_TITLE_BYTES = 512
/**
 * This is 32768 bytes of JSON text, the limit itself included.
 */
const MAX_ANSWER_BYTES = 32 * 1024

/** What members do with conversations, and with work that has begun. */
export function commandAnswers(visit: Visit, speaker: Speaker): ProductAnswers {
  const { home, principalId, isOwner, binding, scope } = visit
  const { ledger, contents, store } = home.ledger
  // Read once, when the answers are built, so the receipts all name the revision the visit had
  // then.
  const { contextRevision } = binding

  // The conversation to check comes from the run's own row and not from the request, so nobody can
  // name a foreign run beside a conversation that is open to them.
  function requireRun(id: { value: string } | undefined): RunRow {
    const run = ledger.run(id?.value ?? '')
    if (!run) throw new HomeRefusal(REFUSAL.notAllowed)
    visit.requireConversation({ value: run.conversation })
    return run
  }

  /** Only whoever has started a run steers it, and the owner. */
  function requireSteered(id: { value: string } | undefined): RunRow {
    const run = requireRun(id)
    // Who started the run is read from the request kept with it; nothing in the present request
    // can claim to be them.
    const { participantId } = fromBinary(SubmitMessageCommandSchema, run.request)
    if (!isOwner && participantId?.value !== principalId) throw new HomeRefusal(REFUSAL.notAllowed)
    return run
  }

  // A question must belong to the very run that was checked before: naming run A with a question
  // of run B is refused, and so is an id that isn't found, since its run is then undefined. An
  // approval is refused to a member even if they have started the run, and this holds for
  // cancelling it and for asking its status too.
  function requireQuestion(run: RunRow, id: { value: string } | undefined): void {
    const question = store.first<InteractionRow>('SELECT * FROM interaction WHERE id = ?', id?.value ?? '')
    // Leave to use the owner's device is the owner's alone to give.
    const isLeave = question?.kind === InteractionKind.APPROVAL
    if (question?.run !== run.id || (isLeave && !isOwner)) throw new HomeRefusal(REFUSAL.notAllowed)
  }

  /** No reference to a content: by one, a member could have the agent read what isn't theirs. */
  function answerOf({
    command,
    jsonResponse,
  }: Asked<'respondInteraction'>): MessageInitShape<typeof RespondInteractionCommandSchema>['response'] {
    // There are two ways to answer, and they exclude each other. An approval is passed on as it
    // is, but only without JSON text. Otherwise the JSON text must be there, not empty, within the
    // limit and valid; it is stored here, and only the reference made here goes into the command.
    // Sending both an approval and JSON text is invalid.
    const response = command?.response?.response
    if (jsonResponse === undefined && response?.case === 'approval') return { response }
    const isAnswer = jsonResponse && !response?.case && Buffer.byteLength(jsonResponse) <= MAX_ANSWER_BYTES
    if (!isAnswer || !isJson(jsonResponse)) throw new HomeRefusal(REFUSAL.invalid)
    return { response: { case: 'content', value: contents.store(jsonResponse, 'application/json') } }
  }

  /** The receipt of a command that steers a run, and of the question what has become of it. */
  function runControl(
    { command, expectedContextRevision }: Asked<'cancelRun'>,
    isStatus: boolean,
  ): { case: 'runControl'; value: Told<'runControl'> } {
    visit.require()
    visit.requireContext(expectedContextRevision)
    // Whoever may see the conversation may ask what became of a command, but giving one takes the
    // stricter check.
    const run = isStatus ? requireRun(command?.runId) : requireSteered(command?.runId)
    const metadata = speaker.metadata(command?.metadata, run.conversation)
    const { commandId } = metadata
    const runId = { value: run.id }
    const ack = isStatus
      ? speaker.answered('cancelRun', commandId!.value)
      : speaker.give(
          'cancelRun',
          create(CancelRunCommandSchema, { metadata, runId, reason: CancelReason.USER_REQUESTED }),
        )
    return { case: 'runControl', value: { commandId, runId, contextRevision, ack } }
  }

  // Both commands on a question, and both of their status requests, go through here. The run is
  // checked before the question, because the question is then compared with that run.
  function interactionControl(
    name: 'respondInteraction' | 'cancelInteraction',
    asked: Asked<'respondInteraction'> | Asked<'cancelInteraction'>,
    isStatus: boolean,
  ): { case: 'interactionControl'; value: Told<'interactionControl'> } {
    visit.require()
    visit.requireContext(asked.expectedContextRevision)
    const run = isStatus ? requireRun(asked.runId) : requireSteered(asked.runId)
    const interactionId = asked.command?.interactionId
    requireQuestion(run, interactionId)
    const metadata = speaker.metadata(asked.command?.metadata, run.conversation)
    const { commandId } = metadata

    // Called inside the transaction below, since answerOf can store a content before the command
    // that refers to it is given.
    function give() {
      if (name === 'cancelInteraction') {
        const cancellation = { metadata, interactionId, reason: CancelReason.USER_REQUESTED }
        return speaker.give(name, create(CancelInteractionCommandSchema, cancellation))
      }
      // The cast holds because the callers at the end pair this name with the request of the same
      // name.
      const response = answerOf(asked as Asked<'respondInteraction'>)
      return speaker.give(name, create(RespondInteractionCommandSchema, { metadata, interactionId, response }))
    }
    // The status path neither reads the response nor stores anything; it looks for the answer
    // under the same command name and id.
    const ack = isStatus ? speaker.answered(name, commandId!.value) : store.transaction(give)
    const runId = { value: run.id }
    return { case: 'interactionControl', value: { commandId, runId, interactionId, contextRevision, ack } }
  }

  /** `give` is missing for the question what has become of the command. */
  function conversationControl(
    name: keyof SharedCommands,
    given: { metadata?: CommandMetadata } | undefined,
    expectedContextRevision: bigint,
    give?: (metadata: CommandMetadata) => ReturnType<Speaker['give']>,
  ): { case: 'conversationControl'; value: Told<'conversationControl'> } {
    // Giving a command needs the right to start runs, though no run is started here. Asking for
    // its status needs only a valid visit.
    if (give) visit.require('canStartRun')
    else visit.require()
    visit.requireContext(expectedContextRevision)
    // The conversation is named in the metadata's guard. From here on only the id that came back
    // from the check is used, for the metadata as well as for the receipt.
    const conversationId = visit.requireConversation(given?.metadata?.conversationGuard?.conversationId)
    const metadata = speaker.metadata(given?.metadata, conversationId)
    const { commandId } = metadata
    const ack = give ? give(metadata) : speaker.answered(name, commandId!.value)
    const value = { commandId, conversationId: { value: conversationId }, contextRevision, ack }
    return { case: 'conversationControl', value }
  }

  return {
    createConversation({ command, expectedContextRevision }) {
      visit.require('canStartRun')
      visit.requireContext(expectedContextRevision)
      // An id that is new, or already in the project, goes on; one that the ledger knows but the
      // project doesn't is refused. So the same request can be sent again after the conversation
      // was made.
      const id = command?.conversationId?.value
      // Whoever names a conversation that exists could make the owner's own ones part of the project.
      if (!id || (ledger.conversation(id) && !home.store.hasConversation(id))) {
        throw new HomeRefusal(REFUSAL.notAllowed)
      }
      // Creating the conversation, adding it to the project and joining it belong together. Were
      // it left in the ledger without being in the project, the check above would refuse its id
      // from then on.
      const participantId = store.transaction(() => {
        // An empty title is allowed here and stays empty, but one of spaces alone goes through
        // titleOf and is refused.
        speaker.give(
          'createConversation',
          create(CreateConversationCommandSchema, {
            metadata: speaker.metadata(command.metadata, id),
            conversationId: { value: id },
            kind: ConversationKind.DIRECT,
            title: command.title === '' ? '' : titleOf(command.title),
            workspaceId: scope.workspaceId,
          }),
        )
        // A conversation that is already in the project gets here as well, as the check above lets
        // its id through.
        home.store.addConversation(id)
        return speaker.join(id)
      })
      return {
        case: 'conversationParticipant',
        value: { conversationId: { value: id }, contextRevision, participantId: { value: participantId } },
      }
    },

    // Joins a conversation of the project without giving a command of its own, so there is no
    // receipt, only the participant's id.
    enterConversation({ conversationId, expectedContextRevision }) {
      visit.require('canStartRun')
      visit.requireContext(expectedContextRevision)
      const participantId = { value: speaker.join(visit.requireConversation(conversationId)) }
      return { case: 'conversationParticipant', value: { conversationId, contextRevision, participantId } }
    },

    retrySource({ conversationId, runId, expectedContextRevision }) {
      visit.require()
      visit.requireContext(expectedContextRevision)
      const id = visit.requireConversation(conversationId)
      const run = requireRun(runId)
      // Both ids may be open to the member and still not belong together: a run of conversation B
      // asked for under conversation A is refused.
      if (run.conversation !== id) throw new HomeRefusal(REFUSAL.notAllowed)
      const head = cursorAt({ id }, ledger.conversation(id)!.head)
      return { case: 'retrySource', value: { sourceRunId: { value: run.id }, head, contextRevision } }
    },

    // Each command and its status share one function and one command name, which is how the status
    // finds the answer that the command was given.
    cancelRun: (asked) => runControl(asked, false),
    cancelRunStatus: (asked) => runControl(asked, true),
    respondInteraction: (asked) => interactionControl('respondInteraction', asked, false),
    respondInteractionStatus: (asked) => interactionControl('respondInteraction', asked, true),
    cancelInteraction: (asked) => interactionControl('cancelInteraction', asked, false),
    cancelInteractionStatus: (asked) => interactionControl('cancelInteraction', asked, true),

    setConversationTitle: ({ command, expectedContextRevision }) =>
      conversationControl('setConversationTitle', command, expectedContextRevision, (metadata) => {
        // The title is checked only after the visit, the revision and the conversation, and not at
        // all for a status.
        const title = titleOf(command!.title)
        const renaming = { metadata, title, origin: ConversationTitleOrigin.USER }
        return speaker.give('setConversationTitle', create(SetConversationTitleCommandSchema, renaming))
      }),
    setConversationTitleStatus: ({ command, expectedContextRevision }) =>
      conversationControl('setConversationTitle', command, expectedContextRevision),

    archiveConversation: ({ command, expectedContextRevision }) =>
      conversationControl('archiveConversation', command, expectedContextRevision, (metadata) => {
        // Set here and not taken from the member's command, so whatever policy they sent has no
        // effect.
        const activeRunPolicy = ActiveRunArchivePolicy.REJECT
        return speaker.give(
          'archiveConversation',
          create(ArchiveConversationCommandSchema, { metadata, activeRunPolicy }),
        )
      }),
    archiveConversationStatus: ({ command, expectedContextRevision }) =>
      conversationControl('archiveConversation', command, expectedContextRevision),
  }
}

/**
 * Trims before measuring, and callers get the trimmed text: ' Plan ' becomes 'Plan', and spaces
 * around a title don't count towards the limit.
 */
function titleOf(text: string): string {
  const title = text.trim()
  if (title === '' || Buffer.byteLength(title) > MAX_TITLE_BYTES) throw new HomeRefusal(REFUSAL.invalid)
  return title
}

/**
 * Any JSON value will do, also a bare number or null. The parsed value is dropped, because the
 * text is stored just as it came.
 */
function isJson(text: string): boolean {
  try {
    JSON.parse(text)
    return true
  } catch {
    return false
  }
}
