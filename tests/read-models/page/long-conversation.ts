/*
 * Plays the server of one long conversation in memory. The constructor fills a projection with
 * questions, texts and tool calls, and `port` serves it along with the contents behind its
 * references. What happens later comes as records: `nextWords` makes one, `add` queues it and
 * wakes the stream that `subscribeRecords` has opened. Making a record doesn't send it, so the
 * caller has to pass it on, in the order of making.
 */
import type { ProductConversation } from '@quillstead/types/conversations'
import type { ProductLedgerRecord } from '@quillstead/types/ledger-records'
import type { AgentRuntimeProductPort } from '@quillstead/types/product-port'
import type { ContentRef } from '@quillstead/types/product-record'
import type { ProductProjection, ProductReadBootstrap } from '@quillstead/types/projection'
import {
  anId,
  Contents,
  CONVERSATION_ID,
  cursorAt,
  Ledger,
  timeAt,
} from '../../../renderer/conversation/ledger/records.fixture.ts'

const SCHEMA = { schema_version: 'quillstead.product.agent.v1' } as const
const CALLS_PER_ANSWER = 8
const [USER, AGENT] = [anId(1), anId(2)]

/** Answers with texts and tool calls in turn. The last one still goes on, and grows by hand. */
export class LongConversation {
  /**
   * What a reader of the whole conversation has to fetch. An answer adds 26: its question, 9
   * texts, and request and result of 8 calls.
   */
  readonly references = new Set<ContentRef>()
  readonly #contents = new Contents()
  readonly #contentDelayMs: number
  readonly #projection: ProductProjection
  readonly #ledger = new Ledger()
  readonly #lastRun: string
  #frames = 0
  #bytes = 0
  #waiting: ProductLedgerRecord[] = []
  /**
   * Does nothing until a stream waits. Records added before that stay in the queue for it.
   */
  #wake = () => {}

