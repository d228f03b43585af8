/*
 * Checks the replies of the template service and turns them into typed records. Lists go through
 * parseTemplateList, which hands each object to the parser it was given and drops what that parser
 * refuses. A template is refused without a readable reference and a job without an id; other
 * unusable fields get a fallback or are left out. Records keep the service's field names, so a
 * partial answer can be spread over a record and parsed again.
 */
import { isJsonObject, type JsonObject } from '@quillstead/types/json-object'
import { parsePresentationTemplateRef, type PresentationTemplateRef } from '@quillstead/types/presentation-template-ref'
import { trimmedText } from '@quillstead/types/untested-values'
import type { PresentationTemplateApi } from '../../../agent-runtime/port/presentation-template-api.ts'

// What the cloud tells of its templates, as far as the library shows it. The names are the service's own.

type Operation = 'list' | 'imports' | 'inspect' | 'preview' | 'import' | 'cancelImport' | 'retryImport'

/** Where templates come from. Not every service can make a template again. */
export type PresentationTemplateCatalog = Pick<PresentationTemplateApi, Operation> &
  Partial<Pick<PresentationTemplateApi, 'retryCompilation' | 'upgrade'>>

/** How a file becomes a template. */
export interface TemplateCompilation {
  readonly stage: string
  /** "pending", "running", "succeeded", "failed" or "cancelled". */
  readonly status: string
  /** Tells the service which attempt is meant. */
  readonly generation?: string | number
  readonly retry_available: boolean
  readonly activation_status: string
  readonly total_pages: number
  readonly verified_pages: number
}

export interface PresentationTemplate {
  readonly template_ref: PresentationTemplateRef
  readonly name: string
  readonly scope: 'public' | 'private'
  readonly thumbnail_url: string
  readonly requires_conversion: boolean
  readonly authoring_format: string
  readonly compilation?: TemplateCompilation
}

/** A file of the user that becomes a template. */
export interface TemplateJob extends TemplateCompilation {
  readonly job_id: string
  readonly template_id: string
  /**
   * Absent as long as the reply holds no reference that can be parsed.
   */
  readonly template_ref?: PresentationTemplateRef
  readonly name: string
  readonly protocol_version: string
  readonly cancel_requested: boolean
  readonly cancellation_acknowledged: boolean
  readonly error_code: string
  readonly revision?: string | number
}

export interface TemplateList<Item> {
  readonly items: readonly Item[]
  readonly cursor?: string
}

export interface TemplatePreview {
  readonly template_ref?: PresentationTemplateRef
  readonly name: string
  /** Width over height. */
  readonly aspect_ratio: number
  readonly compilation?: TemplateCompilation
  readonly pages: readonly TemplatePreviewPage[]
}

export interface TemplatePreviewPage {
  readonly page_number: number
  /** "queued", "processing", "ready", "failed" or "cancelled". */
  readonly status: string
  readonly stage: string
  /** Where the page shows as a template, and as it came. */
  readonly converted: string
  readonly original: string
}

/** Leaves out what can't be told apart from others. */
export function parseTemplateList<Item>(reply: JsonObject, parse: (item: JsonObject) => Item | undefined) {
  // A reply without a list is an error rather than an empty library, so that callers report it
  // instead of showing nothing.
  if (!Array.isArray(reply.items)) throw new Error('Invalid presentation template list')
  // A refused item becomes an empty array, which flatMap removes: of three items with one refused,
  // two remain in their order.
  const items = reply.items.filter(isJsonObject).flatMap((item) => parse(item) ?? [])
  const cursor = trimmedText(reply.next_cursor)
  // An empty cursor is left out, and callers take its absence as the end of the list.
  return { items, ...(cursor && { cursor }) }
}

