/*
 * Rebuilds the state of a conversation in memory and hands it out as plain objects that can be
 * compared. install fills the maps from a snapshot, and apply then changes them by one ledger
 * record at a time, with separate paths for output frames and domain events; view, artifacts and
 * messages read the result. The maps refer to one another by run, message and invocation ids,
 * which is how a retraction finds what to drop. Records have to come in ledger order, each awaited
 * before the next.
 */
import { normalizeRuntimeFailureInfo } from '@quillstead/agent-runtime-product-client/runtime-failure'
import type { ProductDomainEvent, ProductLedgerRecord, ProductOutputFrame } from '@quillstead/types/ledger-records'
import type { ContentRef } from '@quillstead/types/product-record'
import type { ProductProjection } from '@quillstead/types/projection'

/** Reads the text of a content. */
export type ReadText = (reference: ContentRef) => Promise<string>

/**
 * Makes of a conversation what a page makes of it: from a snapshot, or from nothing, and then record by record. Written
 * apart from the device's own fold, so that the two can be compared.
 */
export class WatchingPage {
  readonly #runs = new Map<string, Record<string, unknown>>()
  readonly #activities = new Map<string, { status: string; finished_at?: string; origin?: string }>()
  readonly #calls = new Map<string, { run: string; status: string; result?: string; made: readonly string[] }>()
  /** The versions of each artifact, the current one last. */
  readonly #artifacts = new Map<string, { title: string; versions: ArtifactVersion[] }>()
  readonly #compactions = new Map<string, { run: string; status: string }>()
  /**
   * From interaction id to run id, with entries only for questions that are still open.
   */
  readonly #questions = new Map<string, string>()
  /**
   * The order of insertion counts, as #spokenText joins the texts in it. Setting an existing key
   * again keeps its position.
   */
  readonly #outputs = new Map<string, Output>()
  readonly #userTexts = new Map<string, { run: string; text: string }>()
  /** Where each message stands: behind the record that made it whole, or else began it. */
  readonly #places = new Map<string, number>()
  readonly #readText: ReadText

  constructor(readText: ReadText) {
    this.#readText = readText
  }

