import { spawn } from 'node:child_process'
import { helperArguments } from '@quillstead/desktop-host-storage/helper-process'
import { createTurns } from '@quillstead/desktop-host-storage/turns'
import type { DocumentKind } from '../attachments/document.ts'
import type { DocumentSource, DocumentSources } from '../files/kept-texts.ts'
import { isText } from '../files/text-file.ts'
import { ToolFailure } from '../tool-contract/tool-failure.ts'
import { isAddress } from './named-file.ts'
import { NOTHING_CHANGES, type Passage, replaceInTables, replacePassage } from './passage.ts'

/** Makes documents of the text that models write, and changes passages in them. */
export interface DocumentWriter {
  /** Null for plain text. Fails for what no text can become. */
  kindOf(name: string): WritableKind | null
  /**
   * `read` gets the pictures and tables that the text names. What `former` was made of stays at hand, but a document
   * that somebody else has saved isn't replaced.
   */
  write(kind: WritableKind, text: string, read: ReadNamed, signal: AbortSignal, former?: Uint8Array): Promise<Written>
  /** Writes the agent's own documents anew. In those of others all but the passage stays as it is. */
  edit(kind: WritableKind, file: Uint8Array, passage: Passage, read: ReadNamed, signal: AbortSignal): Promise<Written>
}

export type WritableKind = Extract<DocumentKind, 'word' | 'sheet'>

/** Fails with a `ToolFailure` when there is no such file, or it may not be read. */
export type ReadNamed = (name: string) => Promise<Uint8Array>

export interface Written {
  bytes: Uint8Array
  /** For the model. */
  remarks: readonly string[]
  /** What reading gives back from now on, such as formulas with their values. Missing: what stands in the file. */
  text?: string
}

/** What the device asks of a process of its own. */
export type WritingRequest =
  | { kind: WritableKind; text: string }
  | { kind: WritableKind; file: Uint8Array; passage: Passage }

/** What that process says: it needs a file that the text names, or is done. */
export type WritingMessage = { reads: string } | { written: Written } | { refused: string }

/** The file that it has asked for. */
export type NamedFile = { name: string } & ({ bytes: Uint8Array } | { refused: string })

/** The program is the device's own. */
export function createDocumentWriter(program: string, sources: DocumentSources): DocumentWriter {
  /** One process at a time: each may take much memory. */
  const takeTurn = createTurns()
  const work = (request: WritingRequest, read: ReadNamed, signal: AbortSignal): Promise<Written> =>
    takeTurn(() => workInProcess(program, request, read, signal))

  async function write(
    kind: WritableKind,
    text: string,
    read: ReadNamed,
    signal: AbortSignal,
    former: DocumentSource | null,
  ): Promise<Written> {
    const named = new Map<string, Uint8Array>()
    const readAndKeep: ReadNamed = async (name) => {
      if (isAddress(name)) throw new ToolFailure(`${name} is no file. Download it, then name the file.`)
      const bytes = await read(name).catch((error: Error) => {
        const known = former?.named.get(name)
        if (known) return known
        throw error
      })
      named.set(name, bytes)
      return bytes
    }
    const written = await work({ kind, text }, readAndKeep, signal)
    await sources.enterSource(written.bytes, { text: written.text ?? text, named })
    return written
  }

  return {
    kindOf,

    async write(kind, text, read, signal, former) {
      const source = former ? await sources.sourceOf(former) : null
      // A text under such a name is no document, and opens nowhere.
      if (former && !source && !isText(former)) throw new ToolFailure(SAVED_BY_OTHERS)
      return write(kind, text, read, signal, source)
    },

    async edit(kind, file, passage, read, signal) {
      const source = await sources.sourceOf(file)
      if (!source) return work({ kind, file, passage }, readsNothing, signal)
      const text = (kind === 'sheet' ? replaceInTables : replacePassage)(source.text, passage)
      if (text === source.text) throw new ToolFailure(NOTHING_CHANGES)
      return write(kind, text, read, signal, source)
    },
  }
}

const SAVED_BY_OTHERS =
  'Somebody else has saved this document, so it is not written anew. ' +
  'Change passages of it with edit_file, or write another file.'

const readsNothing: ReadNamed = (name) => Promise.reject(new ToolFailure(`${name} can't be put in there`))

function kindOf(name: string): WritableKind | null {
  const extension = /\.(\w+)$/.exec(name)?.[1]?.toLowerCase() ?? ''
  if (extension === 'docx') return 'word'
  if (extension === 'xlsx') return 'sheet'
  const instead = INSTEAD.find(({ of }) => of.includes(extension))
  if (!instead) return null
  throw new ToolFailure(`No text can become a .${extension} file. ${instead.say}`)
}

const INSTEAD = [
  {
    of: ['pdf', 'doc', 'docm', 'dotx', 'dotm', 'odt', 'pages', 'epub'],
    say: 'Write a Word document: its name ends in .docx.',
  },
  {
    of: ['xls', 'xlsm', 'xlsb', 'xlt', 'xltx', 'xltm', 'ods', 'numbers'],
    say: 'Write a workbook: its name ends in .xlsx.',
  },
  {
    of: ['ppt', 'pptx', 'pptm', 'pps', 'ppsx', 'potx', 'odp'],
    say: 'Presentations are made with presentation_author.',
  },
  {
    of: ['png', 'jpg', 'jpeg', 'gif', 'webp', 'bmp', 'tif', 'tiff', 'heic', 'avif', 'ico'],
    say: 'Pictures that are drawn as text are .svg files.',
  },
  { of: ['zip', 'gz', 'tgz', 'tar', 'bz2', 'xz', '7z', 'rar'], say: 'Write the files that belong in there.' },
]

const HEAP_MB = 512
const GIVEN_UP = 'Writing this document takes too long, or too much memory'

async function workInProcess(
  program: string,
  request: WritingRequest,
  read: ReadNamed,
  signal: AbortSignal,
): Promise<Written> {
  signal.throwIfAborted()
  const child = spawn(process.execPath, helperArguments(program, 'write-document', HEAP_MB), {
    serialization: 'advanced',
    stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
  })
  const { promise, resolve, reject } = Promise.withResolvers<Written>()

  async function answer(name: string): Promise<void> {
    const file: NamedFile = await read(name).then(
      (bytes) => ({ name, bytes }),
      (error: Error) => ({ name, refused: error.message }),
    )
    // It may have ended since.
    if (child.connected) child.send(file, () => {})
  }
  child.on('message', (message: WritingMessage) => {
    if ('reads' in message) void answer(message.reads)
    else if ('written' in message) resolve(message.written)
    else reject(new ToolFailure(message.refused))
  })
  child.on('error', reject)
  child.on('exit', () => reject(new ToolFailure(GIVEN_UP)))
  const stop = (): void => reject(signal.reason as Error)
  signal.addEventListener('abort', stop, { once: true })
  child.send(request, () => {})
  try {
    return await promise
  } finally {
    signal.removeEventListener('abort', stop)
    child.kill('SIGKILL')
  }
}
