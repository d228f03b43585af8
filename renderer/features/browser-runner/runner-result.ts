/*
 * Decides whether a runner's result may stand for a job. First the shape is compared with what the
 * job declared and allowed, then the output bytes are hashed against their digests, and last the
 * receipt is computed anew and compared. The order matters: the later steps walk through lists and
 * members that the first has checked. The first broken rule throws, so nothing of a faulty result
 * is used.
 */
import { sha256Hex } from '@quillstead/types/digests'
import { isCount } from '@quillstead/types/untested-values'
import { utf8Length } from '@quillstead/types/utf8'
import { isWritableInWorkspace } from './execution-workspace.ts'
import { BrowserRunnerContractError, ensure } from './runner-contract-error.ts'
import {
  haveTheirDigests,
  isDigest,
  requireRunnerFile,
  requireRunnerPath,
  type BrowserRunnerFile,
} from './runner-file.ts'
import { MAX_DECLARED_OUTPUTS, MAX_LOG_BYTES, type BrowserRunnerJob } from './runner-job.ts'
import { addBytes } from './runner-job-validation.ts'

/** What came of a job. */
export interface BrowserRunnerResult {
  schemaVersion: typeof RESULT_SCHEMA
  jobId: string
  status: (typeof STATUSES)[number]
  /** None unless the job is completed. */
  outputs: readonly BrowserRunnerFile[]
  diagnostics: readonly BrowserRunnerDiagnostic[]
  /** The ends of both logs. */
  stdoutTail: string
  stderrTail: string
  /**
   * `outputBytes` and `outputFiles` must agree with the outputs that came along, so an
   * unsuccessful result has 0 in both.
   */
  metrics: { wallTimeMillis: number; inputBytes: number; outputBytes: number; outputFiles: number }
  /** The receipt: a digest of all else. */
  resultHash: string
}

export interface BrowserRunnerDiagnostic {
  code: string
  severity: 'info' | 'warning' | 'error'
  message: string
  path?: string
  line?: number
  column?: number
}

const RESULT_SCHEMA = 'quillstead.browser-runner-result/1'
/** With it a program that ran in a workspace tells what the whole tree is like now. */
const WORKSPACE_DELTA = '__workspace_delta__.json'

const STATUSES = ['completed', 'failed', 'cancelled', 'resource-exceeded', 'indeterminate'] as const
const SEVERITIES = ['info', 'warning', 'error']
const MAX_DIAGNOSTICS = 200
/**
 * Counted in UTF-16 units by `length`, unlike the message, which is measured in UTF-8 bytes.
 */
const MAX_CODE_LENGTH = 128
const MAX_MESSAGE_BYTES = 4096

/** Nobody may see a result before: the runner's word alone counts for nothing. */
export async function verifyBrowserRunnerResult(job: BrowserRunnerJob, result: BrowserRunnerResult): Promise<void> {
  validateBrowserRunnerResult(job, result)
  ensure(
    await haveTheirDigests(result.outputs),
    'runner_output_hash_mismatch',
    'Browser output bytes do not match their hash',
  )
  // The receipt holds the digests of the outputs and not their bytes. It covers the bytes only
  // because the step before has matched the two.
  ensure(
    (await computeResultReceiptHash(result)) === result.resultHash,
    'runner_result_hash_mismatch',
    'Browser result receipt does not match its terminal fields',
  )
}

