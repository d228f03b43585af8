/*
 * Checks the validator of jobs and the verifier of results from outside, through tables of cases.
 * Small valid values are built once while the module loads, and the cases of refusal depart from
 * them so that one expected error code comes up. Jobs are checked synchronously and results
 * asynchronously, so a bad job throws and a bad result rejects. The last test writes a receipt out
 * by hand and compares its digest with the one in the fixture's result.
 */
import { expect, test } from 'vitest'
import { sha256Hex } from '@quillstead/types/digests'
import { WORKSPACE_SCHEMA, type ExecutionWorkspaceManifest } from './execution-workspace.ts'
import { fileOf, jobOf, pythonProgram, resultOf } from './runner-job.fixture.ts'
import type {
  BrowserRunnerJob,
  PresentationProgram,
  PythonEnvironmentProgram,
  WebProjectProgram,
} from './runner-job.ts'
import { validateBrowserRunnerJob } from './runner-job-validation.ts'
import { verifyBrowserRunnerResult, type BrowserRunnerDiagnostic, type BrowserRunnerResult } from './runner-result.ts'

/**
 * Well formed as a digest, but not that of any content here, so it passes the check of form and
 * fails only against real bytes.
 */
const DIGEST = 'a'.repeat(64)
const BUNDLE = 'application/vnd.quillstead.presentation-bundle'
/**
 * Awaited at the top level, because the tables below need finished values while the module loads.
 */
const python = await pythonProgram()
const text = await fileOf('data/a.txt', 'hello')
const output = { path: 'out.txt', mediaType: 'text/plain', maximumByteLength: 10, required: true }

/**
 * Only describes the folder and its one file. The bytes travel in the job's inputs, under the same
 * path and with the same digest and length.
 */
const workspace: ExecutionWorkspaceManifest = {
  schemaVersion: WORKSPACE_SCHEMA,
  revision: '1',
  cwd: 'work',
  entries: [
    { path: 'work', identity: null, kind: 'directory', readOnly: false },
    { ...describe(await fileOf('work/a.txt', 'hello')), identity: 'a', kind: 'file', readOnly: false },
  ],
}
/**
 * A Python program takes a workspace or a file layout, not both, so the layout that comes with the
 * spread has to be cleared.
 */
const inWorkspace = jobOf(
  { ...python, fileLayout: undefined, workspace },
  { inputs: [await fileOf('work/a.txt', 'hello')] },
)
const environment: PythonEnvironmentProgram = {
  kind: 'python-environment',
  spec: { requirements: ['rich'] },
  scopeKey: DIGEST,
}
const presentation: PresentationProgram = {
  kind: 'presentation',
  bundle: await fileOf('request.qsp', 'slides', BUNDLE),
  componentGeneration: '',
}
const slides = jobOf(presentation, { declaredOutputs: [{ ...output, path: 'result.qsp', mediaType: BUNDLE }] })
const site: WebProjectProgram = {
  kind: 'esbuild',
  entrypoint: 'src/main.ts',
  files: [await fileOf('src/main.ts', '1')],
  sourceRevisionHash: DIGEST,
  routing: { mode: 'spa', fallback: 'src/main.ts' },
}

function describe({ bytes: _bytes, ...file }: Awaited<ReturnType<typeof fileOf>>) {
  return file
}

// In the second case the slice makes a separate array with equal bytes, so the validator has to
// compare contents and can't stop at the same reference.
test.each([
  ['a program with files of its own', jobOf(python, { inputs: [text], declaredOutputs: [output] })],
  ['the same content twice', jobOf(python, { inputs: [text, { ...text, path: 'b', bytes: text.bytes.slice() }] })],
  ['a workspace', inWorkspace],
  ['an environment', jobOf(environment)],
  ['slides', slides],
  ['a web project', jobOf(site)],
])('takes %s', (_case, job) => {
  expect(() => validateBrowserRunnerJob(job)).not.toThrow()
})

/**
 * Merges into the job's limits. The changes given to jobOf would replace the whole object and lose
 * the other limits.
 */
const limited = (limits: Partial<BrowserRunnerJob['limits']>, job = jobOf(python)) => ({
  ...job,
  limits: { ...job.limits, ...limits },
})