  constructor(answers: number, contentDelayMs = 0) {
    this.#contentDelayMs = contentDelayMs
    // The run of the answer still going on: of 3 answers, numbered 0 to 2, it is 100,002, as
    // `#addAnswer` counts. There must be at least one answer, or this names a run that doesn't
    // exist.
    this.#lastRun = anId(100_000 + answers - 1)
    this.#projection = {
      ...SCHEMA,
      projection_schema_version: 'quillstead.conversation-projection-snapshot.v3',
      snapshot_id: anId(3),
      tenant_id: anId(4),
      conversation_id: CONVERSATION_ID,
      home_epoch: '1',
      through_conversation_seq: '0',
      snapshot_cursor: cursorAt(0),
      messages: [],
      tool_timeline: [],
      context_compactions: [],
      pending_interactions: [],
      activities: [],
      runs: [],
      active_runs: [],
      artifacts: [],
      stream_outputs: [],
      content_manifest: [],
      checksum: '',
      created_at: timeAt(0),
    }
    for (let answer = 0; answer < answers; answer++) this.#addAnswer(answer, answer < answers - 1)
  }

  /** Brings these to whoever listens. */
  add(...records: ProductLedgerRecord[]): void {
    this.#waiting = [...this.#waiting, ...records]
    this.#wake()
  }

  /** Some words more of the last answer. */
  nextWords(): ProductLedgerRecord {
    const text = 'a few words more, '
    const frame = this.#ledger.frame({
      output_id: 'growing',
      message_id: 'growing',
      inline_utf8: text,
      frame_index: String(this.#frames++),
      byte_offset_start: String(this.#bytes),
    })
    // Length and bytes are the same as long as the text is ASCII. With 18 a call, the frames 0, 1
    // and 2 start at 0, 18 and 36. A frame that is made but never added leaves a gap.
    this.#bytes += text.length
    return { ...frame, tenant_id: anId(4), run_id: this.#lastRun }
  }

  /**
   * Offers these three methods and no others, whatever the cast says: a reader that calls another
   * one fails.
   */
  readonly port = {
    getConversationReadBootstrap: (): Promise<ProductReadBootstrap> =>
      Promise.resolve({
        ...SCHEMA,
        projection: this.#projection,
        authority_snapshot_id: anId(3),
        head_cursor: cursorAt(0),
        has_older: false,
        conversation: this.#view(),
        observed_head_cursor: cursorAt(0),
      }),
    readContent: async (reference: ContentRef) => {
      // No timer at all for 0, as even the shortest would put off the answer. Reads begun together
      // also wait together.
      if (this.#contentDelayMs > 0) await new Promise((resolve) => setTimeout(resolve, this.#contentDelayMs))
      return this.#contents.readContent(reference)
    },
    // Neither conversation nor cursor matters: a stream gives what is queued, and repeats nothing
    // that was taken before.
    subscribeRecords: (_id: string, _cursor: string, signal: AbortSignal) => this.#stream(signal),
  } as Partial<AgentRuntimeProductPort> as AgentRuntimeProductPort

  /**
   * Made for one listener at a time: there is one queue, which is emptied by whoever reads it, and
   * one `#wake`.
   */
  async *#stream(signal: AbortSignal): AsyncGenerator<ProductLedgerRecord> {
    // Otherwise a stream waiting for records would never notice the abort.
    signal.addEventListener('abort', () => this.#wake())
    while (!signal.aborted) {
      const records = this.#waiting
      // Emptied before the first record goes out, so that what is added while the listener works
      // lands in the next round.
      this.#waiting = []
      yield* records
      // Looks again, because records may have come during the round, and their wake-up call found
      // nobody waiting. Nothing can come between this look and the new `#wake`: both happen in one
      // go.
      if (this.#waiting.length === 0) await new Promise<void>((resolve) => (this.#wake = resolve))
    }
  }

  #addAnswer(number: number, hasEnded: boolean): void {
    // Runs count from 100,000 and activities from 200,000, which keeps them apart for up to
    // 100,000 answers.
    const [run_id, activity_id] = [anId(100_000 + number), anId(200_000 + number)]
    const { messages, runs, active_runs, activities, tool_timeline, stream_outputs } = this.#projection
    // Spreading `false` adds nothing, so what still goes on has no `finished_at` at all.
    const times = { started_at: timeAt(number), ...(hasEnded && { finished_at: timeAt(number) }) }
    const identity = { activity_id, root_activity_id: activity_id, policy_snapshot_ref: 'any' }
    activities.push({ ...identity, kind: 'chat', status: hasEnded ? 'completed' : 'active', ...times })
    const status = hasEnded ? 'completed' : 'running'
    runs.push({ run_id, activity_id, executor_participant_id: AGENT, status, admitted_at: timeAt(number), ...times })
    if (!hasEnded) active_runs.push(runs.at(-1)!)
    messages.push({
      message_id: `question ${number}`,
      participant_id: USER,
      role: 'user',
      content_ref: this.#refer(`Question ${number}`),
      reasoning_summaries: [],
      status: 'committed',
      source_run_id: run_id,
      committed_at: timeAt(number),
      attachment_refs: [],
      requested_skill_refs: [],
    })
    // One round more than there are calls, so that an answer begins and ends with a text. In
    // answer 3 the texts stand at 300, 302 up to 316, the calls between them at 301 up to 315, and
    // the next answer begins at 400.
    for (let part = 0; part <= CALLS_PER_ANSWER; part++) {
      const [output_id, place] = [`text ${number} ${part}`, number * 100 + part * 2]
      const content_ref = this.#refer(`Part ${part} of answer ${number}, `.repeat(20))
      // One frame that covers the whole content. This holds for the last answer too: what grows
      // there is an output of its own, `growing`.
      const progress = { next_frame_index: '1', next_byte_offset: content_ref.byte_length, completed: true }
      stream_outputs.push({
        checkpoint: { output_id, ...progress },
        message_id: `answer ${number}`,
        run_id,
        channel: 'assistant_text',
        content_ref,
        first_conversation_seq: String(place),
        occurred_at: timeAt(number),
      })
      if (part === CALLS_PER_ANSWER) continue
      tool_timeline.push({
        invocation_id: `call ${number} ${part}`,
        run_id,
        tool_call_id: `call ${number} ${part}`,
        tool_ref: 'web.fetch@1',
        status: 'completed',
        request_ref: this.#refer({ url: `https://${number}.test/${part}` }),
        result_ref: this.#refer({ text: `Page ${number}, ${part}` }),
        requested_conversation_seq: String(place + 1),
        requested_at: timeAt(number),
        finished_at: timeAt(number),
        output_artifact_ids: [],
      })
    }
  }

  /**
   * Contents are to be made through here, or `references` would lack them.
   */
  #refer(content: string | object): ContentRef {
    const reference = this.#contents.refer(content)
    this.references.add(reference)
    return reference
  }

  #view(): ProductConversation {
    const joined_at = timeAt(0)
    return {
      ...SCHEMA,
      tenant_id: anId(4),
      conversation_id: CONVERSATION_ID,
      kind: 'direct',
      title: 'Long',
      lifecycle: 'active',
      home_epoch: '1',
      latest_cursor: cursorAt(0),
      active_activity_ids: [],
      active_run_ids: [],
      execution_owner_participant_id: AGENT,
      participants: [
        { participant_id: USER, kind: 'user', display_name: 'Ada', joined_at },
        { participant_id: AGENT, kind: 'agent', display_name: 'Assistant', joined_at },
      ],
      context_branches: [],
      created_at: joined_at,
      updated_at: joined_at,
    }
  }
}
