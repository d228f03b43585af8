import { createHash } from 'node:crypto'
import { createTurns } from '@quillstead/desktop-host-storage/turns'
import { unlessAborted } from '@quillstead/desktop-host-storage/unless-aborted'
import { readInProcess } from '../attachments/attachment-process.ts'
import type { DocumentKind, DocumentText } from '../attachments/document.ts'
import type { AttachmentRequest } from '../attachments/read-attachment.ts'
import type { ContentStore } from '../content/content-store.ts'
import type { RunJournal } from '../ledger/run-journal.ts'
import { UNKNOWN_TYPE } from './file-contents.ts'

/** What is in documents and pictures. Each file is read once, wherever it comes from: the outcome is kept. */
export interface KeptTexts {
  /** An aborted signal ends the waiting. The reading goes on, for the next who asks. */
  document(bytes: Uint8Array, kind: DocumentKind, signal?: AbortSignal): Promise<DocumentText | Unreadable>
  picture(bytes: Uint8Array, signal?: AbortSignal): Promise<PictureForModels | Unreadable>
}

/** What the agent has made documents of. Reading one gives that back, so nothing is lost when it is written anew. */
export interface DocumentSources {
  enterSource(document: Uint8Array, source: DocumentSource): Promise<void>
  /** Null for a document that somebody else has saved since, or all along. */
  sourceOf(document: Uint8Array): Promise<DocumentSource | null>
}

export interface DocumentSource {
  text: string
  /** The files that the text names, such as pictures: they may be gone by now. */
  named: ReadonlyMap<string, Uint8Array>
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

const SIDE_BY_SIDE = 3

export function createKeptTexts(
  contents: ContentStore,
  notes: Pick<RunJournal, 'keep' | 'kept'>,
  program: string,
): KeptTexts & DocumentSources {
  /** A few processes at a time: each may take much memory. The same file always has the same place. */
  const places = Array.from({ length: SIDE_BY_SIDE }, createTurns)
  /** Files that couldn't be read to their end. Another process of the device may try again. */
  const givenUp = new Map<string, Outcome>()

  const read = (content: string): Promise<Uint8Array> => contents.read(contents.byId(content))

  async function keepContent(bytes: Uint8Array, type: string): Promise<string> {
    return (await contents.receive(bytes, type)).contentId!.value
  }

  async function readOnce(bytes: Uint8Array, name: string, request: AttachmentRequest): Promise<Outcome> {
    const file = noteOwnerOf(bytes)
    const takeTurn = places[Number.parseInt(file.slice(-4), 16) % SIDE_BY_SIDE]!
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
      const stored = content.length > 0 ? await keepContent(content, type) : undefined
      const found = { ...reply, content: stored }
      if (isDone) notes.keep(file, name, JSON.stringify(found))
      else givenUp.set(file, found)
      return found
    })
  }

  return {
    async document(bytes, kind, signal) {
      // What older versions kept of a PDF lacks the entries of its forms.
      const reading = readOnce(bytes, kind === 'pdf' ? 'pdf-text' : 'text', { document: kind })
      const { error, content, extent = '' } = await unlessAborted(signal, reading)
      if (error !== undefined) return { error }
      return { text: content ? Buffer.from(await read(content)).toString() : '', extent }
    },

    async picture(bytes, signal) {
      const reading = readOnce(bytes, 'picture', { picture: true })
      const { error = 'The picture is damaged.', content, picture } = await unlessAborted(signal, reading)
      if (!picture) return { error }
      return content ? { ...picture, smaller: { read: () => read(content) } } : picture
    },

    async enterSource(document, { text, named }) {
      const content = await keepContent(Buffer.from(text), 'text/plain')
      const files: KeptSource = []
      for (const [name, bytes] of named) files.push([name, await keepContent(bytes, UNKNOWN_TYPE)])
      const file = noteOwnerOf(document)
      const extent = `${text.split('\n').length} lines`
      notes.keep(file, 'text', JSON.stringify({ content, extent } satisfies Outcome))
      notes.keep(file, 'source', JSON.stringify(files))
    },

    async sourceOf(document) {
      const kept = notes.kept(noteOwnerOf(document))
      const files = kept.get('source')
      if (files === undefined) return null
      const { content } = JSON.parse(kept.get('text')!) as Outcome
      const named = new Map<string, Uint8Array>()
      for (const [name, id] of JSON.parse(files) as KeptSource) named.set(name, await read(id))
      return { text: Buffer.from(await read(content!)).toString(), named }
    },
  }
}

function noteOwnerOf(file: Uint8Array): string {
  return `file:${createHash('sha256').update(file).digest('hex')}`
}

/** Names, and the ids of what they stood for. */
type KeptSource = [name: string, content: string][]

interface Outcome {
  error?: string
  extent?: string
  picture?: Omit<PictureForModels, 'smaller'>
  /** The id of what was read. Nothing where there is no text, or the picture can stay as it is. */
  content?: string
}