/** Looks at everything but the bytes. */
export function validateBrowserRunnerResult(job: BrowserRunnerJob, result: BrowserRunnerResult): void {
  const { outputs, diagnostics, status } = result
  const isOfJob = result.schemaVersion === RESULT_SCHEMA && result.jobId === job.jobId
  ensure(isOfJob, 'runner_result_identity_invalid', 'Browser result identity is invalid')
  ensure(STATUSES.includes(status), 'runner_result_status_invalid', 'Browser result status is invalid')
  // A workspace may return as many files as the job allows, plus one for the delta: a limit of 100
  // files gives 101 outputs.
  const maxOutputs = workspaceOf(job) ? job.limits.maximumFiles + 1 : MAX_DECLARED_OUTPUTS
  // Has to come before the loops below, which would otherwise run over something that isn't a
  // list, or is far too long.
  ensure(
    isListOf(outputs, maxOutputs) && isListOf(diagnostics, MAX_DIAGNOSTICS),
    'runner_result_collection_limit',
    'Browser result collection limit exceeded',
  )
  ensure(
    isLogTail(result.stdoutTail, job.limits.maximumStdoutBytes) &&
      isLogTail(result.stderrTail, job.limits.maximumStderrBytes),
    'runner_result_log_limit',
    'Browser result log limit exceeded',
  )
  // From here on any other status means an empty list, so its outputs measure 0 bytes.
  ensure(
    status === 'completed' || outputs.length === 0,
    'runner_failed_result_has_outputs',
    'Unsuccessful Browser result cannot contain outputs',
  )
  const outputBytes = measureOutputs(job, outputs)
  if (status === 'completed') requireCompleteOutputs(job, outputs)
  for (const diagnostic of diagnostics) requireDiagnostic(diagnostic)
  ensure(
    areMetrics(job, result, outputBytes) && isDigest(result.resultHash),
    'runner_metrics_invalid',
    'Browser result metrics or hash are invalid',
  )
}

/** The runner writes the same text, so every member has its place. */
export function computeResultReceiptHash(result: BrowserRunnerResult): Promise<string> {
  const { metrics } = result
  // Leaves out `resultHash`, which can't be part of its own digest. Renaming or moving a member
  // changes the text, and then no runner's hash would match any more.
  const receipt = {
    schema_version: result.schemaVersion,
    job_id: result.jobId,
    status: result.status,
    outputs: result.outputs.map((output) => ({
      path: output.path,
      media_type: output.mediaType,
      sha256: output.sha256,
      byte_length: output.byteLength,
    })),
    diagnostics: result.diagnostics.map(({ code, severity, message, path = null, line = null, column = null }) => {
      // Missing values become null, because `JSON.stringify` leaves out members that are undefined
      // and the text would differ.
      return { code, severity, message, path, line, column }
    }),
    stdout_tail: result.stdoutTail,
    stderr_tail: result.stderrTail,
    metrics: {
      wall_time_millis: metrics.wallTimeMillis,
      input_bytes: metrics.inputBytes,
      output_bytes: metrics.outputBytes,
      output_files: metrics.outputFiles,
    },
  }
  return sha256Hex(new TextEncoder().encode(JSON.stringify(receipt)))
}

/**
 * Checks each output on its own, then their sum: with a limit of 1,000 bytes, outputs of 600 and
 * 500 are refused though each would fit alone. The sum is later compared with the metrics.
 */
function measureOutputs(job: BrowserRunnerJob, outputs: readonly BrowserRunnerFile[]): number {
  const paths = new Set<string>()
  let total = 0
  for (const output of outputs) {
    requireRunnerFile(output)
    requireExpected(job, output)
    ensure(!paths.has(output.path), 'runner_duplicate_path', 'Browser output path is duplicated')
    paths.add(output.path)
    total = addBytes(total, output.byteLength, 'runner_output_bytes_overflow')
  }
  ensure(total <= job.limits.maximumOutputBytes, 'runner_output_bytes_limit', 'Browser output byte limit exceeded')
  return total
}

