/*
 * Turns what the user sends into runs, and lets them repeat, resume or stop such a run. Every
 * command goes through the executor, checks all its conditions first and only then changes
 * anything. Submitting and retrying meet in runs.admit, the one with a new message and the other
 * with the run that it repeats, after settling which model selection goes along. Resuming only
 * appends an event for the run, and cancelling is left to the stopper. Runs are looked up among
 * the shown ones of the conversation, so an id from elsewhere isn't found.
 */
import { create, fromBinary } from '@bufbuild/protobuf'
import { type ContentRef, ParticipantIdSchema } from '@quillstead/agent-protocol/common'
import { ConversationKind, MessageRole } from '@quillstead/agent-protocol/conversation_records'
import { RunWaitReason } from '@quillstead/agent-protocol/run_records'
import {
  CancelRunCommandSchema,
  ResumeRunCommandSchema,
  RetryRunCommandSchema,
  RunStatus,
  type SubmitMessageCommand,
  SubmitMessageCommandSchema,
} from '@quillstead/agent-protocol/runtime'
import type { PresentationTemplateRef } from '@quillstead/types/presentation-template-ref'
import { isChannelMediaType } from '@quillstead/types/channel-messages'
import type { Occurrences } from '../automations/occurrences.ts'
import type { ContentStore } from '../content/content-store.ts'
import { readMessage } from '../content/user-words.ts'
import { DeviceFailure } from '../failure.ts'
import type { DeviceHandlers } from '../handlers.ts'
import { titleFrom } from '../ledger/conversation-title.ts'
import type { Ledger } from '../ledger/ledger.ts'
import type { ModelRoutes } from '../ledger/model-routes.ts'
import type { RunRequest } from '../ledger/run-admission.ts'
import type { Runs } from '../ledger/runs.ts'
import { SHOWN_RUNS } from '../ledger/shown-runs.ts'
import type { ConversationRow, RunRow } from '../ledger/tables/conversations.ts'
import { templateRefOf } from '../ledger/template-ref.ts'
import type { SkillStore } from '../skills/skill-store.ts'
import type { CommandExecutor, CommandOrigin } from './command-executor.ts'
import { requireActive } from './conversation-state.ts'
import { messageText } from './message-text.ts'
import type { RunStopper } from './run-stopper.ts'

/**
 * What the handlers share. Of the skills only the lookup of instructions is needed, so a test can
 * pass a small object in place of the whole store.
 */
export interface RunCommandDependencies {
  ledger: Ledger
  executor: CommandExecutor
  contents: ContentStore
  routes: ModelRoutes
  runs: Runs
  stopper: RunStopper
  occurrences: Occurrences
  skills: Pick<SkillStore, 'instructionsOf'>
  hasTemplate(reference: PresentationTemplateRef): boolean
}

