import { createHash } from 'node:crypto'
import { createTurns } from '@quillstead/desktop-host-storage/turns'
import { unlessAborted } from '@quillstead/desktop-host-storage/unless-aborted'
import { readInProcess } from '../attachments/attachment-process.ts'
import type { DocumentKind, DocumentText } from '../attachments/document.ts'
import type { AttachmentReply, AttachmentRequest } from '../attachments/read-attachment.ts'
import type { ContentStore } from '../content/content-store.ts'
import type { RunJournal } from '../ledger/run-journal.ts'
import { UNKNOWN_TYPE } from './file-contents.ts'
import { createReadFiles, type ReadFile } from './read-files.ts'

/** What is in documents and pictures. Each file is read once, wherever it comes from: the outcome is kept. */
export interface KeptTexts {
  /** An aborted signal ends the waiting. The reading goes on, for the next who asks. */
  document(bytes: Uint8Array, kind: DocumentKind, signal?: AbortSignal): Promise<DocumentText | Unreadable>
  picture(bytes: Uint8Array, signal?: AbortSignal): Promise<PictureForModels | Unreadable>
  /** One of a PDF that consists of pictures. */
  page(pdf: Uint8Array, number: number, signal?: AbortSignal): Promise<PictureForModels | Unreadable>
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
  /** For what can be read again. */
  folder: string,
): KeptTexts & DocumentSources {
  /** A few processes at a time: each may take much memory. What is read of a file always has the same place. */
  const places = Array.from({ length: SIDE_BY_SIDE }, createTurns)
  const readFiles = createReadFiles<AttachmentReply>(folder)
  /** Files that couldn't be read to their end. Another process of the device may try again. */
  const givenUp = new Map<string, ReadFile<AttachmentReply>>()

  const read = (content: string): Promise<Uint8Array> => contents.read(contents.byId(content))

  async function keepContent(bytes: Uint8Array, type: string): Promise<string> {
    return (await contents.receive(bytes, type)).contentId!.value
  }

  async function readOnce(
    bytes: Uint8Array,
    name: string,
    request: AttachmentRequest,
  ): Promise<ReadFile<AttachmentReply>> {
    const takeTurn = places[Number.parseInt(digestOf(Buffer.from(name)).slice(0, 4), 16) % SIDE_BY_SIDE]!
    const known = async () => givenUp.get(name) ?? (await readFiles.find(name))
    return (
      (await known()) ??
      takeTurn(async () => {
        const kept = await known()
        if (kept) return kept
        const { reply: facts, content, isDone } = await readInProcess(program, request, bytes)
        if (isDone) await readFiles.keep(name, facts, content)
        else givenUp.set(name, { facts, content })
        return { facts, content }
      })
    )
  }

  async function readPicture(
    bytes: Uint8Array,
    what: string,
    request: AttachmentRequest,
    signal?: AbortSignal,
  ): Promise<PictureForModels | Unreadable> {
    const name = `${digestOf(bytes)}-${what}`
    const { facts, content } = await unlessAborted(signal, readOnce(bytes, name, request))
    const { error = 'The picture is damaged.', picture } = facts
    if (!picture) return { error }
    // Pictures are too large to be kept in memory.
    const smaller = { read: async () => (await readFiles.find(name))!.content }
    return content.length > 0 ? { ...picture, smaller } : picture
  }

  /** Nothing for a document that somebody else has saved since, or all along. */
  async function sourceText(kept: ReadonlyMap<string, string>): Promise<string | undefined> {
    if (!kept.has('source')) return undefined
    const { content } = JSON.parse(kept.get('text')!) as { content: string }
    return Buffer.from(await read(content)).toString()
  }

  return {
    async document(bytes, kind, signal) {
      const source = await sourceText(notes.kept(noteOwnerOf(bytes)))
      if (source !== undefined) return { text: source, extent: `${source.split('\n').length} lines` }
      const reading = readOnce(bytes, `${digestOf(bytes)}-text`, { document: kind })
      const { facts, content } = await unlessAborted(signal, reading)
      return facts.error === undefined
        ? { text: content.toString(), extent: facts.extent ?? '' }
        : { error: facts.error }
    },

    picture: (bytes, signal) => readPicture(bytes, 'picture', { picture: true }, signal),
    page: (pdf, number, signal) => readPicture(pdf, `page-${number}`, { page: number }, signal),

    async enterSource(document, { text, named }) {
      const content = await keepContent(Buffer.from(text), 'text/plain')
      const files: KeptSource = []
      for (const [name, bytes] of named) files.push([name, await keepContent(bytes, UNKNOWN_TYPE)])
      const file = noteOwnerOf(document)
      notes.keep(file, 'text', JSON.stringify({ content }))
      notes.keep(file, 'source', JSON.stringify(files))
    },

    async sourceOf(document) {
      const kept = notes.kept(noteOwnerOf(document))
      const text = await sourceText(kept)
      if (text === undefined) return null
      const named = new Map<string, Uint8Array>()
      for (const [name, id] of JSON.parse(kept.get('source')!) as KeptSource) named.set(name, await read(id))
      return { text, named }
    },
  }
}

/** Where it is noted what a document was made of. */
function noteOwnerOf(document: Uint8Array): string {
  return `file:${digestOf(document)}`
}

function digestOf(file: Uint8Array): string {
  return createHash('sha256').update(file).digest('hex')
}

/** Names, and the ids of what they stood for. */
type KeptSource = [name: string, content: string][]
