/*
 * Decides whether a presentation's description and quality report fit its manifest, and reduces
 * them to a summary and a list of page ids and titles. Manifests of schema
 * 'presentation-document/1' go to a check of their own. The others are tested for shape, version
 * and page count, then for native pages unless the schema is 'slidespec/1', and last for quality.
 * The first test that fails throws an ArtifactFailure, so a returned result has passed them all.
 */
import type { EditablePresentationManifest } from '@quillstead/artifact-contract/editable-presentation-manifest'
import { isJsonObject, type JsonObject } from '@quillstead/types/json-object'
import { trimmedText } from '@quillstead/types/untested-values'
import { ArtifactFailure } from '../model/artifact-failure.ts'
import type { PresentationQualitySummary } from '../model/presentation-record.ts'
import { checkHtmlDeliveryProof } from './html-delivery-proof.ts'
import { pageTitle } from './page-title.ts'
import { normalizePresentationQuality, requireSameTemplateRef, type SlideDocument } from './quality-summary.ts'

export interface CheckedSlides {
  slidespec: unknown
  quality: PresentationQualitySummary
  pages: { id: string; title: string }[]
}

/** Refuses a presentation whose description and quality report don't belong to its manifest. */
export function checkSlideSpecAgainstManifest(
  manifest: EditablePresentationManifest,
  slidespec: unknown,
  quality: unknown,
): CheckedSlides {
  if (manifest.schemaVersion === 'presentation-document/1') {
    return checkHtmlDeliveryProof(manifest, slidespec, quality)
  }
  if (!isSlideSpec(slidespec)) throw new ArtifactFailure('slidespecPages')
  // A known version isn't enough, it must be the manifest's own: 'slidespec/2' under a manifest of
  // 'slidespec/3' is refused.
  if (slidespec.version !== manifest.schemaVersion || slidespec.pages.length !== manifest.pageCount) {
    throw new ArtifactFailure('slidespecMismatch')
  }
  if (manifest.schemaVersion !== 'slidespec/1') checkNativePages(manifest, slidespec)

  const summary = normalizePresentationQuality(quality, manifest, slidespec)
  // The manifest's claims are held against the normalized summary, not against the raw report.
  if (summary.qa_status !== manifest.qaStatus || summary.issue_count !== manifest.issueCount) {
    throw new ArtifactFailure('slidespecMismatch')
  }
  // Blank ids and titles get a substitute counted from 1, so a page at index 2 without an id
  // becomes `slide-3`.
  const pages = slidespec.pages.map(({ id, title, content }, index) => ({
    id: trimmedText(id) || `slide-${index + 1}`,
    title:
      trimmedText(title) || trimmedText(isJsonObject(content) && content.title) || pageTitle(manifest.title, index + 1),
  }))
  return { slidespec, quality: summary, pages }
}

function checkNativePages(manifest: EditablePresentationManifest, slidespec: SlideDocument): void {
  requireSameTemplateRef(slidespec.template_ref, manifest.templateRef)
  if (slidespec.output_sha256 !== manifest.presentation.sha256) throw new ArtifactFailure('slidespecMismatch')
  const ids = new Set<unknown>()
  for (const { id, layout_id, slots } of slidespec.pages) {
    // Ids must be unique within the document: a second page with 'p1' is refused.
    if (!trimmedText(id) || ids.has(id) || !trimmedText(layout_id) || !isJsonObject(slots)) {
      throw new ArtifactFailure('slidespecNativePages')
    }
    ids.add(id)
    // Empty `slots` pass, since `every` holds for no entries.
    const areKnown = Object.values(slots).every((slot) => isJsonObject(slot) && SLOT_TYPES.has(slot.type))
    if (!areKnown) throw new ArtifactFailure('slidespecSlots')
  }
}

const SLOT_TYPES: ReadonlySet<unknown> = new Set(['text', 'image', 'table', 'chart'])
const VERSIONS: ReadonlySet<unknown> = new Set(['slidespec/1', 'slidespec/2', 'slidespec/3'])

/**
 * Vouches for the version and for pages that are objects, not for the fields in them. Those stay
 * untested, which is why the callers check or trim each one they use.
 */
function isSlideSpec(value: unknown): value is JsonObject & SlideDocument {
  return (
    isJsonObject(value) && VERSIONS.has(value.version) && Array.isArray(value.pages) && value.pages.every(isJsonObject)
  )
}
