/*
 * Hands file contents to a worker for parsing and dresses what comes back for the page: warnings
 * and missing titles are worded, and pictures get addresses. The readers for Word documents and
 * slides first refuse empty or cut files, then pass the base64 content to `runInWorker`, which
 * starts a worker for that one call and ends it whatever the outcome. The `lifetime` signal runs
 * through it all: its end rejects a pending read and revokes the addresses made by `addressOf`.
 */
import { getLogger } from '../../shell/diagnostics/logger.ts'
import { translate } from '../../shell/text/translate.ts'
import type { ArtifactReadResult } from '../model/artifact-repository.ts'
import type { PresentationPreview } from '../model/presentation-record.ts'
import { wordFormatFailure } from './failure-words.ts'
import { FormatFailure } from './format-failure.ts'
import type { FormatJobs } from './format-jobs.ts'
import type { FormatAnswer } from './formats.worker.ts'
import { wordLeftOut } from './left-out-words.ts'
import type { TableFile } from './table-preview.ts'
import type { TableSheetView, TableSource } from './table-sheet-view.ts'
import { knownSafety, type VisualEditingSafety } from './visual-editing-safety.ts'

// What these functions read is read in a worker, which lives no longer than `lifetime`. With it end the addresses of
// pictures. An error has the words for the user.

export interface ReadTable {
  source: TableSource
  /** The warning is empty when everything shows. */
  sheets: (TableSheetView & { warning: string })[]
}

export async function readTable(file: TableFile & OfficeFile, lifetime: AbortSignal): Promise<ReadTable> {
  const { fileName, mimeType, size, textContent, base64Content, truncated } = file
  // Text can be shown as far as it was read, but a workbook package that is cut off can't be
  // opened, so only binary content has to be whole.
  if (base64Content) requireWhole(file)
  const { source, sheets } = await runInWorker(
    'table',
    { fileName, mimeType, size, textContent, base64Content },
    lifetime,
  )
  const partialFile = truncated ? translate('desktop.shared.artifacts.preview.largePartial') : ''
  const partialSheet = translate('desktop.shared.artifacts.parser.largePartial')
  return {
    source,
    sheets: sheets.map((sheet) => {
      // `filter` drops the warnings that don't apply. A cut CSV text of 25,000 rows gets both,
      // joined by the dot, as it also passes the 20,000 rows that are shown.
      return { ...sheet, warning: [partialFile, sheet.isPartial && partialSheet].filter(Boolean).join(' · ') }
    }),
  }
}

export interface ReadWordDocument {
  /** Can be put into the page as it is. */
  html: string
  text: string
  /** What can't be shown of it. Empty when everything shows. */
  warning: string
}

export async function readWordDocument(file: OfficeFile, lifetime: AbortSignal): Promise<ReadWordDocument> {
  const content = requireWhole(file)
  if (!content) throw new Error(translate('desktop.shared.artifacts.preview.missingDocxBinary'))
  const [{ html, text, pictures, leftOut }, { default: purifier }] = await Promise.all([
    runInWorker('document', content, lifetime),
    import('dompurify'),
  ])
  // A DOM is asked for instead of a string so that pictures can be put in after sanitizing. Before
  // it, their `blob:` addresses would be removed, as DOMPurify doesn't allow that scheme by
  // default.
  const page = purifier.sanitize(html, { RETURN_DOM: true })!
  for (const image of page.querySelectorAll<HTMLImageElement>('img[data-picture]')) {
    // `data-picture` is a place in `pictures`, so both must come from the same answer.
    const picture = pictures[Number(image.dataset['picture'])]
    if (picture) image.src = addressOf(picture, lifetime)
  }
  return { html: page.innerHTML, text, warning: wordLeftOut(leftOut) }
}

