/*
 * Checks the quality report of a slide specification and reshapes it for display. The general form
 * is tested first; then the schema version of the manifest decides whether the report passes
 * through as it is, or is tied to the template and the presentation and has its findings sorted by
 * page. A report of the wrong form fails as qualityMalformed, and one that speaks of something
 * else as slidespecMismatch.
 */
import type { EditablePresentationManifest } from '@quillstead/artifact-contract/editable-presentation-manifest'
import { isJsonObject, type JsonObject } from '@quillstead/types/json-object'
import {
  parsePresentationTemplateRef,
  type PresentationTemplateRef,
  samePresentationTemplateRef,
} from '@quillstead/types/presentation-template-ref'
import { ArtifactFailure } from '../model/artifact-failure.ts'
import type { PresentationQualitySummary, QualityIssue, QualityPageGroup } from '../model/presentation-record.ts'

export interface SlideDocument extends JsonObject {
  pages: readonly JsonObject[]
}

/** What the quality report of a slide specification says, for whoever looks at the slides. */
export function normalizePresentationQuality(
  quality: unknown,
  manifest: EditablePresentationManifest,
  slidespec: SlideDocument,
): PresentationQualitySummary {
  if (!isReport(quality)) throw new ArtifactFailure('qualityMalformed')
  const { version, qa_status, issue_count, diagnostics, templates_used } = quality
  // Reports of this schema have a whole number as version, where the later ones have a text. They
  // already list their templates, so the same object is returned without grouping.
  if (manifest.schemaVersion === 'slidespec/1') {
    const isWhole = Number.isSafeInteger(version) && Number(version) >= 1 && Array.isArray(templates_used)
    if (!isWhole) throw new ArtifactFailure('qualityMalformed')
    return quality as JsonObject & PresentationQualitySummary
  }
  if (version !== 'presentation-quality/1' || quality.native_editable !== true) {
    throw new ArtifactFailure('qualityMalformed')
  }
  requireSameTemplateRef(quality.template_ref, manifest.templateRef)
  const { sha256 } = manifest.presentation
  // Both the report and the pictures it judged have to stem from the very file that the manifest
  // names.
  if (quality.source_sha256 !== sha256 || quality.preview_source_sha256 !== sha256) {
    throw new ArtifactFailure('slidespecMismatch')
  }
  const groups = groupQualityDiagnostics(diagnostics, slidespec.pages)
  return {
    version: 'presentation-quality/1',
    qa_status,
    issue_count,
    diagnostics: groups.diagnostics,
    global_issues: groups.global_issues,
    templates_used: distinctTexts(slidespec.pages.map(({ layout_id }) => layout_id)),
  }
}

export function requireSameTemplateRef(value: unknown, expected: PresentationTemplateRef | undefined): void {
  const found = parsePresentationTemplateRef(value)
  // An unreadable reference, or a manifest without one, counts as a mismatch and not as nothing to
  // compare.
  if (!found || !expected || !samePresentationTemplateRef(found, expected)) {
    throw new ArtifactFailure('slidespecMismatch')
  }
}

/** Sorts the findings by the page that they are about. What is only worth knowing doesn't count. */
export function groupQualityDiagnostics(diagnostics: readonly unknown[], pages: readonly JsonObject[]) {
  // A Map keeps the order of insertion, so groups follow the first finding about each page and not
  // the page numbers: findings about pages 2, 1, 2 give the groups 2, 1.
  const groups = new Map<unknown, QualityPageGroup>()
  const global_issues: QualityIssue[] = []
  let issue_count = 0
  for (const diagnostic of diagnostics) {
    // Throws for anything that isn't an object with a code, a message and a known severity, which
    // is what makes the cast of diagnostic below hold.
    const issue = readIssue(diagnostic)
    if (issue.severity !== 'info') issue_count += 1
    const page_id = (diagnostic as JsonObject).page_id
    const position = pages.findIndex(({ id }) => id === page_id)
    // The test for text matters even when a position was found: a finding without page_id would
    // otherwise match a page without id, as undefined equals undefined.
    if (position < 0 || typeof page_id !== 'string') {
      global_issues.push(issue)
      continue
    }
    const group = groups.get(page_id) ?? { page_id, page_number: position + 1, issues: [] }
    groups.set(page_id, group)
    group.issues.push(issue)
  }
  return { diagnostics: [...groups.values()], global_issues, issue_count }
}

export function distinctTexts(values: readonly unknown[]): string[] {
  // The first appearance sets the order: 'cover', 'body', 'cover' gives 'cover', 'body'. Values
  // that aren't text are dropped.
  return [...new Set(values.filter((value) => typeof value === 'string'))]
}

function readIssue(diagnostic: unknown): QualityIssue {
  const { code, message, severity, node_id, slot_id } = isJsonObject(diagnostic) ? diagnostic : {}
  const isKnownSeverity = severity === 'info' || severity === 'warning' || severity === 'error'
  if (!isText(code) || !isText(message) || !isKnownSeverity) throw new ArtifactFailure('qualityMalformed')
  // A node_id that is text wins, even an empty one. Spreading false or '' below adds no property,
  // so without a usable id the issue has no element_id at all.
  const element_id = typeof node_id === 'string' ? node_id : slot_id
  return {
    kind: code,
    detail: message,
    ...(typeof element_id === 'string' && element_id && { element_id }),
    severity,
  }
}

function isReport(value: unknown): value is JsonObject & {
  qa_status: PresentationQualitySummary['qa_status']
  issue_count: number
  diagnostics: readonly unknown[]
} {
  if (!isJsonObject(value)) return false
  const { qa_status, issue_count, diagnostics } = value
  // Zero is a valid count. isSafeInteger already refuses a text such as '1', so Number() converts
  // nothing here and only satisfies the type.
  const hasCount = Number.isSafeInteger(issue_count) && Number(issue_count) >= 0
  return (qa_status === 'passed' || qa_status === 'needs_revision') && hasCount && Array.isArray(diagnostics)
}

function isText(value: unknown): value is string {
  return typeof value === 'string' && value.trim() !== ''
}
