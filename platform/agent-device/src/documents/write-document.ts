import { flushCompileCache } from 'node:module'
import { watchOverProcess } from '@quillstead/desktop-host-storage/helper-process'
import { PackageError } from '@quillstead/office-package/package-error'
import { whyUnreadable } from '../attachments/unreadable.ts'
import { ToolFailure } from '../tool-contract/tool-failure.ts'
import type { NamedFile, ReadNamed, WritableKind, WritingMessage, WritingRequest, Written } from './document-writer.ts'
import type { Passage } from './passage.ts'

const LIMITS = { ms: 30_000, bytes: 1024 * 1024 * 1024 }

/** Writes one document for the process that has started this one. */
export function writeDocument(): void {
  const watch = watchOverProcess(LIMITS)
  const { read, take } = createRequests((name) => tell({ reads: name }))
  process.on('message', (message: WritingRequest | NamedFile) => {
    if ('name' in message) {
      // A report may show many photos, each of which is work.
      watch.allow(LIMITS.ms)
      take(message)
    } else {
      void carryOut(message, read).then(tell)
    }
  })
}

interface Writers {
  write(text: string, read: ReadNamed): Promise<Written>
  edit(file: Uint8Array, passage: Passage): Promise<Written>
}

/** Each loads libraries that only it needs. */
const WRITERS: Record<WritableKind, () => Promise<Writers>> = {
  async word() {
    const [{ writeWord }, { editWord }] = await Promise.all([
      import('./word/word-file.ts'),
      import('./word/word-edit.ts'),
    ])
    return { write: writeWord, edit: editWord }
  },
  async sheet() {
    const [{ writeWorkbook }, { editWorkbook }] = await Promise.all([
      import('./workbooks/workbook-file.ts'),
      import('./workbooks/workbook-edit.ts'),
    ])
    return { write: writeWorkbook, edit: editWorkbook }
  },
}

async function carryOut(request: WritingRequest, read: ReadNamed): Promise<WritingMessage> {
  try {
    const writers = await WRITERS[request.kind]()
    const written = 'text' in request ? writers.write(request.text, read) : writers.edit(request.file, request.passage)
    const answer = { written: await written }
    // Whoever gets the answer ends this process, which would save nothing of what it has compiled.
    flushCompileCache()
    return answer
  } catch (error) {
    return { refused: reasonOf(error as Error) }
  }
}

/** In a sentence for the user and the model. */
function reasonOf(error: Error): string {
  if (error instanceof ToolFailure) return error.message
  if (error instanceof PackageError) return whyUnreadable(error)
  return `The document can’t be written (${error.message})`
}

/** Each file is asked for once, however often it is named. */
function createRequests(ask: (name: string) => void): { read: ReadNamed; take(file: NamedFile): void } {
  const asked = new Map<string, PromiseWithResolvers<Uint8Array>>()
  return {
    read(name) {
      const known = asked.get(name)
      if (known) return known.promise
      const request = Promise.withResolvers<Uint8Array>()
      asked.set(name, request)
      ask(name)
      return request.promise
    },
    take(file) {
      const request = asked.get(file.name)
      if ('bytes' in file) request?.resolve(file.bytes)
      else request?.reject(new ToolFailure(file.refused))
    },
  }
}

function tell(message: WritingMessage): void {
  process.send!(message)
}
