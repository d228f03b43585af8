import { createHash } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { createTurns } from '@quillstead/desktop-host-storage/turns'
import { errorTrace } from '../../error-trace.ts'
import type { DeviceLog } from '../../surroundings.ts'
import { TEMPLATE_FILE, type TemplateFolders } from './template-folders.ts'
import { type TakeTemplateStep, type TemplateNews, UnreadableTemplate } from './template-process.ts'
import type { ImportChange, NamedImport, TemplateStore } from './template-store.ts'

/** Makes templates of files, one after the other. */
export interface TemplateImports {
  /** Goes on with what a killed process was at, anew. */
  begin(): void
  start(attempt: NamedImport): void
  /** Ends the process that is at it. */
  cancel(attempt: NamedImport): void
  /** Begins anew from the file that came. */
  retry(attempt: NamedImport): NamedImport
  /** What is to be seen of an attempt so far. */
  progress(attempt: NamedImport): TemplatePages | undefined
  isBusy(): boolean
  /** What is unfinished stays so. */
  close(): Promise<void>
}

/** What people see of a template. Its pictures lie beside it, named by `pictureOf`. */
export interface TemplatePages {
  /** Width over height. */
  aspectRatio: number
  /** Whether each looks right when it is full; null before that was tried. */
  pages: (boolean | null)[]
}

/** Another way to keep templates gets the next number. */
export const TEMPLATE_FORMAT = 1
const DEADLINE_MS = 5 * 60_000

export interface TemplateImportsDependencies {
  takeStep: TakeTemplateStep
  store: TemplateStore
  folders: TemplateFolders
  log: DeviceLog
  deadlineMs?: number
}

export function createTemplateImports(dependencies: TemplateImportsDependencies): TemplateImports {
  const { takeStep, store, folders, log, deadlineMs = DEADLINE_MS } = dependencies
  /** One at a time: each may take much memory. */
  const takeTurn = createTurns()
  const attempts = new Map<string, { stopping: AbortController; work: Promise<void> }>()
  const seen = new Map<string, TemplatePages>()
  let isClosed = false

  async function make(attempt: NamedImport, stop: AbortSignal): Promise<void> {
    const { id, template, generation, version } = attempt
    const change = (news: ImportChange) => void (store.isWanted(attempt) && store.changeImport(id, news))
    const deadline = AbortSignal.timeout(deadlineMs)
    const signal = AbortSignal.any([stop, deadline])
    const known: TemplatePages = { aspectRatio: 16 / 9, pages: [] }
    seen.set(keyOf(attempt), known)
    const hear = (news: TemplateNews) => {
      note(known, news)
      const verified = known.pages.filter((passed) => passed !== null).length
      change({ total_pages: known.pages.length, verified_pages: verified })
    }
    try {
      const folder = await folders.beginWork(template, generation)
      const upload = folders.uploadOf(template)
      for (const step of ['parsing', 'rendering', 'parameterizing', 'verifying'] as const) {
        change({ status: 'running', stage: step })
        await takeStep({ step, upload, folder }, hear, signal)
      }
      change({ stage: 'saving' })
      const sha256 = createHash('sha256')
        .update(await readFile(path.join(folder, TEMPLATE_FILE)))
        .digest('hex')
      signal.throwIfAborted()
      await folders.keep(folder, template, (version ?? 0) + 1)
      signal.throwIfAborted()
      store.finishImport(id, { sha256, format: TEMPLATE_FORMAT, preview: JSON.stringify(known) })
      seen.delete(keyOf(attempt))
      await folders.forgetUpload(template)
    } catch (error) {
      // Whoever has stopped it has said what is to come.
      if (stop.aborted) return
      log.warn('template_not_made', errorTrace(error))
      const isUnreadable = error instanceof UnreadableTemplate
      change({
        status: 'failed',
        stage: 'failed',
        error_code: deadline.aborted
          ? 'template_import_deadline_exceeded'
          : isUnreadable
            ? 'template_unsupported_content'
            : null,
      })
    }
  }

  const imports: TemplateImports = {
    begin() {
      for (const attempt of store.unfinished()) imports.retry(attempt)
      folders.tidy(store.tidy()).catch((error: unknown) => log.warn('templates_not_tidied', errorTrace(error)))
    },

    start(attempt) {
      const stopping = new AbortController()
      const work = takeTurn(async () => {
        if (!isClosed && store.isWanted(attempt)) await make(attempt, stopping.signal)
        if (attempts.get(attempt.id)?.stopping === stopping) attempts.delete(attempt.id)
      })
      attempts.set(attempt.id, { stopping, work })
    },

    cancel({ id }) {
      store.changeImport(id, { status: 'cancelled', stage: 'cancelled' })
      attempts.get(id)?.stopping.abort()
    },

    retry({ id }) {
      attempts.get(id)?.stopping.abort()
      const next = store.nextGeneration(id)
      imports.start(next)
      return next
    },

    progress: (attempt) => seen.get(keyOf(attempt)),
    isBusy: () => attempts.size > 0,

    async close() {
      isClosed = true
      for (const { stopping } of attempts.values()) stopping.abort()
      await Promise.all([...attempts.values()].map(({ work }) => work))
    },
  }
  return imports
}

function note(known: TemplatePages, news: TemplateNews): void {
  if ('verifiedPage' in news) known.pages[news.verifiedPage - 1] = news.passed
  else {
    known.aspectRatio = news.aspectRatio
    known.pages = Array.from({ length: news.pages }, () => null)
  }
}

function keyOf({ id, generation }: NamedImport): string {
  return `${id} ${generation}`
}