export function parseTemplate(item: JsonObject): PresentationTemplate | undefined {
  const template_ref = referenceOf(item.template_ref)
  // Without a reference there is no id to key the template by and nothing to pass on when it is
  // inspected or retried.
  if (!template_ref) return undefined
  return {
    template_ref,
    name: trimmedText(item.name),
    scope: item.scope === 'public' ? 'public' : 'private',
    thumbnail_url: trimmedText(item.thumbnail_url),
    requires_conversion: item.requires_conversion === true,
    authoring_format: trimmedText(item.authoring_format),
    ...compilationIn(item),
  }
}

/**
 * Must also accept its own output: after a cancel or retry the library lays the answer over a
 * parsed job and parses the two together.
 */
export function parseTemplateJob(job: JsonObject): TemplateJob | undefined {
  const job_id = trimmedText(job.job_id)
  if (!job_id) return undefined
  const template_ref = referenceOf(job.template_ref)
  const revision = scalarOf(job.revision)
  return {
    ...parseCompilation(job),
    job_id,
    template_id: trimmedText(job.template_id),
    ...(template_ref && { template_ref }),
    name: trimmedText(job.name),
    protocol_version: trimmedText(job.protocol_version),
    cancel_requested: job.cancel_requested === true,
    cancellation_acknowledged: job.cancellation_acknowledged === true,
    error_code: trimmedText(job.error_code),
    ...(revision !== undefined && { revision }),
  }
}

/**
 * Flags count only when they are literally true, so "true" or 1 reads as false. Called on a bare
 * answer too, where fields that the answer lacks fall back instead of keeping earlier values.
 */
export function parseCompilation(compilation: JsonObject): TemplateCompilation {
  const generation = scalarOf(compilation.generation)
  return {
    stage: trimmedText(compilation.stage),
    status: trimmedText(compilation.status),
    ...(generation !== undefined && { generation }),
    retry_available: compilation.retry_available === true,
    activation_status: trimmedText(compilation.activation_status),
    total_pages: countOf(compilation.total_pages),
    verified_pages: countOf(compilation.verified_pages),
  }
}

/**
 * Never refuses a preview: without a list of pages it has none. Pages are sorted by number
 * whatever their order in the reply, and one without a usable number counts as 0 and comes first.
 */
export function parseTemplatePreview(preview: JsonObject): TemplatePreview {
  const template_ref = referenceOf(preview.template_ref)
  const ratio = preview.aspect_ratio
  const pages = Array.isArray(preview.pages) ? preview.pages.filter(isJsonObject) : []
  return {
    ...(template_ref && { template_ref }),
    name: trimmedText(preview.name),
    aspect_ratio: typeof ratio === 'number' && ratio > 0 ? ratio : 16 / 9,
    ...compilationIn(preview),
    pages: pages
      .map((page) => ({
        page_number: countOf(page.page_number),
        status: trimmedText(page.status),
        stage: trimmedText(page.stage),
        converted: addressIn(page.converted),
        original: addressIn(page.original),
      }))
      .toSorted((one, other) => one.page_number - other.page_number),
  }
}

/**
 * Gives an object to spread, so that a record without a compilation lacks the key altogether.
 */
function compilationIn({ compilation }: JsonObject) {
  return isJsonObject(compilation) ? { compilation: parseCompilation(compilation) } : {}
}

/** None for one that names nothing. */
function referenceOf(value: unknown): PresentationTemplateRef | undefined {
  // The parser throws on what it can't read. Caught here, one bad reference costs a single item
  // and not the whole list.
  try {
    return parsePresentationTemplateRef(value)
  } catch {
    return undefined
  }
}

/**
 * Empty text means that there is no picture to show yet; the preview polls faster while a ready
 * page has no converted one.
 */
function addressIn(picture: unknown): string {
  return isJsonObject(picture) ? trimmedText(picture.url) : ''
}

/**
 * Zero and empty text are kept as values, which is why callers compare with undefined instead of
 * testing for truth.
 */
function scalarOf(value: unknown): string | number | undefined {
  return typeof value === 'string' || typeof value === 'number' ? value : undefined
}

function countOf(value: unknown): number {
  // 3.7 gives 3; -2, NaN and the text "3" give 0.
  return typeof value === 'number' && value > 0 ? Math.floor(value) : 0
}
