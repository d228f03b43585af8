/*
 * Turns loosely typed input into complete commands with checked identifiers. The public methods
 * pick and clean the fields for one type of command, and the private #command puts the shared
 * envelope around them: id, idempotency key, conversation, time of issue and timeout. Input that
 * breaks a rule throws before a command exists, so a caller gets either a whole command or an
 * error. Optional values that are empty mostly become undefined and are then dropped, so that
 * absence has one form. Nothing is sent from here.
 */
import { everyMember, withoutAbsent } from '@quillstead/agent-runtime-product-client/product-record'
import { parseProjectTaskTarget } from '@quillstead/types/project-task-target'
import {
  ActivityId,
  ApprovalId,
  ArtifactId,
  ConversationCommandId,
  ConversationId,
  InteractionRequestId,
  ParticipantId,
  RunId,
} from '../../conversation/domain/identifiers.ts'
import {
  type ConversationCommandFields,
  type ConversationCommandOf,
  type ConversationCommandType,
  DEFAULT_COMMAND_TIMEOUT_MS,
  type InteractionResponse,
  type TurnAttachment,
  type TurnFields,
} from './conversation-command.ts'

export interface ConversationCommandFactoryOptions {
  createId: () => string
  now: () => number
  timeoutMs?: number
}

/**
 * Looks like the turn fields, but takes plain strings for the ids, which turnFields converts, and
 * requires what a turn can't do without. Whatever is optional here is either given a default or
 * left out of the command.
 */
export interface TurnCommandInput extends Partial<Omit<TurnFields, 'attachments' | 'participantId' | 'activityId'>> {
  conversationId: string
  participantId: string
  activityId?: string
  executionScopeKey: string
  text: string
  attachments?: readonly TurnAttachmentInput[]
}

/**
 * The caller's id becomes the artifactId. The remaining members may be missing, since
 * turnAttachment derives the kind and drops what is empty.
 */
export interface TurnAttachmentInput extends Partial<Omit<TurnAttachment, 'artifactId'>> {
  id: string
  name: string
}

/** Makes commands of what the user did. */
export class ConversationCommandFactory {
  readonly #createId: () => string
  readonly #now: () => number
  readonly #timeoutMs: number

  constructor({ createId, now, timeoutMs = DEFAULT_COMMAND_TIMEOUT_MS }: ConversationCommandFactoryOptions) {
    // Zero, negative numbers, fractions, NaN and Infinity are refused here, once, so that #command
    // can stamp the value on commands without checking it again.
    if (!(Number.isSafeInteger(timeoutMs) && timeoutMs >= 1)) throw new Error('timeoutMs must be a positive integer')
    this.#createId = createId
    this.#now = now
    this.#timeoutMs = timeoutMs
  }

  sendMessage(input: TurnCommandInput): ConversationCommandOf<'message.send'> {
    return this.#command('message.send', input, turnFields('message.send', input))
  }

  startGoal(input: TurnCommandInput): ConversationCommandOf<'goal.start'> {
    return this.#command('goal.start', input, turnFields('goal.start', input))
  }

  stopRun(input: Target & { runId: string }): ConversationCommandOf<'run.stop'> {
    return this.#command('run.stop', input, { runId: RunId(input.runId), reason: USER_REQUESTED })
  }

