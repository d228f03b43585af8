/*
 * Takes the streamed pieces of an output, checks that they follow each other without a gap, and
 * adds their text to the assistant message where it belongs. The projector keeps a state per
 * output id with the next index and byte offset; it moves on once a piece's text is read and
 * measured, and only then is the text shown by channel. Since reading may wait between the check
 * and that step, the pieces of one output have to be applied one after another. The answer tells
 * which message changed, or is empty when nothing shows.
 */
import type { OutputChannel, ProductLedgerRecord, ProductOutputFrame } from '@quillstead/types/ledger-records'
import { textOrEmpty } from '@quillstead/types/untested-values'
import { utf8Length } from '@quillstead/types/utf8'
import type { LedgerMessage } from './ledger-message.ts'
import { generatingNotePresentation } from './note-presentations.ts'
import type { LedgerProjectionChange, LedgerProjectionHost, OutputFrameState } from './projection-types.ts'
import {
  appendOutputReasoning,
  appendOutputText,
  changeAt,
  finishOutputReasoning,
  messageAt,
  outputItem,
  type OutputPlace,
  placeArtifactOutput,
} from './stream-items.ts'

/** Adds a piece of an output to where it shows. No piece may be missing, come twice or come too early. */
export async function applyOutputFrame(
  projector: LedgerProjectionHost,
  record: ProductLedgerRecord,
  frame: ProductOutputFrame,
  signal: AbortSignal,
): Promise<LedgerProjectionChange> {
  // An output that isn't known yet must begin with frame 0 at byte 0. After a first frame with
  // 'Tea', bytes 0 to 3, the next must have index 1 and start at 3.
  const state = projector.outputStates.get(frame.output_id) ?? NEW_OUTPUT
  const start = BigInt(frame.byte_offset_start)
  const end = BigInt(frame.byte_offset_end)
  if (state.final || BigInt(frame.frame_index) !== state.nextFrameIndex || start !== state.nextByteOffset) {
    throw new Error('Agent Runtime Output Frame sequence is not contiguous')
  }
  // Read before the state moves on: when reading fails, the same frame can be applied again.
  const text = await textOfFrame(projector, frame, signal)
  // Offsets count UTF-8 bytes, not characters: '茶' has length 1 but fills 3 bytes.
  if (BigInt(utf8Length(text)) !== end - start) {
    throw new Error('Agent Runtime Output Frame byte range does not match its content')
  }

  const nextFrameIndex = state.nextFrameIndex + 1n
  // Set before anything is shown, so that frames of private runs count too and their successors
  // still fit.
  projector.outputStates.set(frame.output_id, { nextFrameIndex, nextByteOffset: end, final: frame.final_for_output })
  // A first frame that is also the last and has no text would otherwise create a message with
  // nothing in it. An empty last frame after others does go on, since it may have to close the
  // reasoning.
  const isEmptyOutput = nextFrameIndex === 1n && end === 0n && frame.final_for_output
  return isEmptyOutput || projector.isPrivateModelRun(record.run_id) ? {} : showText(projector, record, frame, text)
}

/** What the agent says itself, aloud or in its thoughts. */
export const SPOKEN_CHANNELS: ReadonlySet<OutputChannel> = new Set(['assistant_text', 'reasoning_summary'])

const NEW_OUTPUT: OutputFrameState = { nextFrameIndex: 0n, nextByteOffset: 0n, final: false }

async function textOfFrame(
  { contentReader }: LedgerProjectionHost,
  { inline_utf8 = '', content_ref }: ProductOutputFrame,
  signal: AbortSignal,
): Promise<string> {
  // Inline text wins over a reference. With neither, the piece is empty, which is valid if its
  // byte range is empty too.
  return inline_utf8 || !content_ref ? inline_utf8 : contentReader.readTextContent(content_ref, signal)
}

function showText(
  projector: LedgerProjectionHost,
  record: ProductLedgerRecord,
  frame: ProductOutputFrame,
  text: string,
): LedgerProjectionChange {
  const { run_id: runId, occurred_at: occurredAt } = record
  const { output_id: outputId, message_id, channel, final_for_output: isFinal } = frame
  // What tools write passes, and so does the name that it brings.
  const name = SPOKEN_CHANNELS.has(channel) || !runId ? message_id : undefined
  const messageIndex = projector.ensureAssistantMessage(name, runId, occurredAt)
  const message = messageAt(projector.messages, messageIndex)
  const place: OutputPlace = { outputId, order: Number(record.conversation_seq), occurredAt }
  message.updatedAt = Date.parse(occurredAt)

  switch (channel) {
    case 'assistant_text':
      message.content = textOrEmpty(message.content) + text
      if (text) appendOutputText(message, place, text)
      // White space is added to the text but not reported as a response: '\n' alone doesn't count
      // as the agent having spoken.
      return { messageIndex, ...(text.trim() && { responseText: true }) }
    case 'reasoning_summary':
      if (text) {
        message.reasoning = (message.reasoning ?? '') + text
        appendOutputReasoning(message, place, text, isFinal)
      } else if (isFinal) {
        // The end may come without text, and the reasoning item still has to be closed.
        finishOutputReasoning(message, outputId)
      }
      return { messageIndex }
    case 'tool_arguments':
    case 'tool_progress': {
      const item = outputItem(message, 'tool_call', place)
      item.content = (item.content ?? '') + text
      return { messageIndex }
    }
    case 'artifact_content': {
      // Gets the text first, as it may be part of a note. Its entry can stand in another message
      // than the one found above, so the change names the preview's own index.
      const preview = projector.notePreviews.consume({ outputId, text, runId, occurredAt, isFinal })
      if (preview) {
        return changeAt(preview.messageIndex, generatingNotePresentation(preview.entry, preview.content, occurredAt))
      }
      // Not a note: the whole text so far is put in place again, with this piece at its end.
      const content = artifactTextOf(message, outputId) + text
      placeArtifactOutput(message, { output_id: outputId, content, final: isFinal })
      return { messageIndex }
    }
  }
}

function artifactTextOf({ artifacts }: LedgerMessage, outputId: string): string {
  return textOrEmpty(artifacts?.find(({ output_id }) => output_id === outputId)?.content)
}
