/*
 * Loads a stored snapshot of a conversation into a projector's state. Runs and activities go in
 * first, then the answers that runs fill, the checkpoints of outputs, and after these tools,
 * messages, texts, artifacts and questions; only at the end is everything put in order. The steps
 * write to the same state and are awaited one after another, since later ones add to messages that
 * earlier ones opened. What belongs to a private model run isn't shown, though its checkpoints are
 * kept. An error leaves the state half filled, so it must not be used further.
 */
import { projectionHydrationContentRefs } from '@quillstead/agent-runtime-product-client/projection-content-refs'
import { isSupportedProjectionSnapshotSchema } from '@quillstead/agent-runtime-product-client/projection-schema'
import { everyMember } from '@quillstead/agent-runtime-product-client/product-record'
import type { ContentRef } from '@quillstead/types/product-record'
import type {
  OutputCheckpoint,
  ProductProjection,
  ProjectedArtifact,
  ProjectedInteraction,
  ProjectedMessage,
  ProjectedStreamOutput,
  ProjectedToolInvocation,
} from '@quillstead/types/projection'
import type { MessageExtras } from '../domain/message-extras.ts'
import { endAnswerOfRun, upsertCoordinationIngress, type WorkState } from './activity-lifecycle.ts'
import { placeArtifact } from './artifact-entries.ts'
import { mergeRunAssistantMessage } from './chat-message-helpers.ts'
import type { ContextCompactionProjector } from './context-compactions.ts'
import { applyImportedProjection, filesOfAttachments, userWordsOf } from './event-data.ts'
import type { InteractionProjector } from './interactions.ts'
import { timeOf } from './message-artifacts.ts'
import {
  addMessage,
  arrangeMessages,
  ensureAssistantMessage,
  ensureSystemMessage,
  newMessage,
} from './message-index.ts'
import { inOrderOfRuns } from './message-order.ts'
import { SPOKEN_CHANNELS } from './output-frames.ts'
import {
  appendOutputReasoning,
  appendOutputText,
  messageAt,
  orderBehind,
  outputItem,
  placeArtifactOutput,
} from './stream-items.ts'
import { installProjectedTool } from './tool-calls.ts'

export interface InstallationState extends WorkState {
  readonly contextCompactions: ContextCompactionProjector
  readonly interactions: InteractionProjector
  readonly options: { logger?: { error?(message: string, error: unknown, data: unknown): void } }
}

export function assertOwnSnapshot(conversationId: string, snapshot: ProductProjection): void {
  // A snapshot in an unsupported schema is refused with the same error as one of another
  // conversation.
  const isOwn = snapshot.conversation_id === conversationId
  if (isOwn && isSupportedProjectionSnapshotSchema(snapshot.projection_schema_version)) return
  throw new Error('Agent Runtime Projection Snapshot violates Conversation ownership')
}

/** Everything that an installation reads. */
export function contentsOfSnapshot(snapshot: ProductProjection): ContentRef[] {
  return projectionHydrationContentRefs(snapshot)
}

/**
 * Fills an empty projector with what is stored of a conversation. It then holds the same as one that has applied all the
 * records: whoever watches sees nothing else than whoever comes later.
 */
