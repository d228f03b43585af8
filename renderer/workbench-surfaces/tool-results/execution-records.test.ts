/*
 * Checks that a tool call yields an execution record when its answer holds up, and none otherwise.
 * One Python run is compared in full, then it is spoiled in one place at a time, and last a build
 * is held against what the call asked for. The parts at the top form a valid run, and each case
 * overrides a piece of it.
 */
import { expect, test } from 'vitest'
import { applicationBuildExecutionRecord, pythonFileExecutionRecord } from './execution-records.ts'
import { aCall } from './tool-call.fixture.ts'

/**
 * Digit 1 gives 11111111-1111-4111-8111-aaaaaaaaaaaa. The ids are well formed but differ, so a
 * field filled from the wrong id is noticed.
 */
const [job, node, file, application] = ['1', '2', '3', '4'].map(
  (digit) => `${digit.repeat(8)}-1111-4111-8111-${'a'.repeat(12)}`,
)
/**
 * Sixty-four lowercase hex digits, the only form in which a hash is accepted.
 */
const hash = 'a'.repeat(64)
const metrics = { wall_time_millis: 12, input_bytes: 0, output_bytes: 3, output_files: 1 }
/**
 * The path is null and the column is left out; both must read as absent, not as wrong.
 */
const aDiagnostic = { code: 'E1', severity: 'error', message: 'No such name', path: null, line: 3 }

const run = {
  job_id: job,
  status: 'completed',
  stdout: '',
  stderr: '',
  diagnostics: [aDiagnostic],
  metrics,
  result_hash: hash,
}
const runArguments = { source: { file_node_id: node, version: 2 }, entrypoint: 'main.py' }

/**
 * The answer lies inside data, so the reader has to unwrap it. Overrides are shallow: a case that
 * changes one metric must repeat the others.
 */
function runRecord(result: object = {}, args: object = {}) {
  return pythonFileExecutionRecord(
    aCall('data.python.run@5', { result: { data: { ...run, ...result } }, arguments: { ...runArguments, ...args } }),
  )
}

test('a Python run is told with its source, its inputs and what it said', () => {
  const output = {
    file_id: file,
    file_node_id: node,
    filename: 'sum.csv',
    media_type: 'text/csv',
    byte_length: 3,
    sha256: hash,
  }
  const record = runRecord(
    { output },
    { inputs: [{ file_id: file, path: 'a.csv' }], output: { path: 'sum.csv', media_type: 'text/csv' } },
  )
  // The id of the diagnostic is its index, code, path, line and column joined by colons. With no
  // path and no column that is 0:E1::3:0.
  expect(record).toEqual({
    recordId: 'call',
    executionId: job,
    sourceToolCallId: 'tool-call',
    runId: 'run',
    occurredAt: 1,
    engine: 'python-pyodide',
    status: 'completed',
    source: { kind: 'file', resourceNodeId: node, version: 2, entrypoint: 'main.py' },
    inputs: [{ artifactId: file, path: 'a.csv' }],
    requestedOutput: { path: 'sum.csv', mediaType: 'text/csv' },
    stdout: '',
    stderr: '',
    diagnostics: [{ id: '0:E1::3:0', code: 'E1', severity: 'error', message: 'No such name', line: 3 }],
    metrics: { wallTimeMillis: 12, inputBytes: 0, outputBytes: 3, outputFiles: 1 },
    output: {
      artifactId: file,
      resourceNodeId: node,
      filename: 'sum.csv',
      mediaType: 'text/csv',
      byteLength: 3,
      sha256: hash,
    },
    resultHash: hash,
  })
})

// The long lists are one above their limits, 129 for 128 and 64 for 63. The unknown status is
// canceled with one l, while a run says cancelled.
test.each<[string, object, object?]>([
  ['no output text', { stdout: undefined }],
  ['an unknown status', { status: 'canceled' }],
  ['a hash in capitals', { result_hash: hash.toUpperCase() }],
  ['a count below 0', { metrics: { ...metrics, output_files: -1 } }],
  ['too many diagnostics', { diagnostics: Array(129).fill(aDiagnostic) }],
  ['a line 0', { diagnostics: [{ ...aDiagnostic, line: 0 }] }],
  ['an empty path', { diagnostics: [{ ...aDiagnostic, path: '' }] }],
  ['a file without identity', { output: { filename: 'a' } }],
  ['no source', {}, { source: {} }],
  ['inputs that are null', {}, { inputs: null }],
  ['too many inputs', {}, { inputs: Array(64).fill({ file_id: file, path: 'a' }) }],
  ['a wanted output without a type', {}, { output: { path: 'a' } }],
])('a Python run with %s tells of no execution', (_, result, args) => {
  // The untouched run must give a record, or the next expectation could pass for a reason other
  // than the override.
  expect(runRecord()).toBeDefined()
  expect(runRecord(result, args)).toBeUndefined()
})

test('a build counts for the application and version that were asked for', () => {
  const result = {
    schema_version: 'quillstead.application-build-execution/1',
    job_id: job,
    status: 'failed',
    engine: 'esbuild-wasm',
    application_id: application,
    source_version: '7',
    entrypoint: 'index.html',
    source_revision_hash: hash,
    stdout_tail: 'out',
    stderr_tail: 'err',
    diagnostics: [],
    metrics,
    result_hash: hash,
  }
  // The answer is handed over without a wrapper here, unlike that of the Python run.
  const build = (answer: object, args: object) =>
    applicationBuildExecutionRecord(aCall('application.web.build@1', { result: answer, arguments: { ...args } }))
  // The version is asked for as the number 7 and answered as the text 7; the reader has to bring
  // them together.
  const asked = { application_id: application, expected_version: 7 }
  expect(build(result, asked)).toMatchObject({
    engine: 'esbuild-wasm',
    source: { kind: 'application', artifactId: application, version: 7, entrypoint: 'index.html' },
    inputs: [],
    stdout: 'out',
  })
  // Without an application in the arguments there is nothing that the build could match.
  expect(build(result, {})).toBeUndefined()
  expect(build(result, { ...asked, expected_version: 8 })).toBeUndefined()
  // A leading zero isn't a written version, so the whole build is refused.
  expect(build({ ...result, source_version: '07' }, asked)).toBeUndefined()
  // Both sides lack an application and a version here. Two missing values must not count as a
  // match.
  expect(build({}, {})).toBeUndefined()
})
