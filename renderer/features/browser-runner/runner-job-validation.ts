/*
 * Checks a job and throws an error with a code at the first rule it breaks. The head comes first,
 * then the number and size of the files, the program itself, the outputs and, for Python with a
 * file layout, the places of all files together. Later steps rely on earlier ones: sums are
 * compared with limits already known to be positive counts, and path keys are made from paths
 * already checked.
 */
import { sameBytes } from '@quillstead/agent-protocol/codec'
import { isCount } from '@quillstead/types/untested-values'
import { isCanonicalUuid } from '@quillstead/types/uuid'
import { BrowserRunnerContractError, ensure } from './runner-contract-error.ts'
import { isMediaType, pathKey, requireRunnerFile, requireRunnerPath, type BrowserRunnerFile } from './runner-file.ts'
import {
  JOB_SCHEMA,
  MAX_DECLARED_OUTPUTS,
  MAX_LOG_BYTES,
  programFiles,
  type BrowserRunnerJob,
  type BrowserRunnerLimits,
  type BrowserRunnerOutputDeclaration,
} from './runner-job.ts'
import { requireSoundProgram } from './runner-program-validation.ts'

const MAX_WORKSPACE_INPUTS = 10_000
const MAX_OTHER_INPUTS = 128
/** The runner puts it beside the program. */
const RESERVED_PATH = 'quillstead_io.py'

/** Throws what is wrong first. */
export function validateBrowserRunnerJob(job: BrowserRunnerJob): void {
  const { limits, program, inputs } = job
  requireSoundHead(job)
  const files = [...programFiles(program), ...inputs]
  const maxInputs = program.kind === 'python' && program.workspace ? MAX_WORKSPACE_INPUTS : MAX_OTHER_INPUTS
  // The fixed cap covers the inputs alone, while the job's own limit covers the program's files
  // too. A Python source with one input needs a limit of at least 2.
  ensure(
    inputs.length <= maxInputs && files.length <= limits.maximumFiles,
    'runner_input_file_limit',
    'Browser input file limit exceeded',
  )
  const inputBytes = measureFiles(files)
  ensure(inputBytes <= limits.maximumInputBytes, 'runner_input_bytes_limit', 'Browser input byte limit exceeded')
  requireSoundProgram(job)
  requireSoundOutputs(job)
  if (program.kind === 'python' && program.fileLayout) requireSeparatePlaces([...files, ...job.declaredOutputs])
}

/**
 * Checked after each addition, since sums past 2 ** 53 - 1 lose exactness and no longer compare
 * reliably with a limit. The code tells the caller's inputs from its outputs.
 */
export function addBytes(sum: number, length: number, code: string): number {
  const total = sum + length
  ensure(Number.isSafeInteger(total), code, 'Browser byte accounting overflowed')
  return total
}

function requireSoundHead(job: BrowserRunnerJob): void {
  const { executionLifetime } = job
  ensure(
    executionLifetime === undefined || executionLifetime === 'runtime-activity',
    'runner_execution_lifetime_invalid',
    'Unsupported execution lifetime owner',
  )
  ensure(job.schemaVersion === JOB_SCHEMA, 'runner_job_schema_invalid', 'Unsupported Browser Runner job schema')
  ensure(isCanonicalUuid(job.jobId), 'runner_job_id_invalid', 'Browser job id is invalid')
  // Lowercase parts joined by single marks, then a number without leading zeros: test-runner@1
  // passes, test-runner@01 doesn't.
  const isRelease = /^[a-z][a-z\d]*([._-][a-z\d]+)*@[1-9]\d*$/.test(job.runtimeRelease)
  ensure(isRelease, 'runner_release_invalid', 'Browser runtime release is invalid')
  ensure(
    job.securityProfile === 'safe-offline',
    'runner_security_profile_invalid',
    'Browser security profile is invalid',
  )
  ensure(job.engine === job.program.kind, 'runner_engine_mismatch', 'Browser engine and program do not match')
  ensure(areLimits(job.limits), 'runner_limits_invalid', 'Browser resource limits are invalid')
}