// The first failure wins, so each job must pass the checks that come before the one it is named
// for. Several cases sit just past a bound: 51,201 bytes of log against 51,200, 7 bytes allowed
// for a source of 8, and a path of 257 two-byte letters, 514 bytes against 512. Two outputs of 2
// ** 53 - 1 bytes leave the safe integers before their sum meets the job's limit.
test.each<[code: string, job: BrowserRunnerJob]>([
  ['runner_job_id_invalid', jobOf(python, { jobId: '1' })],
  ['runner_release_invalid', jobOf(python, { runtimeRelease: 'test-runner@01' })],
  ['runner_engine_mismatch', jobOf(python, { engine: 'esbuild' })],
  ['runner_limits_invalid', limited({ maximumStdoutBytes: 51_201 })],
  ['runner_input_file_limit', limited({ maximumFiles: 1 }, jobOf(python, { inputs: [text] }))],
  ['runner_input_bytes_limit', limited({ maximumInputBytes: 7 })],
  ...['/a', 'a/', 'a\\b', 'a//b', '../a', 'a\u0085', 'é'.repeat(257), 'e\u0301'].map(
    (path): [string, BrowserRunnerJob] => {
      // The rest of the file stays valid, so only the path can be the cause.
      return ['runner_path_invalid', jobOf(python, { inputs: [{ ...text, path }] })]
    },
  ),
  ['runner_file_invalid', jobOf(python, { inputs: [{ ...text, byteLength: 4 }] })],
  ['runner_file_invalid', jobOf(python, { inputs: [{ ...text, mediaType: 'Text/plain' }] })],
  ['runner_duplicate_path', jobOf(python, { inputs: [{ ...text, path: 'MAIN.py' }] })],
  [
    'runner_content_identity_conflict',
    jobOf(python, { inputs: [text, { ...text, path: 'b', bytes: new TextEncoder().encode('HELLO') }] }),
  ],
  ['runner_workspace_required', jobOf({ ...python, fileLayout: undefined })],
  ['runner_python_layout_invalid', jobOf({ ...python, workspace })],
  ['runner_python_entrypoint_invalid', jobOf({ ...python, entrypoint: 'main.txt' })],
  ['runner_workspace_materialization_invalid', { ...inWorkspace, declaredOutputs: [output] }],
  ['runner_workspace_materialization_invalid', { ...inWorkspace, inputs: [] }],
  ['python_environment_contract_invalid', jobOf(environment, { inputs: [text] })],
  ['runner_presentation_contract_invalid', limited({ wallTimeMillis: 600_001 }, slides)],
  ['runner_entrypoint_missing', jobOf({ ...site, entrypoint: 'main.ts' })],
  ['runner_routing_fallback_missing', jobOf({ ...site, routing: { mode: 'spa', fallback: 'a' } })],
  [
    'runner_output_bytes_overflow',
    jobOf(python, { declaredOutputs: ['a', 'b'].map((path) => ({ ...output, path, maximumByteLength: 2 ** 53 - 1 })) }),
  ],
  ['runner_output_bytes_limit', jobOf(python, { declaredOutputs: [{ ...output, maximumByteLength: 1001 }] })],
  ['runner_python_path_conflict', jobOf(python, { declaredOutputs: [{ ...output, path: 'main.py/out' }] })],
  ['runner_python_path_conflict', jobOf(python, { inputs: [{ ...text, path: 'QuillStead_IO.py' }] })],
])('refuses a job: %s', (code, job) => {
  // Compares the code alone, so the messages for jobs may be reworded without touching this table.
  expect(() => validateBrowserRunnerJob(job)).toThrow(expect.objectContaining({ code }))
})

const declared = jobOf(python, { declaredOutputs: [output] })
const written = await fileOf('out.txt', 'done')
/**
 * A workspace job has to report this file: without it the same job is refused below with
 * runner_workspace_receipt_missing.
 */
const delta = await fileOf('__workspace_delta__.json', '{}', 'application/json')

