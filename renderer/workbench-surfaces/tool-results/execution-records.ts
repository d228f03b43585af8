/*
 * Turns the answer of a finished tool call into a record of one execution, either a Python run or
 * an application build. Small readers check one value each and give undefined when it doesn't fit;
 * unlessMissing collects their results and gives up if one is undefined. Null marks an optional
 * part that is absent, so it gets through that check and becomes undefined just before the record
 * is put together. What was asked for comes from the call's arguments, what happened from its
 * answer.
 */
import { withoutAbsent } from '@quillstead/agent-runtime-product-client/product-record'
import { isJsonObject, type JsonObject } from '@quillstead/types/json-object'
import { trimmedText } from '@quillstead/types/untested-values'
import { isUuidText } from '@quillstead/types/uuid'
import type { ToolCallView } from './types/calls.ts'
import type {
  ApplicationBuildEngine,
  ExecutionDiagnostic,
  ExecutionInput,
  ExecutionMetrics,
  ExecutionOutputFile,
  ExecutionRecord,
  ExecutionRequestedOutput,
  ExecutionStatus,
} from './types/executions.ts'
import { innermostRecord } from './values/json.ts'
import { isPositiveInteger, nonNegativeInteger } from './values/numbers.ts'
import { recordOrEmpty } from './values/readers.ts'

// Whoever opens an execution relies on what it says. So these records are read strictly: a part that is missing or not
// as it should be is undefined, and then there is no record at all.

const MAX_INPUTS = 63
/**
 * A list of exactly this length passes. A longer one isn't cut but refused, and the record with
 * it.
 */
const MAX_DIAGNOSTICS = 128
/**
 * Compared as a whole, so an answer with another number at the end gives no record.
 */
const BUILD_SCHEMA = 'quillstead.application-build-execution/1'

/** What a call has run of the user's Python files. */
export function pythonFileExecutionRecord(call: ToolCallView): ExecutionRecord | undefined {
  // Undefined as long as the call isn't complete, so a running call has no record yet.
  const answer = answerOf(call)
  if (!answer) return undefined
  const { source_file_id, source_version, inputs, output, ...args } = call.arguments ?? {}
  const source = recordOrEmpty(args.source)
  // The file may be named at the top of the arguments or within source; one valid id is enough.
  const file = namedFile(source_file_id, source.file_node_id)
  // Inputs that were left out become an empty list, but null isn't a list and costs the record.
  // Both outputs may be absent or null. The printed texts may be empty, yet they must be there.
  const parts = unlessMissing({
    executionId: uuidOf(answer.job_id),
    status: statusOf(answer.status),
    entrypoint: someText(args.entrypoint),
    inputs: inputs === undefined ? [] : listOf(inputs, MAX_INPUTS, inputOf),
    requestedOutput: ifPresent(output, requestedOutputOf),
    stdout: textOrNothing(answer.stdout),
    stderr: textOrNothing(answer.stderr),
    diagnostics: readExecutionDiagnostics(answer.diagnostics),
    metrics: metricsOf(answer.metrics),
    output: ifPresent(answer.output, readExecutionOutputFile),
    resultHash: sha256Of(answer.result_hash),
  })
  if (!file || !parts) return undefined
  // These three can't be spread as they are: the entrypoint belongs into source, and the two
  // outputs may be null. The version is read outside the check above, so a wrong one is only left
  // out.
  const { entrypoint, requestedOutput, output: produced, ...rest } = parts
  return withoutAbsent<ExecutionRecord>({
    ...identityOf(call),
    ...rest,
    engine: 'python-pyodide',
    source: { kind: 'file', ...file, ...versionOf(source.version ?? source_version), entrypoint },
    requestedOutput: requestedOutput ?? undefined,
    output: produced ?? undefined,
  })
}

/** What a call has built of an application. It must be the one, in the version, for which the call asked. */
export function applicationBuildExecutionRecord(call: ToolCallView): ExecutionRecord | undefined {
  // The text of the result is read only when the result itself is null or undefined.
  const build = call.phase === 'complete' ? parseApplicationBuildExecution(call.result ?? call.resultText) : undefined
  if (!build) return undefined
  const { application_id, expected_version } = call.arguments ?? {}
  // Compared without conversion: the answer's version is a number by now, so 7 matches 7, while 8
  // or a missing argument doesn't. The check for a build above must stay first, or two missing ids
  // could pass as equal.
  if (build.applicationId !== uuidOf(application_id) || build.sourceVersion !== expected_version) return undefined
  // The hash of the source revision is required of a valid build but isn't passed on to the
  // record.
  const { applicationId, sourceVersion, entrypoint, sourceRevisionHash: _, ...rest } = build
  return withoutAbsent<ExecutionRecord>({
    ...identityOf(call),
    ...rest,
    source: { kind: 'application', artifactId: applicationId, version: sourceVersion, entrypoint },
    inputs: [],
  })
}