  cancelActivity(input: Target & { activityId: string }): ConversationCommandOf<'activity.cancel'> {
    return this.#command('activity.cancel', input, {
      activityId: ActivityId(input.activityId),
      reason: USER_REQUESTED,
    })
  }

  interruptSubagent(
    input: Target & { subagentId: string; runtimeScopeKey?: string },
  ): ConversationCommandOf<'subagent.interrupt'> {
    // An empty runtime scope key is left out, but one of blanks throws, because trimmedIfSet tests
    // the text before trimming it.
    return this.#command('subagent.interrupt', input, {
      subagentId: requireTrimmed(input.subagentId, 'Subagent id'),
      runtimeScopeKey: trimmedIfSet(input.runtimeScopeKey, 'Runtime scope key'),
      reason: USER_REQUESTED,
    })
  }

  cancelMission(input: Target & { missionId: string; reason?: string }): ConversationCommandOf<'mission.cancel'> {
    // The default applies to a missing reason alone. An empty string passes the ?? operator and is
    // then refused as an empty cancel reason.
    return this.#command('mission.cancel', input, {
      missionId: requireTrimmed(input.missionId, 'Mission id'),
      reason: requireTrimmed(input.reason ?? USER_REQUESTED, 'Cancel reason'),
    })
  }

  resumeRun(
    input: Target & Omit<ConversationCommandFields['run.resume'], 'runId'> & { runId: string },
  ): ConversationCommandOf<'run.resume'> {
    // The fields are named one by one, because input also carries the conversationId and might
    // carry more. Spreading it would put whatever the caller's object holds into the command.
    const { runId, expectedAttempt, action } = input
    return this.#command('run.resume', input, { runId: RunId(runId), expectedAttempt, action })
  }

  retryRun(
    input: Target & Omit<ConversationCommandFields['run.retry'], 'runId'> & { runId: string },
  ): ConversationCommandOf<'run.retry'> {
    const { runId, expectedAttempt, model, modelSelection, reasoningEffort, approvalPolicy } = input
    // The shared helper trims the model, so ' m ' becomes 'm'. An empty effort or policy becomes
    // undefined and is dropped by #command, which makes it the same as one that wasn't given.
    return this.#command('run.retry', input, {
      runId: RunId(runId),
      expectedAttempt,
      model: trimmedIfSet(model, 'Model'),
      modelSelection: modelSelection && withoutAbsent(modelSelection),
      reasoningEffort: reasoningEffort || undefined,
      approvalPolicy: approvalPolicy || undefined,
    })
  }

  resolveApproval(input: Target & { approvalId: string; decision: string }): ConversationCommandOf<'approval.resolve'> {
    const { approvalId, decision } = input
    // The expected status is fixed here and not taken from the caller: the command states that the
    // approval is supposed to be still pending.
    return this.#command('approval.resolve', input, {
      approvalId: ApprovalId(approvalId),
      decision,
      expectedStatus: 'pending',
    })
  }

  resolveMissionPlan(
    input: Target & { missionId: string; taskId?: string; decision: string },
  ): ConversationCommandOf<'mission.plan.resolve'> {
    return this.#command('mission.plan.resolve', input, {
      missionId: requireTrimmed(input.missionId, 'Mission id'),
      taskId: trimmedIfSet(input.taskId, 'Task id'),
      decision: input.decision,
      expectedStatus: 'waiting_approval',
    })
  }

  respondInteraction(
    input: Target & { requestId: string; response: InteractionResponse },
  ): ConversationCommandOf<'interaction.respond'> {
    return this.#command('interaction.respond', input, {
      requestId: InteractionRequestId(input.requestId),
      response: normalizeInteractionResponse(input.response),
      expectedStatus: 'pending',
    })
  }

  cancelInteraction(input: Target & { requestId: string }): ConversationCommandOf<'interaction.cancel'> {
    return this.#command('interaction.cancel', input, {
      requestId: InteractionRequestId(input.requestId),
      reason: USER_REQUESTED,
      expectedStatus: 'pending',
    })
  }

  openSurface(input: Target & { surface: string; resourceId?: string }): ConversationCommandOf<'surface.open'> {
    const { surface, resourceId } = input
    // An empty resource id counts as none, so the command then has no resourceId key.
    return this.#command('surface.open', input, { surface, resourceId: resourceId || undefined })
  }

  openActivity(input: Target & { activityId: string }): ConversationCommandOf<'activity.open'> {
    return this.#command('activity.open', input, { activityId: ActivityId(input.activityId) })
  }

  /**
   * Ties the fields to the type, so that a method can't pair one type with the fields of another.
   */
  #command<Type extends ConversationCommandType>(
    type: Type,
    { conversationId }: Target,
    fields: ConversationCommandFields[Type],
  ): ConversationCommandOf<Type> {
    // Each call makes a new id, and the idempotency key follows from it: 'message.send' with
    // 'id-1' gives 'message.send:id-1'. To repeat a command, pass the same command on again;
    // making it anew from the same input gives a different one.
    const commandId = ConversationCommandId(requireTrimmed(this.#createId(), 'Generated command id'))
    return {
      type,
      commandId,
      idempotencyKey: `${type}:${commandId}`,
      conversationId: ConversationId(conversationId),
      issuedAt: this.#now(),
      timeoutMs: this.#timeoutMs,
      ...withoutAbsent(fields),
    }
  }
}

interface Target {
  conversationId: string
}

const USER_REQUESTED = 'user_requested'

/** An answer as it is compared and sent. What the user typed stays as typed. */
export function normalizeInteractionResponse(response: InteractionResponse): InteractionResponse {
  switch (response.kind) {
    case 'confirm':
      return { kind: 'confirm', confirmed: response.confirmed }
    case 'single_select':
      return { kind: 'single_select', value: requireTrimmed(response.value, 'Interaction selection') }
    case 'multi_select': {
      // Trimming comes before the comparison, so [' a', 'a'] counts as a duplicate and throws. The
      // order of the choices is kept.
      const values = response.values.map((value) => requireTrimmed(value, 'Interaction selection'))
      if (values.length > 0 && new Set(values).size === values.length) return { kind: 'multi_select', values }
      throw new Error('Interaction selections must be non-empty and unique')
    }
    case 'text_input':
      return { kind: 'text_input', text: response.text }
    // By the types this can't be reached. It catches a response whose kind is unknown at run time,
    // and the cast is there because the compiler has no kind left to read.
    default:
      throw new Error(`Unsupported Interaction response: ${String((response as { kind: unknown }).kind)}`)
  }
}

function turnFields(type: 'message.send' | 'goal.start', input: TurnCommandInput): TurnFields {
  // Attachments are converted first, so a bad attachment is reported before missing text is.
  const attachments = (input.attachments ?? []).map(turnAttachment)
  const text = input.text.trim()
  // A goal needs text whatever is attached to it. The next check lets a message pass with
  // attachments alone.
  if (!text && type === 'goal.start') throw new Error('Goal requires text')
  if (!text && attachments.length === 0) throw new Error('Message requires text or attachments')
  const { activityId, modelSelection, modelDescriptor, productContext, presentationTemplate, turnSystemContext } = input
  // Skill refs are a set to the command: duplicates go and the rest is sorted, so ['b@1', 'a@1',
  // 'b@1'] becomes ['a@1', 'b@1'], and a missing list becomes an empty one. Toolsets are copied in
  // the order given. A turn system context that is present must have text: an empty one throws,
  // unlike an empty activity id or model, which is left out.
  return everyMember<TurnFields>()({
    participantId: ParticipantId(input.participantId),
    activityId: activityId ? ActivityId(activityId) : undefined,
    activityKind: input.activityKind ?? 'chat',
    executionScopeKey: requireTrimmed(input.executionScopeKey, 'Execution scope'),
    text,
    attachments,
    model: input.model || undefined,
    modelSelection: modelSelection && withoutAbsent(modelSelection),
    modelDescriptor: modelDescriptor && withoutAbsent(modelDescriptor),
    reasoningEffort: input.reasoningEffort || undefined,
    projectTaskTarget: parseProjectTaskTarget(input.projectTaskTarget),
    presentationTemplate: presentationTemplate && { ...presentationTemplate },
    enabledToolsets: [...(input.enabledToolsets ?? [])],
    requestedSkillRefs: [...new Set(input.requestedSkillRefs)].sort(),
    approvalPolicy: input.approvalPolicy || undefined,
    turnSystemContext:
      turnSystemContext === undefined ? undefined : requireTrimmed(turnSystemContext, 'Turn system context'),
    productContext: productContext && withoutAbsent(productContext),
  })
}

function turnAttachment({ id, name, contentRef, path, mediaType, size, kind }: TurnAttachmentInput): TurnAttachment {
  const isImage = mediaType?.toLowerCase().startsWith('image/')
  // A kind given by the caller wins; otherwise a media type such as 'IMAGE/png' makes an image,
  // and another or missing one a file. A size of 0 is finite and stays, while NaN and Infinity are
  // dropped.
  return withoutAbsent<TurnAttachment>({
    artifactId: ArtifactId(id),
    name: requireTrimmed(name, 'Attachment name'),
    contentRef: contentRef && withoutAbsent(contentRef),
    path: path || undefined,
    mediaType: mediaType || undefined,
    size: Number.isFinite(size) ? size : undefined,
    kind: kind || (isImage ? 'image' : 'file'),
  })
}

/**
 * For optional text: undefined and '' both mean absent, but blanks alone are an error, as they
 * were meant to say something.
 */
function trimmedIfSet(text: string | undefined, label: string): string | undefined {
  return text ? requireTrimmed(text, label) : undefined
}

function requireTrimmed(text: string, label: string): string {
  // Trimmed text is falsy just when it is empty, so '0' passes. Because refuse returns never, the
  // result is a string.
  return text.trim() || refuse(`${label} cannot be empty`)
}

function refuse(message: string): never {
  throw new Error(message)
}
