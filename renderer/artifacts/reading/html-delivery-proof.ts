/*
 * Compares the manifest of a presentation with its document and its quality report, and gives back
 * what the preview needs: the document, a summary of its quality and a titled list of pages. The
 * shapes are checked first, then the digests that tie the report to this document and this .pptx,
 * then the pages one by one. Every check goes through demand, so a mismatch of whatever sort ends
 * in the same failure. Values from the document and the report are unknown to the type system and
 * are reached through memberOf or after a check that they are objects.
 */
import type {
  EditablePresentationManifest,
  HtmlPresentationDelivery,
} from '@quillstead/artifact-contract/editable-presentation-manifest'
import { isJsonObject, type JsonObject } from '@quillstead/types/json-object'
import { ArtifactFailure } from '../model/artifact-failure.ts'
import type { PresentationQualitySummary } from '../model/presentation-record.ts'
import { pageTitle } from './page-title.ts'
import { distinctTexts, groupQualityDiagnostics } from './quality-summary.ts'

/** Refuses a presentation made of web pages, unless its report proves that the pictures show the delivered .pptx. */
export function checkHtmlDeliveryProof(
  manifest: EditablePresentationManifest,
  document: unknown,
  report: unknown,
): { slidespec: unknown; quality: PresentationQualitySummary; pages: { id: string; title: string }[] } {
  const { htmlDelivery: delivery, pageCount, title } = manifest
  demand(delivery && isJsonObject(document) && isJsonObject(report))
  demand(document.version === 'presentation-document/1')
  const { diagnostics } = report
  // The manifest sets the number of pages. A document with more or fewer is refused, so the lists
  // can be walked by one index.
  const pages = listOf(document.pages, pageCount)
  demand(Array.isArray(diagnostics) && isReportOf(manifest, report))
  demand(isProofOf(delivery, report, manifest.presentation.sha256))

  const images = listOf(memberOf(report.delivery_proof, 'page_images'), pageCount)
  const ids = new Set<unknown>()
  const titled = pages.map((page, index) => {
    // A page that is no object becomes an empty one, whose missing id then fails the check below.
    const { id, root, title: own } = isJsonObject(page) ? page : {}
    const delivered = delivery.pages[index]
    const image = images[index]
    // Document, delivery and pictures must name the same page at the same place. An id that comes
    // twice is refused, even if the other lists repeat it too.
    demand(typeof id === 'string' && !ids.has(id) && isJsonObject(root) && delivered?.id === id)
    demand(memberOf(image, 'page_id') === id && memberOf(image, 'sha256') === delivered.image.sha256)
    ids.add(id)
    // A title that is missing or blank gives way to one made from the presentation's title and the
    // page number, counted from 1.
    return { id, title: typeof own === 'string' && own.trim() ? own : pageTitle(title, index + 1) }
  })
  // One diagnostic of severity 'error' refuses the whole presentation; others go on into the
  // summary.
  demand(diagnostics.every((diagnostic) => memberOf(diagnostic, 'severity') !== 'error'))

  // The checks have held by now, so the status is set here and not copied from the report, whose
  // own is 'awaiting_visual_review'.
  const quality: PresentationQualitySummary = {
    version: 'presentation-quality/2',
    qa_status: 'passed',
    ...groupQualityDiagnostics(diagnostics, pages as readonly JsonObject[]),
    templates_used: distinctTexts(pages.map((page) => memberOf(memberOf(page, 'origin'), 'layout_id'))),
  }
  return { slidespec: document, quality, pages: titled }
}

/**
 * The digests of document and .pptx are asked for twice, of the report and of the native proof
 * within it, so that neither can belong to another build.
 */
function isReportOf({ document, presentation, pageCount }: EditablePresentationManifest, report: JsonObject): boolean {
  const proof = report.native_proof
  return (
    report.version === 'presentation-quality/2' &&
    report.status === 'awaiting_visual_review' &&
    report.document_sha256 === document.sha256 &&
    report.output_sha256 === presentation.sha256 &&
    report.page_count === pageCount &&
    memberOf(proof, 'status') === 'passed' &&
    memberOf(proof, 'document_sha256') === document.sha256 &&
    memberOf(proof, 'output_sha256') === presentation.sha256
  )
}

/** Whether the pictures were drawn of that .pptx, with the fonts of the delivery. */
function isProofOf(delivery: HtmlPresentationDelivery, report: JsonObject, pptxSha256: string): boolean {
  const { delivery_proof: proof, environment } = report
  if (!isJsonObject(proof) || proof.status !== 'passed' || proof.source_sha256 !== pptxSha256) return false
  if (memberOf(environment, 'fonts') !== delivery.fontProfileSha256) return false
  if (delivery.proofVersion === 1) {
    return proof.version === 'presentation-delivery-proof/1' && proof.pdf_sha256 === delivery.pdf?.sha256
  }
  // The second version carries evidence of fonts and text layout in place of the digest of a PDF.
  // The mere presence of pdf_sha256 refuses it, even with null, and the renderer must be the one
  // the environment names.
  const fonts = proof.font_evidence
  return (
    proof.version === 'presentation-delivery-proof/2' &&
    !Object.hasOwn(proof, 'pdf_sha256') &&
    memberOf(fonts, 'format') === 'rendered-pdf-font-inventory/1' &&
    isSha256(memberOf(fonts, 'source_sha256')) &&
    isSha256(proof.text_layout_sha256) &&
    proof.renderer_fingerprint === memberOf(environment, 'final_renderer')
  )
}

/**
 * Returns the value as a list, so that callers need no further check of type or length.
 */
function listOf(value: unknown, length: number): readonly unknown[] {
  demand(Array.isArray(value) && value.length === length)
  return value
}

/**
 * Gives undefined for what is no object, so calls can be nested: a missing origin leads to a
 * missing layout_id, not to a TypeError.
 */
function memberOf(value: unknown, key: string): unknown {
  return isJsonObject(value) ? value[key] : undefined
}

/**
 * Digits in upper case don't count.
 */
function isSha256(value: unknown): boolean {
  return typeof value === 'string' && /^[0-9a-f]{64}$/.test(value)
}

/**
 * As an assertion it also narrows types: after demand(isJsonObject(report)), the members of report
 * can be read.
 */
function demand(condition: unknown): asserts condition {
  if (!condition) throw new ArtifactFailure('deliveryMismatch')
}