/** The texts of a presentation, for when its slides can't be drawn. */
export async function readSlideTexts(file: OfficeFile, lifetime: AbortSignal): Promise<PresentationPreview> {
  const content = requireWhole(file)
  if (!content) throw new Error(translate('desktop.shared.artifacts.preview.missingPptxBinary'))
  const slides = await runInWorker('slides', content, lifetime)
  return {
    slides: slides.map(({ title, paragraphs, picture }, index) => ({
      index,
      title: title || translate('desktop.shared.artifacts.parser.pptSlideTitle', { index: index + 1 }),
      paragraphs,
      ...(picture && { imageDataUrl: addressOf(picture, lifetime) }),
    })),
    totalSlides: slides.length,
    renderSource: 'ooxml-fallback',
    warning: translate('desktop.shared.artifacts.preview.pptTextsOnly'),
  }
}

/** Whether the visual editor can hold a Markdown text. */
export async function readVisualEditingSafety(text: string, lifetime: AbortSignal): Promise<VisualEditingSafety> {
  // A text that `knownSafety` can judge costs no worker.
  return knownSafety(text) ?? runInWorker('visualSafety', text, lifetime)
}

/** Of some files only the beginning was read. */
type OfficeFile = Pick<ArtifactReadResult, 'size' | 'base64Content' | 'truncated'>

/** A part of an office document is none, and neither is a file without any content. */
function requireWhole({ size, base64Content, truncated }: OfficeFile): string | undefined {
  if (size === 0) throw new Error(wordFormatFailure(new FormatFailure('emptyFile')))
  if (truncated) throw new Error(wordFormatFailure(new FormatFailure('tooLarge')))
  return base64Content
}

/**
 * The worker has to load its code within this time as well as do the job.
 */
const MAX_READING_MS = 20_000

async function runInWorker<Job extends keyof FormatJobs>(
  job: Job,
  input: Parameters<FormatJobs[Job]>[0],
  lifetime: AbortSignal,
): Promise<ReturnType<FormatJobs[Job]>> {
  // A signal that has already ended fires no `abort` event, so the listener below would miss it.
  lifetime.throwIfAborted()
  const worker = new Worker(new URL('./formats.worker.ts', import.meta.url), { type: 'module' })
  // Whichever comes first settles the promise: answer, worker error, deadline or abort. Later
  // calls have no effect.
  const { promise, resolve, reject } = Promise.withResolvers<FormatAnswer>()
  const end = () => reject(lifetime.reason)
  const deadline = setTimeout(() => reject(new FormatFailure('tookTooLong')), MAX_READING_MS)
  lifetime.addEventListener('abort', end)
  worker.onmessage = ({ data }: MessageEvent<FormatAnswer>) => resolve(data)
  worker.onerror = (event) => reject(event)
  worker.postMessage({ job, input })
  try {
    const answer = await promise
    if ('result' in answer) return answer.result as ReturnType<FormatJobs[Job]>
    throw 'failure' in answer ? new FormatFailure(answer.failure.reason, answer.failure.params) : answer.error
  } catch (error) {
    // After an abort the caller gets the signal's own reason, neither logged nor worded as a
    // broken file.
    lifetime.throwIfAborted()
    if (!(error instanceof FormatFailure)) getLogger('FileFormats').error(`A file could not be read: ${job}`, error)
    // Errors of another kind, such as the event from `onerror`, are shown as a damaged file, with
    // the original kept as `cause`.
    const failure = error instanceof FormatFailure ? error : new FormatFailure('damaged')
    throw new Error(wordFormatFailure(failure), { cause: error })
  } finally {
    clearTimeout(deadline)
    lifetime.removeEventListener('abort', end)
    // Stops a job that is still computing after the deadline or an abort, which rejecting the
    // promise alone wouldn't do.
    worker.terminate()
  }
}

function addressOf(picture: Blob, lifetime: AbortSignal): string {
  // An object URL keeps its picture in memory until it is revoked.
  const address = URL.createObjectURL(picture)
  lifetime.addEventListener('abort', () => URL.revokeObjectURL(address), { once: true })
  return address
}