export async function installSnapshotContent(
  state: InstallationState,
  snapshot: ProductProjection,
  signal: AbortSignal,
): Promise<void> {
  const isShown = (runId: string | undefined) => !state.isPrivateModelRun(runId)
  // Comes before all else, because later steps read the state and not the snapshot: the final
  // arranging goes by state.runs.
  await installWork(state, snapshot, signal)
  const runs = snapshot.runs.filter(({ run_id }) => isShown(run_id))
  // Each shown run gets its answer here, even if it has said nothing yet. Tools, outputs and
  // artifacts that know only their run then have a message to go to.
  for (const run of runs) ensureAssistantMessage(state, undefined, run.run_id, run.admitted_at)
  for (const { run_id } of snapshot.active_runs) if (isShown(run_id)) state.activeRunIds.add(run_id)

  // The sequence numbers are converted because as text '10' would sort before '9'. The sorting
  // works on a copy, so the snapshot keeps its order.
  const outputs = snapshot.stream_outputs.toSorted(
    (one, other) => Number(one.first_conversation_seq) - Number(other.first_conversation_seq),
  )
  const shownOutputs = outputs.filter(({ run_id }) => isShown(run_id))
  const spoken = shownOutputs.filter(({ channel }) => SPOKEN_CHANNELS.has(channel))
  // Whatever is said first gives the answer its name, also a thought before the first word.
  for (const { message_id, run_id, occurred_at } of spoken) {
    ensureAssistantMessage(state, message_id, run_id, occurred_at)
  }
  // This goes through all outputs, also those of private runs, so that frames which follow find
  // their position. It has to come before the messages, whose own checkpoints are checked against
  // these.
  for (const { checkpoint, content_ref } of outputs) installOutputCheckpoint(state, checkpoint, content_ref)

  for (const compaction of snapshot.context_compactions ?? []) {
    if (isShown(compaction.run_id)) state.contextCompactions.install(compaction)
  }
  for (const item of snapshot.tool_timeline) {
    if (isShown(item.run_id)) await installTool(state, item, snapshot.snapshot_id, signal)
  }
  // For these runs the outputs bring the words, so installMessage must not add the text of the
  // message as an item too, or it would be shown twice.
  const streamedRuns = new Set(spoken.map(({ run_id }) => run_id))
  for (const message of snapshot.messages) {
    if (!isShown(message.source_run_id)) continue
    await installMessage(state, message, streamedRuns.has(message.source_run_id ?? ''), signal)
  }
  for (const { activity_id, coordination_origin: origin, started_at } of snapshot.activities) {
    if (origin) await upsertCoordinationIngress(state, activity_id, origin, origin.occurred_at ?? started_at, signal)
  }
  // Only now, as the texts go into the answers which the messages have been merged into.
  for (const output of shownOutputs) await installOutput(state, output, signal)
  for (const artifact of snapshot.artifacts) {
    const { created_by_run_id, updated_by_run_id, presentation_run_id } = artifact
    // A single private run among the three is enough to keep the artifact out, even if the run
    // that presents it is shown.
    if ([created_by_run_id, updated_by_run_id, presentation_run_id].every(isShown)) installArtifact(state, artifact)
  }
  // Answers are ended after their tools, texts and artifacts are in, since those steps still add
  // to them.
  for (const run of runs) endAnswerOfRun(messageAt(state.messages, state.runMessageIndexes.get(run.run_id) ?? -1), run)
  // They find their place among everything else.
  for (const question of snapshot.pending_interactions) {
    if (isShown(question.run_id)) await installQuestion(state, question, signal)
  }

  arrangeMessages(state, inOrderOfRuns(state.messages, state.runs))
  for (const { streamItems } of state.messages) {
    // Items were added by kind, tools before texts, and not as they happened. The order decides,
    // and the time only between equals: of two items with order 12, the earlier one comes first.
    streamItems?.sort((one, other) => one.order - other.order || timeOf(one.timestamp, 0) - timeOf(other.timestamp, 0))
  }
}

async function installWork(
  state: InstallationState,
  { runs, activities }: ProductProjection,
  signal: AbortSignal,
): Promise<void> {
  for (const run of runs) state.runs.set(run.run_id, run)
  for (const activity of activities) {
    const { activity_id, delegation_origin: origin } = activity
    // Stored before its objective is read, then replaced by a copy that has the text. The
    // snapshot's own object isn't changed.
    state.activities.set(activity_id, activity)
    if (!origin?.objective_ref) continue
    // The record holds only a reference to the objective. The text is needed later, as a
    // delegation without a named worker takes its title from it.
    const objective = await readText(state, origin.objective_ref, signal)
    state.activities.set(activity_id, { ...activity, delegation_origin: { ...origin, objective } })
  }
}

async function installTool(
  state: InstallationState,
  item: ProjectedToolInvocation,
  snapshotId: string,
  signal: AbortSignal,
): Promise<void> {
  try {
    await installProjectedTool(state, item, signal)
  } catch (error) {
    const { invocation_id: itemId, run_id: runId, tool_ref: toolRef, status } = item
    const data = { snapshotId, section: 'tool_timeline', itemId, runId, toolRef, status }
    // Logged here because the error alone may not tell which item it was. It is thrown on all the
    // same, so one tool that can't be installed stops the whole installation.
    state.options.logger?.error?.('Agent Runtime snapshot item projection failed', error, data)
    throw error
  }
}