/**
 * A build after checking. Nothing in it is optional, so whoever holds one needs no further tests
 * for missing parts.
 */
interface ApplicationBuildExecution {
  readonly executionId: string
  readonly status: ExecutionStatus
  readonly engine: ApplicationBuildEngine
  readonly applicationId: string
  /**
   * A number even if the answer wrote it as text, so that it can be compared with the version
   * asked for.
   */
  readonly sourceVersion: number
  readonly entrypoint: string
  readonly sourceRevisionHash: string
  readonly stdout: string
  readonly stderr: string
  readonly diagnostics: readonly ExecutionDiagnostic[]
  readonly metrics: ExecutionMetrics
  readonly resultHash: string
}

function parseApplicationBuildExecution(value: unknown): ApplicationBuildExecution | undefined {
  // The answer may be wrapped or missing altogether; without a record the schema test fails and
  // nothing more is read.
  const answer = innermostRecord(value)
  if (answer?.schema_version !== BUILD_SCHEMA) return undefined
  // The tails fill the same fields as the full output of a Python run, so both kinds of record
  // read alike.
  return unlessMissing({
    executionId: uuidOf(answer.job_id),
    status: statusOf(answer.status),
    engine: oneOf(['static-validate', 'esbuild-wasm'], answer.engine),
    applicationId: uuidOf(answer.application_id),
    sourceVersion: writtenVersionOf(answer.source_version),
    entrypoint: someText(answer.entrypoint),
    sourceRevisionHash: sha256Of(answer.source_revision_hash),
    stdout: textOrNothing(answer.stdout_tail),
    stderr: textOrNothing(answer.stderr_tail),
    diagnostics: readExecutionDiagnostics(answer.diagnostics),
    metrics: metricsOf(answer.metrics),
    resultHash: sha256Of(answer.result_hash),
  })
}

/**
 * An empty list is fine, but a missing one is undefined and costs the record.
 */
function readExecutionDiagnostics(value: unknown): ExecutionDiagnostic[] | undefined {
  return listOf(value, MAX_DIAGNOSTICS, (item, index) => {
    const parts = unlessMissing({
      code: someText(item.code),
      severity: oneOf(['info', 'warning', 'error'], item.severity),
      message: someText(item.message),
      path: ifPresent(item.path, someText),
      line: ifPresent(item.line, positiveOf),
      column: ifPresent(item.column, positiveOf),
    })
    if (!parts) return undefined
    const { path, line, column, ...rest } = parts
    return withoutAbsent<ExecutionDiagnostic>({
      ...rest,
      id: [index, parts.code, path ?? '', line ?? 0, column ?? 0].join(':'),
      path: path ?? undefined,
      line: line ?? undefined,
      column: column ?? undefined,
    })
  })
}

function readExecutionOutputFile(value: unknown): ExecutionOutputFile | undefined {
  if (!isJsonObject(value)) return undefined
  // Unlike an input, a produced file needs both identities. A wrong file_artifact_id falls back to
  // file_id. A length of 0 is allowed.
  const parts = unlessMissing({
    artifactId: uuidOf(value.file_artifact_id) ?? uuidOf(value.file_id),
    resourceNodeId: uuidOf(value.file_node_id),
    filename: someText(value.filename),
    mediaType: someText(value.media_type),
    byteLength: nonNegativeInteger(value.byte_length),
    sha256: sha256Of(value.sha256),
  })
  // Read outside the check because it is optional: a wrong value is left out and the file still
  // stands.
  const artifactVersionId = uuidOf(value.file_artifact_version_id)
  return parts && { ...parts, ...(artifactVersionId && { artifactVersionId }), ...versionOf(value.version) }
}

/**
 * One input without a valid id or without a path makes listOf refuse them all.
 */
function inputOf(input: JsonObject): ExecutionInput | undefined {
  const file = namedFile(input.file_id, input.file_node_id)
  const path = someText(input.path)
  return file && path ? { ...file, ...versionOf(input.version), path } : undefined
}

function requestedOutputOf(value: unknown): ExecutionRequestedOutput | undefined {
  if (!isJsonObject(value)) return undefined
  // Only undefined counts as a limit left out, and it becomes null to pass the check. Any other
  // value has to be a positive integer.
  const parts = unlessMissing({
    path: someText(value.path),
    mediaType: someText(value.media_type),
    maximumByteLength: value.maximum_byte_length === undefined ? null : positiveOf(value.maximum_byte_length),
  })
  return parts && withoutAbsent({ ...parts, maximumByteLength: parts.maximumByteLength ?? undefined })
}

/**
 * All four counts are required, and each may be 0.
 */
