/*
 * Turns templates and attempts to import them into the records that pages read, for one reader's
 * language and picture root. Files of pictures leave here as addresses with random names, which
 * the shared table of addresses keeps for later lookups. Previews of the user's templates and of
 * imports take the same path through their pages, and differ in where the outcomes come from: the
 * stored preview, or the progress of the attempt. Previews of shipped templates come from pictures
 * that are drawn on demand, so asking for one can start that work.
 */
import type {
  TemplateCompilationRecord,
  TemplateImportRecord,
  TemplatePageRecord,
  TemplatePreviewRecord,
  TemplateRecord,
  TemplateRequest,
} from '@quillstead/types/presentation-template-records'
import type { KnownTemplate, OUR_TEMPLATES } from '../template-files.ts'
import type { PictureAddresses } from './picture-addresses.ts'
import type { ShippedPictures } from './shipped-pictures.ts'
import { pictureOf, type TemplateFolders } from './template-folders.ts'
import { TEMPLATE_FORMAT, type TemplateImports, type TemplatePages } from './template-imports.ts'
import type { NamedImport, UsableTemplate } from './template-store.ts'

/** Templates and imports as pages read them. */
export interface TemplateAnswers {
  ofUser(template: UsableTemplate): TemplateRecord
  shipped(template: ShippedTemplate): TemplateRecord
  import(attempt: NamedImport): TemplateImportRecord
  previewOfUser(template: UsableTemplate): TemplatePreviewRecord
  previewOfImport(attempt: NamedImport): TemplatePreviewRecord
  previewOfShipped(template: ShippedTemplate): TemplatePreviewRecord
}

/**
 * A known template carries its English name alone, so the names in both languages are added.
 */
export type ShippedTemplate = KnownTemplate & Pick<(typeof OUR_TEMPLATES)[number], 'names'>

export interface TemplateAnswersDependencies {
  folders: TemplateFolders
  imports: Pick<TemplateImports, 'progress'>
  addresses: PictureAddresses
  shippedPictures: ShippedPictures
}