function requireExpected(job: BrowserRunnerJob, { path, mediaType, byteLength }: BrowserRunnerFile): void {
  const declared = job.declaredOutputs.find((output) => output.path === path)
  const workspace = workspaceOf(job)
  // A declaration for the path goes first and settles the media type. Without one, only a
  // workspace program may return the file: either the delta, as JSON, or a file in some folder
  // that the workspace lets it write. Another file at the top level is refused.
  const isExpected = declared
    ? declared.mediaType === mediaType
    : workspace !== undefined &&
      (path === WORKSPACE_DELTA
        ? mediaType === 'application/json'
        : path.includes('/') && isWritableInWorkspace(workspace, path))
  ensure(isExpected, 'runner_output_contract_mismatch', 'Browser output does not match its declaration')
  // Files without a declaration have no limit of their own here and count only towards the total.
  ensure(
    !declared || byteLength <= declared.maximumByteLength,
    'runner_output_contract_mismatch',
    'Browser output exceeds its declared limit',
  )
}

function requireCompleteOutputs(job: BrowserRunnerJob, outputs: readonly BrowserRunnerFile[]): void {
  const paths = new Set(outputs.map(({ path }) => path))
  // Asked only of completed jobs. A workspace run that changed nothing must still return its
  // delta.
  ensure(
    !workspaceOf(job) || paths.has(WORKSPACE_DELTA),
    'runner_workspace_receipt_missing',
    'Workspace execution must return a complete candidate manifest',
  )
  // An optional output may be missing. Unknown ones were refused before, so only the required
  // paths are looked for.
  const isComplete = job.declaredOutputs.every(({ path, required }) => !required || paths.has(path))
  ensure(isComplete, 'runner_required_output_missing', 'Required Browser output is missing')
}

function requireDiagnostic({ code, severity, message, path, line, column }: BrowserRunnerDiagnostic): void {
  const isSaid =
    isText(code) &&
    code.length > 0 &&
    code.length <= MAX_CODE_LENGTH &&
    SEVERITIES.includes(severity) &&
    isMessage(message)
  if (!isSaid) throw invalidDiagnostic('Browser diagnostic is invalid')
  if (path !== undefined) requireRunnerPath(path)
  if (!isPosition(line)) throw invalidDiagnostic('Browser diagnostic line is invalid')
  if (!isPosition(column)) throw invalidDiagnostic('Browser diagnostic column is invalid')
}

function areMetrics(job: BrowserRunnerJob, { metrics, outputs }: BrowserRunnerResult, outputBytes: number): boolean {
  // A job that lives by its runtime's activity may take longer than its wall time. For others a
  // missing `metrics` gives false here, as undefined compared with a number is false.
  const isInTime = job.executionLifetime === 'runtime-activity' || metrics?.wallTimeMillis <= job.limits.wallTimeMillis
  return (
    isCount(metrics?.wallTimeMillis) &&
    isInTime &&
    isCount(metrics.inputBytes) &&
    metrics.outputBytes === outputBytes &&
    metrics.outputFiles === outputs.length
  )
}

function workspaceOf({ program }: BrowserRunnerJob) {
  // Undefined for a Python program with a file layout too, so its outputs are held to the
  // declarations alone.
  return program.kind === 'python' ? program.workspace : undefined
}

function isListOf(value: unknown, maxLength: number): boolean {
  return Array.isArray(value) && value.length <= maxLength
}

function isLogTail(value: unknown, maxBytes: number): boolean {
  // The job's own limit can only tighten the general one: the smaller of the two counts, in UTF-8
  // bytes.
  return isText(value) && utf8Length(value) <= Math.min(maxBytes, MAX_LOG_BYTES)
}

function isMessage(value: unknown): boolean {
  // Text of nothing but white space is no message.
  return isText(value) && value.trim() !== '' && utf8Length(value) <= MAX_MESSAGE_BYTES
}

function isPosition(value: unknown): boolean {
  // Lines and columns count from 1, so 0 is refused, while leaving them out is allowed.
  return value === undefined || (isCount(value) && value > 0)
}

function isText(value: unknown): value is string {
  return typeof value === 'string'
}

function invalidDiagnostic(message: string): BrowserRunnerContractError {
  return new BrowserRunnerContractError('runner_diagnostic_invalid', message)
}