function areLimits(limits: BrowserRunnerLimits): boolean {
  const { maximumStdoutBytes, maximumStderrBytes } = limits
  // These need only be positive counts. The two log limits also have a fixed ceiling of 51,200
  // bytes.
  const all = [limits.wallTimeMillis, limits.maximumInputBytes, limits.maximumOutputBytes, limits.maximumFiles]
  const areCounts = [...all, maximumStdoutBytes, maximumStderrBytes].every((limit) => isCount(limit) && limit > 0)
  return areCounts && maximumStdoutBytes <= MAX_LOG_BYTES && maximumStderrBytes <= MAX_LOG_BYTES
}

function measureFiles(files: readonly BrowserRunnerFile[]): number {
  const paths = new Set<string>()
  const contents = new Map<string, Uint8Array>()
  let total = 0
  for (const file of files) {
    requireRunnerFile(file)
    // Case is folded, so MAIN.py collides with main.py.
    const key = pathKey(file.path)
    ensure(!paths.has(key), 'runner_duplicate_path', 'Browser input path is duplicated')
    paths.add(key)

    // The runner keeps one copy of each content.
    const identity = JSON.stringify([file.sha256, file.byteLength, file.mediaType])
    // The first file with an identity sets the bytes that later ones must match. For that file the
    // comparison by reference is enough.
    const known = contents.get(identity) ?? file.bytes
    const isSame = known === file.bytes || sameBytes(known, file.bytes)
    ensure(isSame, 'runner_content_identity_conflict', 'Browser content identity is inconsistent')
    contents.set(identity, known)
    // Repeated content counts each time: two files with the same 5 bytes add 10.
    total = addBytes(total, file.byteLength, 'runner_input_bytes_overflow')
  }
  return total
}

function requireSoundOutputs({ declaredOutputs, limits }: BrowserRunnerJob): void {
  ensure(
    declaredOutputs.length <= MAX_DECLARED_OUTPUTS,
    'runner_output_file_limit',
    'Browser output file limit exceeded',
  )
  // Starts empty, so an input's path is no duplicate here. Clashes between inputs and outputs are
  // left to the check for Python layouts.
  const paths = new Set<string>()
  let total = 0
  for (const output of declaredOutputs) {
    requireRunnerPath(output.path)
    ensure(isDeclaration(output), 'runner_output_declaration_invalid', 'Browser output declaration is invalid')
    const key = pathKey(output.path)
    ensure(!paths.has(key), 'runner_duplicate_path', 'Browser output path is duplicated')
    paths.add(key)
    // Adds up what the outputs may take, not what they will: two of 600 bytes break a limit of
    // 1000.
    total = addBytes(total, output.maximumByteLength, 'runner_output_bytes_overflow')
  }
  ensure(total <= limits.maximumOutputBytes, 'runner_output_bytes_limit', 'Declared Browser output limit exceeded')
}

function isDeclaration({ mediaType, maximumByteLength, required }: BrowserRunnerOutputDeclaration): boolean {
  return isMediaType(mediaType) && isCount(maximumByteLength) && maximumByteLength > 0 && typeof required === 'boolean'
}

/** No file may take the place of another one, or of a folder that another one needs. */
function requireSeparatePlaces(files: readonly { path: string }[]): void {
  // The reserved name joins the list, so a file called QuillStead_IO.py counts as a repeat.
  const paths = [RESERVED_PATH, ...files.map(({ path }) => pathKey(path))]
  const taken = new Set(paths)
  // Gives each folder above a file: a/b/c.txt leads to a and a/b.
  const foldersOf = (path: string) => [...path.matchAll(/\//g)].map(({ index }) => path.slice(0, index))
  // A set smaller than the list means a repeated path. Otherwise a folder that is itself a listed
  // file gives the clash away, as main.py does for main.py/out.
  if (taken.size === paths.length && !paths.some((path) => foldersOf(path).some((folder) => taken.has(folder)))) return
  throw new BrowserRunnerContractError(
    'runner_python_path_conflict',
    'Python source, inputs and outputs must have distinct, non-overlapping paths',
  )
}