function metricsOf(value: unknown): ExecutionMetrics | undefined {
  if (!isJsonObject(value)) return undefined
  return unlessMissing({
    wallTimeMillis: nonNegativeInteger(value.wall_time_millis),
    inputBytes: nonNegativeInteger(value.input_bytes),
    outputBytes: nonNegativeInteger(value.output_bytes),
    outputFiles: nonNegativeInteger(value.output_files),
  })
}

/**
 * These parts come from the call itself, not from its answer. The recordId is that of the timeline
 * row, while executionId is the job's.
 */
function identityOf({ id, toolCallId, runId, occurredAt }: ToolCallView) {
  return { recordId: id, sourceToolCallId: toolCallId, runId, occurredAt }
}

function answerOf({ phase, result, resultText }: ToolCallView): JsonObject | undefined {
  return phase === 'complete' ? innermostRecord(result ?? resultText) : undefined
}

/** A file has one of two identities, or both. */
function namedFile(fileId: unknown, nodeId: unknown) {
  // A wrong id is dropped without a word if the other one holds.
  const artifactId = uuidOf(fileId)
  const resourceNodeId = uuidOf(nodeId)
  if (!artifactId && !resourceNodeId) return undefined
  return { ...(artifactId && { artifactId }), ...(resourceNodeId && { resourceNodeId }) }
}

/**
 * Made for spreading: a wrong or missing version adds no property, rather than one that is
 * undefined.
 */
function versionOf(value: unknown): { version?: number } {
  return isPositiveInteger(value) ? { version: value } : {}
}

/**
 * The text 7 becomes the number 7 and a plain 7 passes as it is. Texts such as 07, 0 or 7.0 stay
 * texts, which positiveOf refuses.
 */
function writtenVersionOf(value: unknown): number | undefined {
  return positiveOf(typeof value === 'string' && /^[1-9]\d*$/.test(value) ? Number(value) : value)
}

function positiveOf(value: unknown): number | undefined {
  return isPositiveInteger(value) ? value : undefined
}

/**
 * An empty text is kept, since a program may print nothing. For names and messages someText is the
 * stricter choice.
 */
function textOrNothing(value: unknown): string | undefined {
  return typeof value === 'string' ? value : undefined
}

function someText(value: unknown): string | undefined {
  return trimmedText(value) || undefined
}

/**
 * The id is returned as it came, so comparing two of them is exact down to the case of their
 * letters.
 */
function uuidOf(value: unknown): string | undefined {
  return isUuidText(value) ? value : undefined
}

function sha256Of(value: unknown): string | undefined {
  return matching(/^[\da-f]{64}$/, value)
}

/**
 * The form has to be anchored at both ends, or a longer text that merely contains a match would
 * pass. What comes back is the trimmed text.
 */
function matching(form: RegExp, value: unknown): string | undefined {
  const text = trimmedText(value)
  return form.test(text) ? text : undefined
}

/**
 * The words are those of the answer, where cancelled has two l's; a call's own status is spelled
 * canceled and wouldn't be accepted.
 */
function statusOf(value: unknown): ExecutionStatus | undefined {
  return oneOf(['completed', 'failed', 'cancelled', 'resource_exceeded'], trimmedText(value))
}

/**
 * The const parameter keeps the words as literal types, so callers get their union back without
 * writing as const.
 */
function oneOf<const Word extends string>(words: readonly Word[], value: unknown): Word | undefined {
  return words.find((word) => word === value)
}

/** Null when there is nothing to read. */
function ifPresent<Part>(value: unknown, read: (value: unknown) => Part | undefined): Part | null | undefined {
  // Three outcomes to keep apart: null for absent, undefined for present but wrong, and otherwise
  // the part that was read.
  return value === undefined || value === null ? null : read(value)
}

/** All of them, or none when one isn't as it should be. */
function listOf<Part>(
  value: unknown,
  max: number,
  read: (item: JsonObject, index: number) => Part | undefined,
): Part[] | undefined {
  // The length is tested before the items are read, so an oversized list costs no work.
  if (!Array.isArray(value) || value.length > max) return undefined
  // An item that isn't an object becomes undefined, just like one that the reader refuses.
  const parts = value.map((item: unknown, index) => (isJsonObject(item) ? read(item, index) : undefined))
  return parts.includes(undefined) ? undefined : (parts as Part[])
}

/**
 * Takes undefined out of each part but leaves null in, so callers still have to deal with optional
 * parts that are absent.
 */
type Whole<Parts> = { [Name in keyof Parts]: Exclude<Parts[Name], undefined> }

/**
 * Just undefined counts as missing; null, 0, an empty text and an empty list pass. A part with
 * stdout empty and output null is whole, one with status undefined isn't. A key that isn't listed
 * at all goes unnoticed, so each required part must be written out.
 */
function unlessMissing<Parts extends object>(parts: Parts): Whole<Parts> | undefined {
  return Object.values(parts).includes(undefined) ? undefined : (parts as Whole<Parts>)
}
