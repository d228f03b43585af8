import { lenientContentRef } from '@quillstead/agent-runtime-product-client/page'
import { isJsonObject, type JsonObject } from '@quillstead/types/json-object'
import { listOrEmpty, trimmedText } from '@quillstead/types/untested-values'
import { hasText, translate, translateValue } from '../../../shell/text/translate.ts'
import { resolveToolPresentation } from '../presentations.ts'
import type {
  PresentationBlock,
  PresentationMetric,
  PresentationPage,
  PresentationPreview,
  PresentationReadScope,
} from '../types/blocks.ts'
import type { ToolCallView } from '../types/calls.ts'
import { collapseText } from '../values/clipping.ts'
import { counted, formatPageRanges, joinParts, labelled } from '../values/formats.ts'
import { payloadRecord, prettyJson } from '../values/json.ts'
import { isPositiveInteger, nonNegativeInteger } from '../values/numbers.ts'
import { firstList, recordOrEmpty } from '../values/readers.ts'

// The agent makes presentations by one tool, which does another step with each call.

const TOOL = 'artifact.presentation.author@1'
const VERSION = 'presentation-authoring-tool-result/1'
const ARGUMENT_FAILURE = 'tool.argument-protocol-diagnostics@1'
const MAX_PAGES = 12
const MAX_PREVIEWS = 80
const MAX_NOTICES = 6
/** The answer may be wrapped. */
const MAX_WRAPPINGS = 3

export function isPresentationAuthoringTool({
  name,
  presentationAlias,
}: Pick<ToolCallView, 'name' | 'presentationAlias'>): boolean {
  return resolveToolPresentation(name, presentationAlias)?.canonicalKey === TOOL
}

/** What the step does; empty for other tools. */
export function presentationAuthoringLabel(call: ToolCallView): string {
  return isPresentationAuthoringTool(call) ? operationLabel(presentationOperation(call)) : ''
}

/** What the step has done and found. Nothing for other tools. */
export function buildPresentationOperationModel(call: ToolCallView): PresentationBlock | undefined {
  if (!isPresentationAuthoringTool(call)) return undefined
  const step = readStep(call)
  const { operation, pointer, state } = step
  const listed = listedPages(step)
  const pages = state === 'complete' || state === 'needs-revision' ? pagesOf(listed, operation) : []
  const previews = previewsOf(step)
  const notices = noticesOf(step)
  const readScope = presentationReadScope(pointer)
  return {
    kind: 'presentation',
    operation,
    title: titleOf(step),
    ...outcomeOf(call, step),
    state,
    metrics: metricsOf(step),
    pages,
    pageCount: listed.length,
    previews,
    notices,
    hasDetails: pages.length > 0 || previews.length > 0 || notices.length > 0,
    ...(readScope && { readScope }),
  }
}

/** What the tool has answered; empty when that is nothing of its own. */
function presentationAuthoringResult({ result, resultText }: ToolCallView): JsonObject {
  let value: unknown = payloadRecord(result ?? resultText)
  for (let wrapping = 0; wrapping < MAX_WRAPPINGS; wrapping++) {
    const record = recordOrEmpty(value)
    if (record.version === VERSION) return record
    value = [record.result, record.data].find(isJsonObject)
    if (!value) return record
  }
  return {}
}

function presentationOperation(call: ToolCallView, result = presentationAuthoringResult(call)): string {
  return collapseText(call.arguments?.operation) || collapseText(result.operation)
}

/** Why the step has failed. */
function presentationFailureSummary(call: ToolCallView, result: JsonObject): string {
  const error = recordOrEmpty(result.error)
  const told = result.schema_version === ARGUMENT_FAILURE ? argumentFailure(trimmedText(error.kind), result) : undefined
  if (told) return told
  const code =
    trimmedText(call.errorCode) ||
    collapseText(result.error_code) ||
    collapseText(error.code) ||
    [call.resultText, call.result, call.detail, call.summary].map(spokenCode).find(Boolean) ||
    'other'
  const other = translate('desktop.toolResults.presentation.failures.other')
  return translateValue('desktop.toolResults.presentation.failures', code, undefined, other)
}