/** The messages of one answer are shown as one. Where its outputs are told of themselves, they bring the texts. */
async function installMessage(
  state: InstallationState,
  stored: ProjectedMessage,
  isStreamed: boolean,
  signal: AbortSignal,
): Promise<void> {
  const { message_id, role, content_ref, source_run_id, committed_at, attachment_refs } = stored
  const raw = await readText(state, content_ref, signal)
  // Only a user's text is taken apart into words, channel and sender. Other roles keep it as it
  // was read.
  const { text, channelProvider, channelSender } = role === 'user' ? userWordsOf(content_ref, raw) : { text: raw }
  const message = newMessage(MESSAGE_TYPES[role], message_id, committed_at, {
    message_id,
    participant_id: stored.participant_id,
    conversation_id: state.conversationId,
    run_id: source_run_id,
    attachment_refs,
    ...everyMember<MessageExtras>()({
      requested_skill_refs: stored.requested_skill_refs,
      project_task_target: stored.project_task_target,
      presentation_template: stored.presentation_template,
    }),
    ...(channelProvider && { channel_provider: channelProvider }),
    ...(channelSender && { channel_sender: channelSender }),
    ...(stored.partial_reason && { partial_reason: stored.partial_reason }),
  })
  message.content = text
  message.files = filesOfAttachments(attachment_refs)
  if (stored.imported_projection_ref) {
    applyImportedProjection(message, await state.contentReader.readJsonContent(stored.imported_projection_ref, signal))
  }
  // Messages of the user and of the system stand for themselves. From here on it's about answers,
  // which are merged into the one of their run.
  if (role !== 'assistant') return void addMessage(state, message)

  // Of an answer without a run, nobody tells the end.
  if (!source_run_id && stored.status !== 'streaming') Object.assign(message, { status: 'completed', streaming: false })
  // This may well be a message that already has content: the one opened for the run, or one that
  // took in an earlier message of the same run.
  const known = messageAt(state.messages, ensureAssistantMessage(state, message_id, source_run_id, committed_at))
  // Taken once, before anything is added, so the thoughts and the text of this message share one
  // place behind what the answer already has.
  const place = { order: orderBehind(known, committed_at), occurredAt: committed_at }
  for (const { checkpoint, content_ref: summary } of stored.reasoning_summaries) {
    // The checkpoint is installed even if the summary turns out blank, because frames may still
    // follow it.
    installOutputCheckpoint(state, checkpoint, summary)
    const reasoning = await readText(state, summary, signal)
    if (!reasoning.trim()) continue
    message.reasoning = (message.reasoning ?? '') + reasoning
    appendOutputReasoning(message, { ...place, outputId: checkpoint.output_id }, reasoning, checkpoint.completed)
  }
  const output = stored.assistant_output
  if (output) installOutputCheckpoint(state, output, content_ref)
  // The text becomes an item only if the message tells of its output, has any text, and its run
  // has no spoken outputs of its own. Otherwise installOutput adds the items.
  if (output && text && !isStreamed) appendOutputText(message, { ...place, outputId: output.output_id }, text)
  mergeRunAssistantMessage(known, message)
  // Where both have a member, the known answer's wins; the stored message only adds what the
  // answer lacks. With a message_id of 'a' on the known answer and 'b' on this one, it stays 'a'.
  known.extra_data = { ...message.extra_data, ...known.extra_data }
}

const MESSAGE_TYPES = { user: 'user', assistant: 'ai', system_notice: 'system' } as const

function installQuestion(
  { interactions }: InstallationState,
  question: ProjectedInteraction,
  signal: AbortSignal,
): Promise<unknown> {
  return interactions.install(
    {
      interactionId: question.interaction_id,
      runId: question.run_id,
      kind: question.kind,
      promptRef: question.prompt_ref,
      responseSchema: question.response_schema_ref,
      requestedAt: question.requested_at,
      expiresAt: question.expires_at,
    },
    signal,
  )
}

