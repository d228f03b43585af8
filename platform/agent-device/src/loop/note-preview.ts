import { randomUUID } from 'node:crypto'
import { OutputChannel } from '@quillstead/agent-protocol/records'
import { parse } from 'partial-json'
import type { OutputWriter, RunJournal } from '../ledger/run-journal.ts'
import { NOTE_TOOL } from '../tools/artifacts/note-tool.ts'
import type { ArgumentsPart } from './providers/model-format.ts'

/** Shows notes while a model still writes them: their texts come among the arguments of its calls. */
export interface NotePreviews {
  take(part: ArgumentsPart): void
  /** The model has written all that it wants to. */
  finish(): void
  /** Whether the user has seen something of a note. */
  hasShown(): boolean
  /** By its place in the answer. A note that shows already belongs to its call. */
  invocationId(call: number): string
}

export interface NotePreviewPlace {
  runId: string
  messageId: string
  modelInvocationId: string
}

/** Frames don't come more often. Reading long arguments anew for each piece would take too long. */
const FRAME_MS = 40

export function createNotePreviews(journal: RunJournal, place: NotePreviewPlace): NotePreviews {
  const drafts = new Map<number, Draft>()
  let hasShown = false

  function draftOf(call: number): Draft {
    const draft = drafts.get(call) ?? { invocationId: randomUUID(), written: '', shownAt: 0, shown: 0 }
    drafts.set(call, draft)
    return draft
  }

  function show(draft: Draft): void {
    const { title, content } = readNote(draft.written)
    draft.shownAt = performance.now()
    if (content === undefined || content.length <= draft.shown) return
    const text = content.slice(draft.shown)
    draft.shown = content.length
    if (draft.output) return draft.output.write(text)
    const { invocationId } = draft
    const { runId, messageId, modelInvocationId } = place
    const header = {
      schema: 'quillstead.note-preview.v3',
      // The note will bear the name of its call.
      artifact_id: invocationId,
      tool_invocation_id: invocationId,
      model_invocation_id: modelInvocationId,
      operation: 'create',
      title,
    }
    const channel = OutputChannel.ARTIFACT_CONTENT
    draft.output = journal.openOutput(runId, { channel, messageId, outputId: invocationId, invocationId })
    draft.output.write(`${JSON.stringify(header)}\n${text}`)
    hasShown = true
  }

  return {
    take({ call, tool, text }) {
      if (tool !== NOTE_TOOL) return
      const draft = draftOf(call)
      draft.written += text
      // The first words show at once.
      if (!draft.output || performance.now() - draft.shownAt >= FRAME_MS) show(draft)
    },
    finish: () => drafts.forEach(show),
    hasShown: () => hasShown,
    invocationId: (call) => draftOf(call).invocationId,
  }
}

interface Draft {
  invocationId: string
  /** Of the arguments, as far as they have come. */
  written: string
  shownAt: number
  /** So many characters of the note. */
  shown: number
  output?: OutputWriter
}

/** Whatever the model writes before the text is whole by then. */
function readNote(written: string): { title?: string; content?: string } {
  try {
    const { title, content } = parse(written) as Record<string, unknown>
    return {
      ...(typeof title === 'string' && { title }),
      ...(typeof content === 'string' && { content }),
    }
  } catch {
    return {}
  }
}
