import { randomUUID } from 'node:crypto'
import { OutputChannel } from '@quillstead/agent-protocol/records'
import type { OutputWriter, RunJournal, RunSheet } from '../ledger/run-journal.ts'
import { createNotePreviews } from './note-preview.ts'
import type { ReplyPart } from './providers/model-format.ts'

/** What the user sees of an answer while it comes. */
export interface Speech {
  messageId: string
  say(part: ReplyPart): void
  /** Whether the user has read something that can't be taken back. */
  hasText(): boolean
  /** What was said stands, and the next answer goes on with it. */
  goOn(): void
  end(): void
  /** Of the call at this place in the answer. */
  invocationId(call: number): string
}

const CHANNELS = { text: OutputChannel.ASSISTANT_TEXT, reasoning: OutputChannel.REASONING_SUMMARY }

/** Thoughts and text each have outputs of their own, in the order in which they come. */
export function createSpeech(journal: RunJournal, { runId, features }: RunSheet, modelInvocationId: string): Speech {
  const messageId = randomUUID()
  const notes = createNotePreviews(journal, { runId, messageId, modelInvocationId })
  let output: { kind: ReplyPart['kind']; writer: OutputWriter } | null = null
  let hasText = false

  return {
    messageId,
    say(part) {
      if (part.kind === 'arguments') return notes.take(part)
      const { kind, text } = part
      if (kind === 'reasoning' && !features.reasoningSummary) return
      if (output?.kind !== kind) {
        output?.writer.end()
        const channel = CHANNELS[kind]
        output = { kind, writer: journal.openOutput(runId, { channel, messageId, outputId: randomUUID() }) }
      }
      output.writer.write(text)
      hasText ||= kind === 'text'
    },
    hasText: () => hasText || notes.hasShown(),
    goOn: () => void (hasText = false),
    end() {
      output?.writer.end()
      notes.finish()
    },
    invocationId: notes.invocationId,
  }
}