/** `language` and `pictureRoot` are the reader's. */
export function templateAnswers(
  { folders, imports, addresses, shippedPictures }: TemplateAnswersDependencies,
  { language = 'en', pictureRoot = '' }: TemplateRequest,
): TemplateAnswers {
  // The same file keeps its name between calls, so addresses that a page already shows stay valid.
  // Whether the file exists is checked when the picture is fetched, not here.
  const addressOf = (file: string) => ({ url: pictureRoot + addresses.nameOf(file) })
  // Just 'zh' picks the Chinese name, such as 墨 for ink.pptx; anything else gets the English one,
  // Ink.
  const nameOf = ({ names }: ShippedTemplate) => names[language === 'zh' ? 'zh-CN' : 'en-US']

  const answers: TemplateAnswers = {
    // The thumbnail is the first page as it came, which needs no conversion to be shown.
    ofUser: (template) => ({
      template_ref: referenceTo(template),
      name: template.name,
      scope: 'private',
      thumbnail_url: addressOf(pictureOf(folders.versionOf(template.id, template.version), 1, 'original')).url,
      requires_conversion: template.format < TEMPLATE_FORMAT,
    }),

    shipped: (template) => ({
      template_ref: template.reference,
      name: nameOf(template),
      scope: 'public',
      // Its cover was drawn when it was made.
      thumbnail_url: addressOf(template.file.replace(/\.pptx$/, '.png')).url,
      requires_conversion: false,
    }),

    import: (attempt) => ({
      ...compilationOf(attempt),
      job_id: attempt.id,
      template_id: attempt.template,
      template_ref: null,
      name: attempt.name,
      protocol_version: 'presentation-template-compilation/1',
      cancel_requested: attempt.status === 'cancelled',
      cancellation_acknowledged: attempt.status === 'cancelled',
      error_code: attempt.error_code as TemplateImportRecord['error_code'],
      revision: attempt.updated_at,
    }),

    // A template of an older format has no reference here, in step with `requires_conversion` in
    // its record: it can be looked at, but has to be converted before it is named for use.
    previewOfUser(template) {
      const preview = JSON.parse(template.preview) as TemplatePages
      return {
        template_id: template.id,
        template_ref: template.format < TEMPLATE_FORMAT ? null : referenceTo(template),
        name: template.name,
        ...pagesOf(preview, folders.versionOf(template.id, template.version)),
      }
    },

    previewOfImport(attempt) {
      // The folder belongs to this generation, so pictures of another attempt at the same template
      // don't get mixed in.
      const folder = folders.workOf(attempt.template, attempt.generation)
      return {
        template_id: attempt.template,
        template_ref: null,
        name: attempt.name,
        compilation: compilationOf(attempt),
        ...pagesOf(imports.progress(attempt) ?? { aspectRatio: 16 / 9, pages: [] }, folder, attempt),
      }
    },

    previewOfShipped(template) {
      // There are three cases. Undefined means that drawing is under way, and a compilation record
      // says so. An empty list is left by a failed drawing, and gives no pages and no compilation.
      // Otherwise the first page sets the aspect ratio, and one picture serves as both original
      // and converted.
      const pages = shippedPictures.of(template)
      return {
        template_id: template.reference.template_id,
        template_ref: template.reference,
        name: nameOf(template),
        aspect_ratio: pages?.[0] ? pages[0].width / pages[0].height : 16 / 9,
        ...(!pages && { compilation: BEING_DRAWN }),
        pages: (pages ?? []).map(({ file }, index) => ({
          page_number: index + 1,
          status: 'ready',
          converted: addressOf(file),
          original: addressOf(file),
        })),
      }
    },
  }

  // An outcome is true, false or null for none yet. In a running attempt, [true, false, null]
  // becomes ready, failed and processing. A failed page still names its converted picture; a page
  // without an outcome names the original alone.
  function pagesOf({ aspectRatio, pages }: TemplatePages, folder: string, attempt?: NamedImport) {
    return {
      aspect_ratio: aspectRatio,
      pages: pages.map((passed, index): TemplatePageRecord => {
        // Pages count from 1 in file names too, so index 0 is original-1.png.
        const picture = (kind: 'original' | 'converted') => addressOf(pictureOf(folder, index + 1, kind))
        return {
          page_number: index + 1,
          ...(passed === null ? stateOfPage(attempt) : { status: passed ? 'ready' : 'failed' }),
          ...(passed !== null && { converted: picture('converted') }),
          original: picture('original'),
        }
      }),
    }
  }
  return answers
}

/**
 * Drawing a shipped template is no import and reports no progress, so its counts stay at zero.
 */
const BEING_DRAWN: TemplateCompilationRecord = {
  stage: 'rendering',
  status: 'running',
  generation: 1,
  retry_available: false,
  total_pages: 0,
  verified_pages: 0,
}

export function compilationOf(attempt: NamedImport): TemplateCompilationRecord {
  const { stage, status, generation, total_pages, verified_pages } = attempt
  return {
    stage: stage as TemplateCompilationRecord['stage'],
    status,
    generation,
    retry_available: canRetry(attempt),
    total_pages,
    verified_pages,
  }
}

/**
 * Pages are told this as `retry_available`, and the handlers ask it before they retry, so what is
 * offered and what is done agree.
 */
export function canRetry({ status }: NamedImport): boolean {
  return status === 'failed' || status === 'cancelled'
}

export function referenceTo({ id, version, sha256 }: Pick<UsableTemplate, 'id' | 'version' | 'sha256'>) {
  return { template_id: id, version, sha256 }
}

/** A page that has no outcome yet, or never gets one. */
function stateOfPage(attempt: NamedImport | undefined): Pick<TemplatePageRecord, 'status' | 'stage'> {
  // The end of the attempt goes before the state of its pages: those that it never reached take
  // over its status. Otherwise they are queued, and a stage is told only while the attempt is
  // running.
  if (attempt?.status === 'cancelled' || attempt?.status === 'failed') return { status: attempt.status }
  const isAtWork = attempt?.status === 'running'
  return { status: isAtWork ? 'processing' : 'queued', ...(isAtWork && { stage: attempt.stage as 'verifying' }) }
}
