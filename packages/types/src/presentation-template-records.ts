import type { PresentationTemplateRef } from './presentation-template-ref.ts'

/**
 * What pages are told of templates for presentations. The device that they lie on builds these records, the service
 * hands them on, and pages test them field by field.
 */
export interface TemplateRecord {
  template_ref: PresentationTemplateRef
  name: string
  /** Templates of the application are public, those of the user private. */
  scope: 'public' | 'private'
  thumbnail_url: string
  /** It was made by an older reader than the one that is to use it. */
  requires_conversion: boolean
}

/** How a file becomes a template. */
export interface TemplateCompilationRecord {
  stage: TemplateStage | 'queued' | 'completed' | 'failed' | 'cancelled'
  status: TemplateStatus
  /** Grows with each new attempt. */
  generation: number
  retry_available: boolean
  total_pages: number
  /** How many of them were filled, drawn and checked. */
  verified_pages: number
}

export type TemplateStage = 'parsing' | 'rendering' | 'parameterizing' | 'verifying' | 'saving'
export type TemplateStatus = 'pending' | 'running' | 'succeeded' | 'failed' | 'cancelled'

/** A file of the user that becomes a template, or the next version of one. */
export interface TemplateImportRecord extends TemplateCompilationRecord {
  job_id: string
  template_id: string
  /** Once it has succeeded. */
  template_ref: PresentationTemplateRef | null
  name: string
  protocol_version: 'presentation-template-compilation/1'
  cancel_requested: boolean
  cancellation_acknowledged: boolean
  error_code: TemplateImportError | null
  /** Grows with each change. */
  revision: number
}

export type TemplateImportError = 'template_import_deadline_exceeded' | 'template_unsupported_content'

export interface TemplatePreviewRecord {
  template_id: string
  /** Once it can be used. */
  template_ref: PresentationTemplateRef | null
  name: string
  /** Width over height. */
  aspect_ratio: number
  compilation?: TemplateCompilationRecord
  pages: TemplatePageRecord[]
}

export interface TemplatePageRecord {
  page_number: number
  status: 'queued' | 'processing' | 'ready' | 'failed' | 'cancelled'
  stage?: TemplateStage
  /** The page as new slides are made of it, filled to the brim. */
  converted?: { url: string }
  /** As it came. */
  original?: { url: string }
}

export interface TemplateListRecord<Item> {
  items: Item[]
  next_cursor: null
}

/** What the device can be asked about its templates, and which record it answers with. */
export interface TemplateRecords {
  list: TemplateListRecord<TemplateRecord>
  inspect: TemplateRecord
  preview: TemplatePreviewRecord
  import: TemplateImportRecord
  imports: TemplateListRecord<TemplateImportRecord>
  importStatus: TemplateImportRecord
  cancelImport: TemplateImportRecord
  retryImport: TemplateImportRecord
  retryCompilation: TemplateCompilationRecord
  upgrade: TemplateImportRecord
  /** Whoever knows the name of a picture may see it. */
  findPicture: { file: string | null }
}

export type TemplateOperation = keyof TemplateRecords

export interface TemplateRequest {
  /** In which the application's own templates are named. */
  language?: 'en' | 'zh'
  /** The address of a picture is this with its name. */
  pictureRoot?: string
  /** What a page's request names, as it came: nothing of this is tested. */
  asked?: Record<string, unknown>
  /** A file that has arrived, which the device copies. Never said by a page. */
  upload?: TemplateUpload
}

export interface TemplateUpload {
  /** Where it lies. */
  file: string
  /** What the template shall be called. */
  name: string
  /** The same file comes again with the same key. */
  idempotencyKey: string
}

/** Why the device doesn't do what it was asked for. */
export type TemplateRefusal =
  /** No device works for whoever asks. */
  | 'template_unavailable'
  /** There is no such template, version or import. */
  | 'template_unknown'
  | 'incomplete_request'