  /**
   * Expects an empty page, as it adds to the maps without clearing them. Outputs go in before
   * messages because each agent message is checked against the text of its outputs.
   */
  async install(projection: ProductProjection): Promise<void> {
    // Copied, since later events change the run in place and would otherwise alter the snapshot.
    for (const run of projection.runs) this.#runs.set(run.run_id, { ...run })
    for (const { activity_id, status, finished_at, delegation_origin } of projection.activities) {
      this.#activities.set(activity_id, { status, finished_at, origin: delegation_origin?.parent_invocation_id })
    }
    for (const { invocation_id, run_id: run, status, result_ref, output_artifact_ids } of projection.tool_timeline) {
      this.#calls.set(invocation_id, { run, status, result: result_ref?.sha256, made: output_artifact_ids })
    }
    for (const {
      artifact_id,
      title,
      current_version,
      updated_by_run_id,
      current_content_ref,
    } of projection.artifacts) {
      const current = { version: current_version, run: updated_by_run_id!, content: current_content_ref.sha256 }
      this.#artifacts.set(artifact_id, { title, versions: [current] })
    }
    for (const { invocation_id, run_id: run, status } of projection.context_compactions) {
      this.#compactions.set(invocation_id, { run, status })
    }
    for (const { interaction_id, run_id } of projection.pending_interactions) {
      this.#questions.set(interaction_id, run_id)
    }
    for (const output of projection.stream_outputs) {
      const { output_id, next_frame_index, next_byte_offset, completed } = output.checkpoint
      const text = await this.#readText(output.content_ref)
      // With a checkpoint short of the end, the byte offset of the next frame would disagree with
      // the text loaded here.
      if (next_byte_offset !== output.content_ref.byte_length) throw new Error('The checkpoint is not at the end')
      this.#outputs.set(output_id, {
        run: output.run_id,
        message: output.message_id!,
        channel: output.channel,
        text,
        frames: Number(next_frame_index),
        isDone: completed,
      })
    }
    // Snapshot messages get negative places: three of them stand at -3, -2 and -1, so a record
    // with a sequence from 0 up sorts behind them.
    for (const [index, message] of projection.messages.entries()) {
      // In front of all that comes later.
      this.#places.set(message.message_id, index - projection.messages.length)
      const text = await this.#readText(message.content_ref)
      if (message.role === 'user') this.#userTexts.set(message.message_id, { run: message.source_run_id!, text })
      else if (text !== this.#spokenText(message.message_id)) throw new Error('A message differs from its outputs')
    }
  }

  /**
   * Some events wait for a text before they change the maps, so overlapping calls could take
   * effect out of order.
   */
  async apply(record: ProductLedgerRecord): Promise<void> {
    if (record.payload.kind === 'output_frame') this.#applyFrame(record, record.payload)
    else await this.#applyEvent(record, record.payload)
  }

  /** Everything that the user can see, but for the order of messages. */
  view(): object {
    const isOpen = (run: string): boolean => !this.#runs.get(run)?.finished_at
    // Spoken channels stay after the run has ended. Other output shows only while its run is open
    // and, if its id is that of a call, while the call is open too: it disappears when the call
    // completes, even though the run goes on.
    const outputs = [...this.#outputs].filter(([id, { run, channel }]) => {
      const call = this.#calls.get(id)
      return SPOKEN.has(channel) || (isOpen(run) && (!call || OPEN_CALL.has(call.status)))
    })
    return {
      runs: Object.fromEntries(this.#runs),
      activities: Object.fromEntries(this.#activities),
      calls: Object.fromEntries(this.#calls),
      compactions: Object.fromEntries(this.#compactions),
      questions: Object.fromEntries(this.#questions),
      outputs: Object.fromEntries(outputs),
      userTexts: Object.fromEntries(this.#userTexts),
    }
  }

  /**
   * What there is of the agent's work. Who came later doesn't know earlier versions, and so not what is left when the
   * current one is taken back.
   */
  artifacts(): object {
    const shown = [...this.#artifacts].map(([id, { title, versions }]) => [id, { title, ...versions.at(-1) }])
    return Object.fromEntries(shown)
  }

  /** The messages in order, by their ids, and whether they still stream. */
  messages(): [string, boolean][] {
    return [...this.#places]
      .sort(([, one], [, other]) => one - other)
      .map(([id]) => {
        // A user message has no output and so doesn't count as streaming. An agent message streams
        // until its run has a finished_at; being committed doesn't end that.
        const output = [...this.#outputs.values()].find(({ message }) => message === id)
        return [id, output !== undefined && !this.#runs.get(output.run)?.finished_at]
      })
  }

  /** With everything that it has brought. */
  #remove(run: string): void {
    // The run has to be read before the next line deletes it, as it leads to the activity.
    this.#activities.delete(String(this.#runs.get(run)?.activity_id))
    this.#runs.delete(run)
    for (const [message, { run: of }] of this.#userTexts) {
      if (of === run) [this.#userTexts, this.#places].forEach((each) => each.delete(message))
    }
    // Outputs carry the message id, so the place of a message that has only begun to stream is
    // found as well, without a commit.
    for (const [output, { run: of, message }] of this.#outputs) {
      if (of !== run) continue
      this.#outputs.delete(output)
      this.#places.delete(message)
    }
    // Dropping this run's versions makes the latest remaining one current again. With versions
    // from runs A, B and A, removing A leaves the one from B.
    for (const [id, artifact] of this.#artifacts) {
      artifact.versions = artifact.versions.filter((version) => version.run !== run)
      if (artifact.versions.length === 0) this.#artifacts.delete(id)
    }
    for (const each of [this.#calls, this.#compactions]) {
      for (const [invocation, { run: of }] of each) if (of === run) each.delete(invocation)
    }
  }

  #spokenText(messageId: string): string {
    return [...this.#outputs.values()]
      .filter(({ message, channel }) => message === messageId && channel === 'assistant_text')
      .map(({ text }) => text)
      .join('')
  }

  #applyFrame(record: ProductLedgerRecord, frame: ProductOutputFrame): void {
    // A new output takes its run, message and channel from the first frame. It enters the map only
    // after the check below, so a first frame that doesn't fit leaves nothing behind.
    const output = this.#outputs.get(frame.output_id) ?? {
      run: record.run_id!,
      message: frame.message_id!,
      channel: frame.channel,
      text: '',
      frames: 0,
      isDone: false,
    }
    // Offsets count UTF-8 bytes, not characters. With 'né' held from frame 0, the length is 2 but
    // the bytes are 3, so the next frame needs index 1 and start 3; if it adds 'e', its end is 4.
    const start = Buffer.byteLength(output.text)
    const text = frame.inline_utf8 ?? ''
    // Index and offsets arrive as decimal strings, so the counts are turned into strings to
    // compare. A repeated frame, a gap and a frame after the final one all fail here.
    const follows =
      !output.isDone &&
      frame.frame_index === String(output.frames) &&
      frame.byte_offset_start === String(start) &&
      frame.byte_offset_end === String(start + Buffer.byteLength(text))
    if (!follows) throw new Error('Agent Runtime Output Frame sequence is not contiguous')
    output.text += text
    output.frames += 1
    output.isDone = frame.final_for_output
    this.#outputs.set(frame.output_id, output)
    // The first visible text places the message, and later frames leave it there. Empty frames and
    // reasoning don't count.
    if (frame.channel === 'assistant_text' && text !== '' && !this.#places.has(output.message)) {
      this.#places.set(output.message, Number(record.conversation_seq))
    }
  }

  async #applyEvent(record: ProductLedgerRecord, { event_type, data }: ProductDomainEvent): Promise<void> {
    const { activity_id = '', run_id = '', occurred_at, participant_id } = record
    const run = this.#runs.get(run_id)
    // Moves an open run to its next state, and throws for one that is unknown or has ended. The
    // wait fields go first, so a resumed run keeps no trace of its wait, and a new wait shows only
    // its own fields.
    const progress = (state: object): void => {
      if (!run || run.finished_at) throw new Error(`${event_type} has no open run`)
      for (const field of WAIT_FIELDS) delete run[field]
      Object.assign(run, state)
    }
    const failure = () => ({
      error: normalizeRuntimeFailureInfo(data.error),
      ledger_record_id: record.record_id,
      correlation_id: record.correlation_id,
      conversation_sequence: record.conversation_seq,
    })

    switch (event_type) {
      case 'message_accepted':
        this.#userTexts.set(id(data.message_id), {
          run: run_id,
          text: await this.#readText(contentOf(data.content_ref)),
        })
        this.#places.set(id(data.message_id), Number(record.conversation_seq))
        break
      case 'message_committed':
      case 'message_partially_committed': {
        const text = await this.#readText(contentOf(data.content_ref))
        // The committed text must equal what the frames have spelled out, so all text frames of
        // the message have to come before this event.
        if (text !== this.#spokenText(id(data.message_id))) throw new Error('A message differs from its outputs')
        // Overwrites the place that the first frame gave: a message begun at 12 and committed at
        // 20 moves behind one that stands at 15.
        this.#places.set(id(data.message_id), Number(record.conversation_seq))
        break
      }
      case 'message_retracted':
        this.#remove(id(data.source_run_id))
        break
      case 'activity_started':
        this.#activities.set(activity_id, { status: 'active' })
        break
      case 'delegation_context_projected':
        this.#activities.get(activity_id)!.origin = id(data.parent_invocation_id)
        break
      case 'activity_completed':
      case 'activity_failed':
      case 'activity_cancelled':
        // 'activity_completed' loses nine characters and leaves 'completed'. The activity must be
        // known already, or Object.assign throws.
        Object.assign(this.#activities.get(activity_id)!, {
          status: event_type.slice('activity_'.length),
          finished_at: occurred_at,
        })
        break
      case 'run_admitted':
        this.#runs.set(run_id, {
          run_id,
          activity_id,
          executor_participant_id: participant_id,
          status: 'queued',
          admitted_at: occurred_at,
          parent_run_id: idIfAny(data.parent_run_id),
          delegation_id: idIfAny(data.delegation_id),
          ...(data.retry_source_message_id !== undefined && {
            retry_source_message_id: id(data.retry_source_message_id),
            retry_source_attempt_number: data.retry_source_attempt_number,
          }),
        })
        break
      case 'run_started':
      case 'run_resumed':
        // A resumed run keeps the time of its first start.
        progress({ status: 'running', attempt_number: data.attempt_number, started_at: run?.started_at ?? occurred_at })
        break
      case 'run_waiting':
        progress({
          status: 'waiting',
          wait_reason: word(data.wait_reason, 'RUN_WAIT_REASON_'),
          ...(data.recovery_error_code !== undefined && {
            recovery_error_code: word(data.recovery_error_code, 'ERROR_CODE_'),
          }),
          wait_interaction_id: idIfAny(data.wait_interaction_id),
          wait_invocation_id: idIfAny(data.wait_invocation_id),
          wait_child_activity_id: idIfAny(data.wait_child_activity_id),
          wait_delegation_group_id: idIfAny(data.wait_delegation_group_id),
        })
        break
      case 'run_retry_scheduled':
        // Shares the waiting status with run_waiting. What it adds is listed in WAIT_FIELDS too,
        // so the next progress clears it.
        progress({
          status: 'waiting',
          wait_reason: 'retry_backoff',
          next_attempt_number: data.next_attempt_number,
          retry_not_before: new Date(data.not_before as string).toISOString(),
          retry_failure: failure(),
        })
        break
      case 'run_recovery_requested':
        progress({ status: 'queued' })
        break
      case 'run_cancel_requested':
        progress({ status: 'cancelling' })
        break
      case 'run_completed':
      case 'run_failed':
      case 'run_cancelled':
      case 'run_interrupted':
        // Each question has to be settled by an earlier record, as the end of a run closes none by
        // itself.
        if ([...this.#questions.values()].includes(run_id)) throw new Error('A run has ended with an open question')
        // A compaction that still runs is closed here, while one already resolved keeps its
        // outcome.
        for (const compaction of this.#compactions.values()) {
          if (compaction.run === run_id && compaction.status === 'running') compaction.status = 'interrupted'
        }
        progress({
          status: event_type.slice('run_'.length),
          finished_at: occurred_at,
          ...(event_type === 'run_failed' && { terminal_failure: failure() }),
        })
        break

      case 'context_compaction_started':
        this.#compactions.set(id(data.invocation_id), { run: run_id, status: 'running' })
        break
      case 'context_compaction_resolved':
        // 'CONTEXT_COMPACTION_OUTCOME_FAILED_CONTINUED_UNCOMPRESSED' first becomes
        // 'failed_continued_uncompressed' and then 'failed_continued'.
        this.#compactions.get(id(data.invocation_id))!.status = word(
          data.outcome,
          'CONTEXT_COMPACTION_OUTCOME_',
        ).replace('failed_continued_uncompressed', 'failed_continued')
        break

      case 'tool_invocation_requested':
        this.#calls.set(id(data.invocation_id), { run: run_id, status: 'requested', result: undefined, made: [] })
        break
      case 'artifact_created':
        this.#artifacts.set(id(data.artifact_id), { title: data.title as string, versions: [] })
        break
      case 'artifact_version_committed': {
        const artifact = id(data.artifact_id)
        const { versions } = this.#artifacts.get(artifact)!
        const { sha256: content } = contentOf(data.content_ref)
        // The user's own version goes with the one that they have changed.
        const run = record.run_id ?? versions.at(-1)!.run
        versions.push({ version: data.version as string, run, content })
        if (data.source_invocation_id) this.#calls.get(id(data.source_invocation_id))!.made = [artifact]
        break
      }
      case 'interaction_requested':
        this.#questions.set(id(data.interaction_id), run_id)
        break
      case 'interaction_responded':
      case 'interaction_expired':
      case 'interaction_cancelled':
        // Map.delete answers false for an unknown id, so settling a question twice throws.
        if (!this.#questions.delete(id(data.interaction_id))) throw new Error('No such question is open')
        break
      default: {
        // Event types that are missing from the table are ignored, so they don't break the page.
        const status = CALL_STATES[event_type]
        if (status === undefined) return
        const call = this.#calls.get(id(data.invocation_id))
        // Ended states aren't in OPEN_CALL, so once a call has completed, a second end or a late
        // start throws.
        if (!call || !OPEN_CALL.has(call.status)) throw new Error(`${event_type} has no open call`)
        call.status = status
        const result = data.result_ref ?? data.diagnostic_result_ref
        if (result !== undefined) call.result = contentOf(result).sha256
      }
    }
  }
}

interface ArtifactVersion {
  version: string
  run: string
  content: string
}

interface Output {
  run: string
  message: string
  channel: string
  text: string
  frames: number
  isDone: boolean
}

const SPOKEN = new Set(['assistant_text', 'reasoning_summary'])
/**
 * States from which a call may still move on. They decide both which events are accepted and
 * whether a call's output is still shown.
 */
const OPEN_CALL = new Set(['requested', 'running', 'waiting'])
const CALL_STATES: Record<string, string | undefined> = {
  tool_invocation_waiting_interaction: 'waiting',
  tool_invocation_started: 'running',
  tool_invocation_succeeded: 'completed',
  tool_invocation_failed: 'failed',
  tool_invocation_indeterminate: 'result_unknown',
  tool_invocation_cancelled: 'cancelled',
}
/**
 * Everything that run_waiting and run_retry_scheduled set besides the status. A field added there
 * but left out here would outlive the wait.
 */
const WAIT_FIELDS = [
  'wait_reason',
  'recovery_error_code',
  'wait_interaction_id',
  'wait_invocation_id',
  'wait_child_activity_id',
  'wait_delegation_group_id',
  'next_attempt_number',
  'retry_not_before',
  'retry_failure',
]

/**
 * Ids in event data are wrapped in an object with a value. An absent one throws here, so optional
 * ids go through idIfAny.
 */
function id(value: unknown): string {
  return (value as { value: string }).value
}

function idIfAny(value: unknown): string | undefined {
  return value === undefined ? undefined : id(value)
}

function word(value: unknown, prefix: string): string {
  return (value as string).slice(prefix.length).toLowerCase()
}

/** From the JSON form of the protocol, as events have it. */
function contentOf(value: unknown): ContentRef {
  // Protobuf's JSON form leaves out zero numbers, hence the default for byte_length, and writes
  // bytes as base64, hence the turn to hex.
  const { content_id, media_type, byte_length = '0', sha256 } = value as Record<string, string>
  return {
    content_id: id(content_id),
    media_type: media_type!,
    byte_length,
    sha256: Buffer.from(id(sha256), 'base64').toString('hex'),
  }
}