// A required output may be absent once a job is cancelled. The last case takes 1001 milliseconds
// against a limit of 1000 and passes because of its execution lifetime; the same time is refused
// in the next table.
test.each<[case_: string, job: BrowserRunnerJob, result: Partial<BrowserRunnerResult>]>([
  ['its outputs', declared, { outputs: [written], stdoutTail: '"\u2028\ud800\u0001\\' }],
  ['no outputs after a failure', declared, { status: 'cancelled' }],
  ['what has changed in a workspace', inWorkspace, { outputs: [delta, await fileOf('work/new/b.txt', 'b')] }],
  [
    'more time, where nobody bounds it',
    { ...jobOf(python), executionLifetime: 'runtime-activity' },
    { metrics: metrics(1001) },
  ],
])('takes a result with %s', async (_case, job, changes) => {
  await expect(verifyBrowserRunnerResult(job, await resultOf(changes))).resolves.toBeUndefined()
})

/**
 * The zeros fit a result without outputs, which leaves the wall time as the one value under test.
 */
function metrics(wallTimeMillis: number) {
  return { wallTimeMillis, inputBytes: 0, outputBytes: 0, outputFiles: 0 }
}

const diagnostic: BrowserRunnerDiagnostic = { code: 'a', severity: 'error', message: 'Wrong' }

// Logs are measured in bytes: 51 letters of two bytes make 102, over the limit of 100. The 13
// bytes of the long text exceed the declared 10. The altered digest in the last case is well
// formed, so only hashing the bytes can reveal it.
test.each<[code: string, job: BrowserRunnerJob, result: Partial<BrowserRunnerResult>]>([
  ['runner_result_identity_invalid', declared, { jobId: '1' }],
  ['runner_result_log_limit', declared, { stderrTail: 'é'.repeat(51) }],
  ['runner_failed_result_has_outputs', declared, { status: 'failed', outputs: [written] }],
  ['runner_output_contract_mismatch', jobOf(python), { outputs: [written] }],
  ['runner_output_contract_mismatch', declared, { outputs: [await fileOf('out.txt', 'much too long')] }],
  ['runner_output_contract_mismatch', inWorkspace, { outputs: [delta, await fileOf('inputs/b.txt', 'b')] }],
  ['runner_duplicate_path', declared, { outputs: [written, written] }],
  ['runner_workspace_receipt_missing', inWorkspace, {}],
  ['runner_required_output_missing', declared, {}],
  ['runner_diagnostic_invalid', jobOf(python), { diagnostics: [{ ...diagnostic, message: ' ' }] }],
  ['runner_diagnostic_invalid', jobOf(python), { diagnostics: [{ ...diagnostic, line: 0 }] }],
  ['runner_metrics_invalid', jobOf(python), { metrics: metrics(1001) }],
  ['runner_output_hash_mismatch', declared, { outputs: [{ ...written, sha256: DIGEST }] }],
])('refuses a result: %s', async (code, job, changes) => {
  await expect(verifyBrowserRunnerResult(job, await resultOf(changes))).rejects.toMatchObject({ code })
})

test('the receipt covers all that a result says, in one order', async () => {
  const result = await resultOf({ diagnostics: [diagnostic] })
  // Written out by hand, because the fixture takes its hash from the same module as the verifier,
  // and a changed key or order could go unnoticed in the other tests. Absent fields of a
  // diagnostic appear as null. The 5 milliseconds and 8 input bytes are the fixture's defaults.
  const receipt =
    `{"schema_version":"quillstead.browser-runner-result/1","job_id":"${result.jobId}","status":"completed","outputs":[],` +
    '"diagnostics":[{"code":"a","severity":"error","message":"Wrong","path":null,"line":null,"column":null}],' +
    '"stdout_tail":"","stderr_tail":"",' +
    '"metrics":{"wall_time_millis":5,"input_bytes":8,"output_bytes":0,"output_files":0}}'
  expect(result.resultHash).toBe(await sha256Hex(new TextEncoder().encode(receipt)))
  // The spread keeps the old hash, so the changed log no longer agrees with it.
  const changed = { ...result, stdoutTail: 'Nothing happened' }
  await expect(verifyBrowserRunnerResult(jobOf(python), changed)).rejects.toThrow('does not match its terminal fields')
})