/** What the user says, and how they steer the agent's work on it. */
export function runCommands(dependencies: RunCommandDependencies): DeviceHandlers {
  // The function hasTemplate is taken off its object here and called without it, so an
  // implementation must not rely on this.
  const { ledger, executor, contents, routes, runs, stopper, occurrences, skills, hasTemplate } = dependencies
  const { store } = ledger

  // The conversation is ?1 within SHOWN_RUNS and the run is ?2. That query has to end in a
  // condition, or the added AND would not be valid SQL. A missing id becomes an empty string and
  // goes the same way as an unknown one.
  function runOf(conversation: ConversationRow, id: { value: string } | undefined): RunRow {
    const run = store.first<RunRow>(`${SHOWN_RUNS} AND id = ?2`, conversation.id, id?.value ?? '')
    if (!run) throw new DeviceFailure('RUN_NOT_FOUND', 'This work does not belong to the conversation')
    return run
  }

  function requireSkills(skillRefs: readonly string[]): void {
    // Only null means that a skill is missing; one with empty instructions passes. All missing
    // names are gathered, so the user hears of them at once.
    const missing = skillRefs.filter((skillRef) => skills.instructionsOf(skillRef) === null)
    if (missing.length === 0) return
    throw new DeviceFailure(
      'CAPABILITY_UNAVAILABLE',
      `${missing.join(', ')} can’t be used: no such skill is switched on`,
    )
  }

  /** Whatever is left out in silence would be missing from the answer. */
  function requirePossible({ presentationTemplate, projectTaskTarget }: Wishes): void {
    // Stays undefined without a template, which is why the list below asks for the template again
    // before it calls it unknown.
    const isKnown = presentationTemplate && hasTemplate(templateRefOf(presentationTemplate))
    const names = [
      ...(presentationTemplate && !isKnown ? [`The presentation template ${presentationTemplate.templateId}`] : []),
      ...(projectTaskTarget ? [`The project task ${projectTaskTarget.workItemId}`] : []),
    ]
    // A template fails only if the device doesn't have it, while a project task is refused
    // whenever one is named. With an unknown template and a task, the message names both.
    if (names.length === 0) return
    throw new DeviceFailure('CAPABILITY_UNAVAILABLE', `${names.join(', ')} can’t be used on this device`)
  }

  /** For messages that are sent without a choice, since nobody sits at the device. */
  function chosenFor(conversation: ConversationRow, message: ContentRef, modelClass: string, isUnattended: boolean) {
    // Unattended work gets a route for the class that it asks for. A message from a channel gets
    // the first usable route, or none if there is none. For anything else the result is undefined,
    // and the run is admitted without a selection.
    if (isUnattended) return routes.choose(modelClass, conversation.id)
    return isChannelMediaType(message.mediaType) ? routes.usable()[0] : undefined
  }

  return {
    submitMessage: (command) =>
      executor.executeIn(
        { operation: 'submitMessage', schema: SubmitMessageCommandSchema, command, sameAs: ANY_MODEL },
        (conversation, origin) => {
          const { correlationId, causationId } = origin
          requireActive(conversation)
          requireSpeaker(origin, command.participantId)
          requireSkills(command.admissionSelection?.requestedSkillRefs ?? [])
          requirePossible(command)
          const messageId = command.messageId?.value ?? ''
          if (messageId === '') throw new DeviceFailure('INVALID_COMMAND', 'The message has no id')
          // Looks through the runs of all conversations, not only this one. Retraction and retry
          // find messages by this id, so two messages must not share it.
          if (store.first('SELECT 1 FROM run WHERE message = ?', messageId)) {
            throw new DeviceFailure('IDEMPOTENCY_CONFLICT', 'This message has been sent already')
          }
          // Every attachment has to be known to the content store before a run is admitted, and
          // the run gets the references that the store returns, not those of the command.
          const attachmentRefs = command.attachmentRefs.map(({ contentRef, displayName }) => ({
            contentRef: contents.require(contentRef),
            // Pages refuse a conversation with a nameless one.
            displayName: displayName || 'attachment',
          }))
          // Called after the attachments have been checked, and it may still refuse the message.
          // Nothing has been written about the run up to here.
          const contentRef = messageText(contents, command)
          const { requestedModelClass, requestedFeatures, modelSelection } = command
          // Only a selection that the user has sent is remembered; one that chosenFor finds is
          // not.
          if (modelSelection) routes.remember(modelSelection)
          // An automation sends its message under an id that the occurrence already knows. That
          // makes the work unattended even in a conversation of another kind.
          const occurrence = occurrences.byMessage(messageId)
          const isUnattended = occurrence !== undefined || conversation.kind === ConversationKind.AUTOMATION
          const { runId, activityId } = runs.admit(conversation, {
            message: {
              new: {
                messageId: { value: messageId },
                role: MessageRole.USER,
                contentRef,
                attachmentRefs,
                requestedSkillRefs: command.admissionSelection?.requestedSkillRefs,
                presentationTemplate: command.presentationTemplate,
                projectTaskTarget: command.projectTaskTarget,
              },
            },
            request: {
              requestedModelClass,
              requestedFeatures,
              modelSelection: modelSelection ?? chosenFor(conversation, contentRef, requestedModelClass, isUnattended),
              participantId: sharedParticipant(origin),
            },
            correlationId,
            causationId,
          })
          // The occurrence needs the id of the run, so it can begin only once the run is admitted.
          if (occurrence) occurrences.begin(occurrence, { conversationId: conversation.id, runId })
          // Only a conversation without a title gets one, so a later message doesn't rename it. If
          // the text yields nothing, as with a message of attachments alone, the name of the first
          // attachment is tried: a lone report.pdf gives the title. If that yields nothing either,
          // the title stays empty for the next message.
          if (conversation.title === '') {
            const title =
              titleFrom(readMessage(contents, contentRef).text) || titleFrom(attachmentRefs[0]?.displayName ?? '')
            const titled = { conversationId: conversation.id, correlationId, causationId }
            if (title !== '') ledger.append(titled, { case: 'conversationTitleChanged', value: { title } })
          }
          return [
            { case: 'runId', value: { value: runId } },
            { case: 'activityId', value: { value: activityId } },
            { case: 'messageId', value: { value: messageId } },
          ]
        },
      ),

    retryRun: (command) =>
      executor.executeIn({ operation: 'retryRun', schema: RetryRunCommandSchema, command }, (conversation, origin) => {
        const { correlationId, causationId } = origin
        requireActive(conversation)
        requireSpeaker(origin, command.participantId)
        requirePossible(command)
        const source = runOf(conversation, command.sourceRunId)
        // The caller names both the run and its message, and the two must fit, or the answer would
        // appear under another message than the one on the page.
        if (source.message !== command.sourceMessageId?.value) {
          throw new DeviceFailure('INVALID_COMMAND', 'The work was about another message')
        }
        // Only work that has ended can be repeated. The attempt guards against an old page: if the
        // run is at attempt 2 and the page still expects 1, it is refused.
        if (source.ended_revision === null || source.attempt !== command.expectedAttemptNumber) {
          throw new DeviceFailure('RUN_TRANSITION_INVALID', 'This work has gone on in the meantime')
        }
        // The request of the earlier run is kept as an encoded submit command. Its model is only a
        // fallback: first comes the selection sent now, then the latest route for the requested
        // class on the earlier connection, then the latest for the earlier model there. If none is
        // found, the run is admitted without one.
        const { modelSelection: earlier } = fromBinary(SubmitMessageCommandSchema, source.request)
        const { requestedModelClass, requestedFeatures, modelSelection } = command
        if (modelSelection) routes.remember(modelSelection)
        // Passes the source run in place of a new message, so the words and attachments aren't
        // sent or checked again.
        const { runId, activityId } = runs.admit(conversation, {
          message: { repeated: source },
          request: {
            requestedModelClass,
            requestedFeatures,
            // The connection may have got another address since.
            modelSelection:
              modelSelection ??
              routes.latest(requestedModelClass, earlier?.connectionId) ??
              (earlier && routes.latest(earlier.modelId, earlier.connectionId)),
            participantId: sharedParticipant(origin),
          },
          correlationId,
          causationId,
        })
        return [
          { case: 'runId', value: { value: runId } },
          { case: 'activityId', value: { value: activityId } },
        ]
      }),

    resumeRun: (command) =>
      executor.executeIn(
        { operation: 'resumeRun', schema: ResumeRunCommandSchema, command },
        (conversation, origin) => {
          const run = runOf(conversation, command.runId)
          // Waiting alone isn't enough: a run that waits for another reason, such as an answer
          // from the user, can't be pushed on from here.
          const isPaused = run.status === RunStatus.WAITING && REPEATABLE.has(run.wait_reason)
          if (!isPaused || run.attempt !== command.expectedAttemptNumber) {
            throw new DeviceFailure('RUN_TRANSITION_INVALID', 'This work is not waiting for a repetition')
          }
          // This only records the wish, under the run's own id and the origin of the command. The
          // handler doesn't start the work itself.
          ledger.append({ ...origin, runId: run.id }, { case: 'runRecoveryRequested', value: {} })
          return [{ case: 'runId', value: { value: run.id } }]
        },
      ),

    cancelRun: (command) =>
      executor.executeIn(
        { operation: 'cancelRun', schema: CancelRunCommandSchema, command },
        (conversation, origin) => {
          const run = runOf(conversation, command.runId)
          // Whoever stops a run and then its sub-agents comes too late for some of them.
          const hasEnded = run.ended_revision !== null && run.status !== RunStatus.CANCELLED
          // A run that was cancelled already passes this check and reaches the stopper again, so
          // stopping must bear a repetition. A completed or failed one is refused.
          if (hasEnded) throw new DeviceFailure('RUN_TERMINAL', 'This work has ended already')
          stopper.stop(run, origin)
          return [{ case: 'runId', value: { value: run.id } }]
        },
      ),
  }
}

