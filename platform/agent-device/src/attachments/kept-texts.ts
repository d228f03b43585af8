import { createHash } from 'node:crypto'
import { createTurns } from '@quillstead/desktop-host-storage/turns'
import { unlessAborted } from '@quillstead/desktop-host-storage/unless-aborted'
import type { ContentStore } from '../content/content-store.ts'
import type { RunJournal } from '../ledger/run-journal.ts'
import { readInProcess } from './attachment-process.ts'
import type { DocumentKind, DocumentText } from './document.ts'
import type { AttachmentRequest } from './read-attachment.ts'

/** What is in documents and pictures. Each file is read once, wherever it comes from: the outcome is kept. */
export interface KeptTexts {
  /** An aborted signal ends the waiting. The reading goes on, for the next who asks. */
  document(bytes: Uint8Array, kind: DocumentKind, signal?: AbortSignal): Promise<DocumentText | Unreadable>
  picture(bytes: Uint8Array, signal?: AbortSignal): Promise<PictureForModels | Unreadable>
}

export interface PictureForModels {
  /** What it really is. */
  mediaType: string
  width: number
  height: number
  /** In place of a picture that is too large for them. */
  smaller?: { read(): Promise<Uint8Array> }
}

export interface Unreadable {
  /** Why, in a sentence for the user and the model. */
  error: string
}

export function createKeptTexts(
  contents: ContentStore,
  notes: Pick<RunJournal, 'keep' | 'kept'>,
  program: string,
): KeptTexts {
  /** One process at a time: each may take much memory. */
  const takeTurn = createTurns()
  /** Files that couldn't be read to their end. Another process of the device may try again. */
  const givenUp = new Map<string, Outcome>()

  async function readOnce(bytes: Uint8Array, name: string, request: AttachmentRequest): Promise<Outcome> {
    const file = `file:${createHash('sha256').update(bytes).digest('hex')}`
    const known = (): Outcome | undefined => {
      const outcome = notes.kept(file).get(name)
      return outcome === undefined ? givenUp.get(file) : (JSON.parse(outcome) as Outcome)
    }
    const outcome = known()
    if (outcome) return outcome
    return takeTurn(async () => {
      const kept = known()
      if (kept) return kept
      const { reply, content, isDone } = await readInProcess(program, request, bytes)
      const type = reply.picture?.mediaType ?? 'text/plain'
      const stored = content.length > 0 ? await contents.receive(content, type) : undefined
      const found = { ...reply, content: stored?.contentId!.value }
      if (isDone) notes.keep(file, name, JSON.stringify(found))
      else givenUp.set(file, found)
      return found
    })
  }

  return {
    async document(bytes, kind, signal) {
      const reading = readOnce(bytes, 'text', { document: kind })
      const { error, content, extent = '' } = await unlessAborted(signal, reading)
      if (error !== undefined) return { error }
      return { text: content ? Buffer.from(await contents.read(contents.byId(content))).toString() : '', extent }
    },

    async picture(bytes, signal) {
      const reading = readOnce(bytes, 'picture', { picture: true })
      const { error = 'The picture is damaged.', content, picture } = await unlessAborted(signal, reading)
      if (!picture) return { error }
      return content ? { ...picture, smaller: { read: () => contents.read(contents.byId(content)) } } : picture
    },
  }
}

interface Outcome {
  error?: string
  extent?: string
  picture?: Omit<PictureForModels, 'smaller'>
  /** The id of what was read. Nothing where there is no text, or the picture can stay as it is. */
  content?: string
}