async function installOutput(
  state: InstallationState,
  output: ProjectedStreamOutput,
  signal: AbortSignal,
): Promise<void> {
  const { checkpoint, run_id: runId, channel, content_ref, occurred_at: occurredAt } = output
  const { output_id: outputId, completed } = checkpoint
  const text = await readText(state, content_ref, signal)
  // An empty output gets no item, but its checkpoint was installed before, so its first words can
  // still come live.
  if (!text) return
  const message = messageAt(state.messages, ensureAssistantMessage(state, undefined, runId, occurredAt))
  // The place is where the output began in the ledger: one begun at 14 stands before one begun at
  // 20, whichever ended first.
  const place = { outputId, order: Number(output.first_conversation_seq), occurredAt }
  switch (channel) {
    case 'assistant_text':
      return appendOutputText(message, place, text)
    case 'reasoning_summary':
      // White space alone would make an empty thought. Other texts are added untrimmed.
      if (!text.trim()) return
      message.reasoning = (message.reasoning ?? '') + text
      return appendOutputReasoning(message, place, text, completed)
    case 'artifact_content':
      // An output which the note previews take is shown there and gets no artifact item in the
      // answer.
      if (state.notePreviews.consume({ outputId, text, runId, occurredAt, isFinal: completed })) return
      return placeArtifactOutput(message, { output_id: outputId, content: text, final: completed })
    case 'tool_arguments':
    case 'tool_progress':
      // The stored text is the whole output so far, so it is set and not appended.
      outputItem(message, 'tool_call', place).content = text
  }
}

/** From here on the output's frames come live. */
function installOutputCheckpoint(
  { outputStates }: InstallationState,
  { output_id, next_frame_index, next_byte_offset, completed }: OutputCheckpoint,
  { byte_length }: ContentRef,
): void {
  // Frames count from 1, so the next one can't be 0. With 3 frames and 120 bytes stored, the next
  // index is 4 and the next offset 120, which has to equal the length of the stored content; if it
  // didn't, live frames would leave a gap or repeat something.
  const nextFrameIndex = BigInt(next_frame_index)
  // An output may be installed only once. One that comes both among the stream outputs and as the
  // output of a message, or a state that isn't empty, ends the installation here.
  if (nextFrameIndex < 1n || next_byte_offset !== byte_length || outputStates.has(output_id)) {
    throw new Error('Agent Runtime Snapshot Output checkpoint is inconsistent')
  }
  outputStates.set(output_id, { nextFrameIndex, nextByteOffset: BigInt(next_byte_offset), final: completed })
}

function installArtifact(state: InstallationState, artifact: ProjectedArtifact): void {
  const { artifact_id, updated_at, current_content_ref, current_dependency_refs } = artifact
  // The run that presents the artifact goes before the one that changed it last, and that before
  // the one that made it.
  const ownerRun = artifact.presentation_run_id ?? artifact.updated_by_run_id ?? artifact.created_by_run_id
  const images = current_dependency_refs.filter(({ media_type }) => /^image\//i.test(media_type))
  // Without any run there is no answer to hold the artifact. It gets a system message named after
  // it, such as 'artifact_7' for the id '7'.
  const index = ownerRun
    ? ensureAssistantMessage(state, undefined, ownerRun, updated_at)
    : ensureSystemMessage(state, `artifact_${artifact_id}`, updated_at)
  // Only references are placed; unlike the texts of messages, the artifact's content isn't read
  // during the installation. Images among the dependencies are listed as links as well, and
  // without any, the content member is left out.
  placeArtifact(state, index, {
    artifact_id,
    kind: artifact.kind,
    title: artifact.title,
    status: artifact.lifecycle,
    version: artifact.current_version,
    content_ref: current_content_ref,
    dependency_refs: current_dependency_refs,
    ...(ownerRun && { source_run_id: ownerRun }),
    ...(images.length > 0 && { content: { links: { content_refs: images } } }),
    lazy_content_ref: current_content_ref,
    updated_at,
    runtime_owner: 'rust_agent_v1',
  })
}

function readText({ contentReader }: InstallationState, reference: ContentRef, signal: AbortSignal): Promise<string> {
  return contentReader.readTextContent(reference, signal)
}
