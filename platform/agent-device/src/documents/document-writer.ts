import { fork } from 'node:child_process'
import type { DocumentKind } from '../attachments/document.ts'
import { ToolFailure } from '../tools/tool-failure.ts'

/** Makes documents of the text that models write, and changes passages in them. */
export interface DocumentWriter {
  /** Null for plain text. Fails for what no text can become. */
  kindOf(name: string): WritableKind | null
  /** `read` gets the pictures and tables that the text names. */
  write(kind: WritableKind, text: string, read: ReadNamed, signal: AbortSignal): Promise<Written>
  edit(kind: WritableKind, file: Uint8Array, passage: Passage, signal: AbortSignal): Promise<Written>
}

export type WritableKind = Extract<DocumentKind, 'word' | 'sheet'>

/** Fails with a `ToolFailure` when there is no such file, or it may not be read. */
export type ReadNamed = (name: string) => Promise<Uint8Array>

export interface Passage {
  old: string
  new: string
  /** Else it must be there only once. */
  all: boolean
}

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
export function createDocumentWriter(program: string): DocumentWriter {
  return {
    kindOf(name) {
      const extension = /\.(\w+)$/.exec(name)?.[1]?.toLowerCase() ?? ''
      const kind = KINDS.get(extension)
      if (kind) return kind
      if (!NO_TEXTS.has(extension)) return null
      throw new ToolFailure(`No text can become a .${extension} file`)
    },
    write: (kind, text, read, signal) => workInProcess(program, { kind, text }, read, signal),
    edit: (kind, file, passage, signal) => workInProcess(program, { kind, file, passage }, readsNothing, signal),
  }
}

const KINDS: ReadonlyMap<string, WritableKind> = new Map([
  ['docx', 'word'],
  ['docm', 'word'],
  ['xlsx', 'sheet'],
  ['xlsm', 'sheet'],
])

const NO_TEXTS: ReadonlySet<string> = new Set(['pdf', 'doc', 'xls', 'ppt', 'pptx', 'zip', 'png', 'jpg', 'jpeg', 'gif'])

const readsNothing: ReadNamed = (name) => Promise.reject(new ToolFailure(`${name} isn't needed`))

const HEAP_MB = 512
const GIVEN_UP = 'Writing this document takes too long, or too much memory'

async function workInProcess(
  program: string,
  request: WritingRequest,
  read: ReadNamed,
  signal: AbortSignal,
): Promise<Written> {
  signal.throwIfAborted()
  const child = fork(program, ['write-document'], {
    execArgv: [`--max-old-space-size=${HEAP_MB}`],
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