/**
 * The two reasons for waiting in which repeating the step is what the run needs. The constants
 * down here are read only when a command arrives, long after the module has loaded, so they may
 * stand below their use.
 */
const REPEATABLE: ReadonlySet<RunWaitReason> = new Set([RunWaitReason.RETRY_BACKOFF, RunWaitReason.RECOVERY_REQUIRED])

/** Whoever doesn't know that a message has come through sends it again with the model that is chosen by then. */
const ANY_MODEL = { requestedModelClass: '', requestedFeatures: undefined, modelSelection: undefined }

/**
 * The part that submitting and retrying have in common, so that one check serves both commands.
 */
type Wishes = Pick<SubmitMessageCommand, 'presentationTemplate' | 'projectTaskTarget'>

/**
 * The participant in the command must be the one whom the origin names. A command without a
 * participant is refused as well, since undefined equals no id.
 */
function requireSpeaker({ participantId }: CommandOrigin, participant: { value: string } | undefined): void {
  if (participant?.value === participantId) return
  throw new DeviceFailure('PARTICIPANT_NOT_AUTHORIZED', 'Nobody can speak in the name of somebody else')
}

/**
 * The speaker is put on the request only in shared use. Otherwise the field stays undefined, and
 * the request doesn't say who has spoken.
 */
function sharedParticipant({ isShared, participantId }: CommandOrigin): RunRequest['participantId'] {
  return isShared ? create(ParticipantIdSchema, { value: participantId }) : undefined
}