/** What is read, in words. */
export function presentationPointerText(pointer: string): string {
  const part = (['nodes', 'assets', 'theme'] as const).find((name) => pointer.includes(`/${name}`))
  const { layouts, pages } = segmentsOf(pointer)
  const text = joinParts(
    layouts !== undefined ? layoutNumber(layouts) : undefined,
    pages !== undefined ? slideNumber(pages) : undefined,
    part && translate(`desktop.toolResults.presentation.parts.${part}`),
  )
  if (text) return text
  const whole = (['layouts', 'pages'] as const).find((name) => pointer.startsWith(`/${name}`)) ?? 'whole'
  return translate(`desktop.toolResults.presentation.parts.${whole}`)
}

function presentationReadScope(pointer: string): PresentationReadScope | undefined {
  const { layouts: layout, pages: page } = segmentsOf(pointer)
  if (page !== undefined) return { kind: 'page', index: page, ...(layout !== undefined && { layout }) }
  return layout === undefined ? undefined : { kind: 'layout', index: layout }
}

/** What stands beside the step. Nothing for other tools. */
export function presentationDetailText(call: ToolCallView): string | undefined {
  const model = buildPresentationOperationModel(call)
  if (!model) return undefined
  const { state, summary, title, metrics, outcome } = model
  const metric = (...keys: Array<PresentationMetric['key']>) => metrics.find(({ key }) => keys.includes(key))?.value
  if (HINDERED.has(state)) return joinParts(metric('readScope'), summary)
  const ownTitle = title === presentationAuthoringLabel(call) ? undefined : title
  const text = joinParts(ownTitle, metric('pageCount'), metric('changes', 'page'), metric('readScope'))
  return text || (outcome || state === 'awaiting' ? summary : '')
}

/** One line for calls that read one thing in parts. Nothing when they do more than that. */
export function presentationReadGroupLabel(
  calls: readonly ToolCallView[],
): { readonly label: string; readonly summary: string } | undefined {
  const steps = calls.map((call) => ({ call, model: buildPresentationOperationModel(call) }))
  const operation = steps[0]?.model?.operation ?? ''
  const label = READ_GROUPS.get(operation)
  if (calls.length < 2 || !label) return undefined
  const isPlain = steps.every(
    ({ model }) =>
      model?.operation === operation &&
      !model.hasDetails &&
      model.outcome !== 'read-partial' &&
      (model.state === 'running' || model.state === 'complete'),
  )
  if (!isPlain || new Set(calls.map(subjectOf)).size > 1) return undefined
  const scopes = steps.map(({ model }) => model?.readScope)
  return { label: operationLabel(label), summary: readSummary(operation, scopes) }
}

/** A title for people: the tool names some pages by references of its own. */
function presentationDisplayTitle(value: unknown): string {
  const text = collapseText(value)
  return /^quillstead:(layout|page|document):/i.test(text) ? '' : text
}

const HINDERED = new Set<PresentationBlock['state']>(['failed', 'canceled', 'unknown', 'paused', 'needs-revision'])

/** Operations that only read, with the one whose label stands for several calls. */
const READ_GROUPS = new Map([
  ['describe', 'describe'],
  ['template', 'template'],
  ['read', 'read_content'],
  ['read_content', 'read_content'],
])

interface Step {
  readonly operation: string
  readonly state: PresentationBlock['state']
  /** The tool itself says so, too. */
  readonly isDone: boolean
  readonly pointer: string
  readonly result: JsonObject
  readonly parameters: JsonObject
  readonly value: JsonObject
  readonly artifact: JsonObject
  /** Of the pages in the draft, in their order. */
  readonly pageIds: readonly unknown[] | undefined
}

function readStep(call: ToolCallView): Step {
  const result = presentationAuthoringResult(call)
  const parameters = recordOrEmpty(call.arguments?.parameters)
  return {
    operation: presentationOperation(call, result),
    state: stateOf(call, result),
    isDone: result.version === VERSION && result.status === 'completed',
    pointer: collapseText(result.pointer) || collapseText(parameters.pointer),
    result,
    parameters,
    value: recordOrEmpty(result.value),
    artifact: recordOrEmpty(result.artifact),
    pageIds: firstList(recordOrEmpty(result.draft).page_ids),
  }
}

function stateOf({ executionStatus, error }: ToolCallView, { status, decision }: JsonObject): Step['state'] {
  if (executionStatus === 'unknown') return 'unknown'
  if (error) return 'failed'
  const needsRevision = status === 'needs_revision' || decision === 'needs_revision'
  return executionStatus === 'complete' && needsRevision ? 'needs-revision' : executionStatus
}

