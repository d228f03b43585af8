/*
 * Recognises and reads the manifests of editable presentations, which come in two families.
 * `version` marks those made from web pages, which go to their own parser; everything else is read
 * here as a slide specification. Both ways end in the same manifest type, with trimmed texts and
 * checked content references, or in an error.
 */
import { isJsonObject, type JsonObject } from '@quillstead/types/json-object'
import { parsePresentationTemplateRef, type PresentationTemplateRef } from '@quillstead/types/presentation-template-ref'
import { type EditablePresentationManifest, SLIDESPEC_VERSIONS } from './editable-manifest.ts'
import { HTML_DELIVERY_VERSIONS, parseHtmlPresentationManifest } from './html-presentation-manifest.ts'
import { readContentRef, readCount, readTrimmed, refuseManifest, requireMediaType } from './editable-manifest-fields.ts'
import { PPTX_MEDIA_TYPE } from './media-types.ts'

export type { EditablePresentationManifest, HtmlPresentationDelivery } from './editable-manifest.ts'
export { parsePresentationTemplateRef }

/** Tells such a manifest from other JSON. It may still be malformed. */
export function isEditablePresentationManifest(value: unknown): boolean {
  if (!isJsonObject(value)) return false
  // Looks at the version words alone, so a true answer doesn't promise that parsing will succeed.
  return isOneOf(HTML_DELIVERY_VERSIONS, value.version) || isOneOf(SLIDESPEC_VERSIONS, value.schema_version)
}

export function parseRuntimeEditablePresentationManifest(value: unknown): EditablePresentationManifest {
  if (!isJsonObject(value)) return refuseManifest('document must be an object')
  // `version` is looked at first, so a value that has both marks is read as an HTML delivery. One
  // with neither mark goes to the slide parser, which refuses it for its `schema_version` if its
  // title is sound.
  return isOneOf(HTML_DELIVERY_VERSIONS, value.version)
    ? parseHtmlPresentationManifest(value)
    : parseSlidespecManifest(value)
}

function parseSlidespecManifest(value: JsonObject): EditablePresentationManifest {
  const title = readTrimmed('title', value.title)
  // `find` gives back the constant from the list and not the input, which keeps the narrow type.
  const schemaVersion =
    SLIDESPEC_VERSIONS.find((version) => version === value.schema_version) ??
    refuseManifest('schema_version must be slidespec/1, slidespec/2 or slidespec/3')
  // For 'slidespec/1' the member is ignored even if present. Later versions must have a valid one.
  const templateRef = schemaVersion === 'slidespec/1' ? undefined : requireTemplateRef(value.template_ref)
  if (value.native_editable !== true) refuseManifest('native_editable must be true')
  const pageCount = readCount('page_count', value.page_count)
  if (pageCount < 1) refuseManifest('page_count must be positive')
  const qaStatus = value.qa_status
  if (qaStatus !== 'passed' && qaStatus !== 'needs_revision') return refuseManifest('qa_status is invalid')
  // Must be present, though the manifest type has it as optional: a missing count is refused like
  // a negative one.
  const issueCount = readCount('issue_count', value.issue_count)

  if (!Array.isArray(value.previews)) return refuseManifest('previews must be an array')
  const previews = value.previews.map((preview, index) => readContentRef(`previews[${index}]`, preview))
  // An empty list passes for any number of pages. With 3 pages, 2 previews are refused.
  if (previews.length > 0 && previews.length !== pageCount) refuseManifest('preview count must match page_count')
  if (previews.some(({ media_type }) => media_type !== 'image/png')) refuseManifest('all previews must be image/png')

  const presentation = readContentRef('presentation', value.presentation)
  // The readers check only the form of a reference. What kind of content it may point to is
  // decided here for each role.
  requireMediaType(presentation, [PPTX_MEDIA_TYPE], 'presentation ContentRef must be a PPTX')
  const document = readContentRef('slidespec', value.slidespec)
  requireMediaType(document, SLIDESPEC_MEDIA_TYPES, 'slidespec ContentRef has an invalid media type')
  const quality = readContentRef('quality', value.quality)
  requireMediaType(quality, QUALITY_MEDIA_TYPES, 'quality ContentRef has an invalid media type')
  return {
    title,
    schemaVersion,
    ...(templateRef && { templateRef }),
    nativeEditable: true,
    pageCount,
    qaStatus,
    issueCount,
    presentation,
    document,
    quality,
    previews,
  }
}

const SLIDESPEC_MEDIA_TYPES = ['application/vnd.quillstead.slidespec+json', 'application/vnd.tavel.slidespec+json']
const QUALITY_MEDIA_TYPES = [
  'application/vnd.quillstead.presentation-quality+json',
  'application/vnd.tavel.presentation-quality+json',
]

function requireTemplateRef(value: unknown): PresentationTemplateRef {
  // The parser's null or undefined becomes an error here.
  return parsePresentationTemplateRef(value) ?? refuseManifest('template_ref is required for native slidespec')
}

function isOneOf(words: readonly string[], value: unknown): boolean {
  return typeof value === 'string' && words.includes(value)
}