type Outcome = Pick<PresentationBlock, 'summary' | 'badge' | 'outcome'>

function outcomeOf(call: ToolCallView, step: Step): Outcome {
  const { operation, state, isDone, result, artifact } = step
  const usual = { badge: badge(state), outcome: null }
  if (state === 'failed') return { ...usual, summary: presentationFailureSummary(call, result) }
  if (state !== 'complete') return { ...usual, summary: summary(state) }
  const done = translate('desktop.toolResults.presentation.done')
  if (!isDone) return { ...usual, summary: done }
  if (result.requires_narrower_pointer === true) {
    return { summary: summary('read-partial'), badge: badge('read-partial'), outcome: 'read-partial' }
  }

  const isReady = artifact.status === 'ready' && trimmedText(artifact.artifact_id) !== ''
  const said = translateValue('desktop.toolResults.presentation.operations', [operation, 'done'], undefined, done)
  if (operation === 'compile') {
    return isReady
      ? { summary: summary('exported'), badge: badge('exported'), outcome: 'published' }
      : { summary: said, badge: badge('review-pending'), outcome: 'review-pending' }
  }
  if (operation === 'review' && result.decision === 'passed') {
    return { summary: summary('review-passed'), badge: badge('review-passed'), outcome: 'review-passed' }
  }
  if (operation === 'publish') {
    return isReady ? { summary: said, badge: badge('published'), outcome: 'published' } : { ...usual, summary: done }
  }
  return { ...usual, summary: said }
}

function metricsOf(step: Step): PresentationMetric[] {
  const { operation, pointer, parameters, artifact } = step
  const slides = slideCount(step)
  const changes = operation === 'edit' ? listOrEmpty(parameters.operations).length : 0
  const page = pageIndex(step)
  return [
    metric('pageCount', slides > 0 && counted('slides', slides)),
    metric('version', isPositiveInteger(artifact.version) && `v${artifact.version}`),
    metric('changes', changes > 0 && counted('changes', changes)),
    metric('readScope', ['template', 'read', 'read_content'].includes(operation) && presentationPointerText(pointer)),
    metric('page', page !== undefined && slideNumber(page)),
  ].flat()
}

function metric(key: PresentationMetric['key'], value: string | false): PresentationMetric[] {
  return value ? [{ key, label: translate(`desktop.toolResults.presentation.metrics.${key}`), value }] : []
}

function slideCount({ operation, result, value, parameters, pageIds }: Step): number {
  const previews = operation === 'compile' ? result.previews : undefined
  const isNew = operation === 'instantiate' || operation === 'begin'
  const planned = isNew ? [parameters.pages, recordOrEmpty(parameters.document).pages] : []
  return firstList(pageIds, value.pages, previews, ...planned)?.length ?? 0
}

function pageIndex({ operation, parameters, pageIds }: Step): number | undefined {
  return (
    indexIn(pageIds, parameters.page_id) ??
    (operation === 'insert_template' ? nonNegativeInteger(parameters.index) : undefined)
  )
}

function indexIn(pageIds: readonly unknown[] | undefined, pageId: unknown): number | undefined {
  return typeof pageId === 'string' ? nonNegativeInteger(pageIds?.indexOf(pageId)) : undefined
}

function listedPages({ operation, pointer, result, value }: Step): readonly unknown[] {
  const pages = listOrEmpty(value.pages)
  if (pages.length > 0) return pages
  return operation === 'template' && pointer === '/layouts' && Array.isArray(result.value)
    ? listOrEmpty(result.value)
    : listOrEmpty(value.layouts)
}

function pagesOf(listed: readonly unknown[], operation: string): PresentationPage[] {
  const numbered = operation === 'template' ? layoutNumber : slideNumber
  return listed
    .flatMap((element, index) => {
      const { title, name, description } = recordOrEmpty(element)
      const shown = presentationDisplayTitle(title) || presentationDisplayTitle(name)
      const detail = collapseText(description)
      return shown || detail
        ? [{ key: `page-${index}`, title: shown || numbered(index), ...(detail && { detail }) }]
        : []
    })
    .slice(0, MAX_PAGES)
}

/** Slides that aren't in the draft any more have no number. */
function previewsOf({ result, value, pageIds }: Step): PresentationPreview[] {
  const pages = listOrEmpty(value.pages)
  return listOrEmpty(result.previews)
    .slice(0, MAX_PREVIEWS)
    .flatMap((preview) => {
      const { page_id, image } = recordOrEmpty(preview)
      const index = indexIn(pageIds, page_id)
      const picture = lenientContentRef(image, 'image')
      if (index === undefined || !picture) return []
      const title = presentationDisplayTitle(recordOrEmpty(pages[index]).title)
      return [
        { number: index + 1, title: title ? labelled(slideNumber(index), title) : slideNumber(index), image: picture },
      ]
    })
    .toSorted((one, other) => one.number - other.number)
}

function noticesOf({ result, pageIds }: Step): string[] {
  return [...listOrEmpty(result.diagnostics), ...listOrEmpty(result.import_diagnostics)]
    .slice(0, MAX_NOTICES)
    .flatMap((diagnostic) => {
      const { message, page_id } = recordOrEmpty(diagnostic)
      const text = collapseText(message)
      const page = indexIn(pageIds, page_id)
      return text ? [page === undefined ? text : labelled(slideNumber(page), text)] : []
    })
}

function titleOf({ operation, parameters, value, artifact }: Step): string {
  const titles = [artifact.title, parameters.title, value.title].map(presentationDisplayTitle)
  return titles.find(Boolean) ?? operationLabel(operation)
}

function operationLabel(operation: string): string {
  const other = translate('desktop.toolResults.presentation.label')
  return translateValue('desktop.toolResults.presentation.operations', [operation, 'label'], undefined, other)
}

function summary(
  name: Exclude<Step['state'], 'complete' | 'failed'> | 'exported' | 'review-passed' | 'read-partial',
): string {
  return translate(`desktop.toolResults.presentation.summaries.${name}`)
}

function badge(name: Step['state'] | 'exported' | NonNullable<PresentationBlock['outcome']>): string {
  return translate(`desktop.toolResults.presentation.badges.${name}`)
}

/** The model's instructions couldn't be used. */
function argumentFailure(kind: string, result: JsonObject): string | undefined {
  const { parse, generation_limit } = recordOrEmpty(result.diagnostic)
  const { line, column } = recordOrEmpty(parse)
  const isPlaced = isPositiveInteger(line) && nonNegativeInteger(column) !== undefined
  let name = kind
  if (kind === 'malformed_json' && isPlaced) name = 'malformed_json_at'
  if (kind === 'truncated' && generation_limit === 'output_tokens') name = 'output_limit'
  const group = 'desktop.toolResults.presentation.argumentFailures'
  return hasText(group, name) ? translateValue(group, name, { line, column }) : undefined
}

function spokenCode(value: unknown): string | undefined {
  return /^Runtime failure: ([a-z_]+)\.?$/.exec(collapseText(value))?.[1]
}

function segmentsOf(pointer: string): { pages?: number; layouts?: number } {
  const numberAfter = (name: string) => {
    const digits = new RegExp(`/${name}/(\\d+)(?:/|$)`).exec(pointer)?.[1]
    return digits === undefined ? undefined : nonNegativeInteger(Number(digits))
  }
  return { pages: numberAfter('pages'), layouts: numberAfter('layouts') }
}

function slideNumber(index: number): string {
  return translate('desktop.toolResults.presentation.slideNumber', { number: index + 1 })
}

function layoutNumber(index: number): string {
  return translate('desktop.toolResults.presentation.layoutNumber', { number: index + 1 })
}

/** Whatever a call reads from. */
function subjectOf(call: ToolCallView): string {
  const { draft_id, template_ref, content_ref } = recordOrEmpty(call.arguments?.parameters)
  return prettyJson([draft_id, template_ref, content_ref])
}

function readSummary(operation: string, scopes: ReadonlyArray<PresentationReadScope | undefined>): string {
  const [first] = scopes
  if (!first || scopes.some((scope) => scope?.kind !== first.kind || scope.layout !== first.layout)) {
    return operation === 'describe' ? '' : counted('steps', scopes.length)
  }
  const numbers = formatPageRanges(scopes.map((scope) => scope!.index + 1))
  const what = first.kind === 'page' ? 'slideNumbers' : 'layoutNumbers'
  const layout = first.layout === undefined ? undefined : layoutNumber(first.layout)
  return joinParts(layout, translate(`desktop.toolResults.presentation.${what}`, { numbers }))
}
