/*
 * Builds well-formed files, jobs and results for the tests, which override the fields they care
 * about. Jobs and results share one id by default, so a pair belongs together unless a test
 * changes it.
 */
import { sha256Hex } from '@quillstead/types/digests'
import type { BrowserRunnerFile } from './runner-file.ts'
import type { BrowserRunnerJob, BrowserRunnerProgram, PythonProgram } from './runner-job.ts'
import { computeResultReceiptHash, type BrowserRunnerResult } from './runner-result.ts'

export const JOB_ID = '0c7a3f1e-5d1b-4c7e-9a70-1f0f3a1f9b01'

export async function fileOf(path: string, text: string, mediaType = 'text/plain'): Promise<BrowserRunnerFile> {
  // The length is taken from the encoded bytes, so é counts as 2.
  const bytes = new TextEncoder().encode(text)
  return { path, mediaType, sha256: await sha256Hex(bytes), byteLength: bytes.length, bytes }
}

/**
 * The default source is 8 bytes long, which is also the inputBytes of a default result.
 */
export async function pythonProgram(source = 'print(1)'): Promise<PythonProgram> {
  return {
    kind: 'python',
    entrypoint: 'main.py',
    source: await fileOf('main.py', source, 'text/x-python'),
    fileLayout: 'declared-outputs-v1',
  }
}

/**
 * Changes replace whole fields, so limits passed here must be complete. The engine follows the
 * program unless a change sets another.
 */
export function jobOf(program: BrowserRunnerProgram, changes: Partial<BrowserRunnerJob> = {}): BrowserRunnerJob {
  return {
    schemaVersion: 'quillstead.browser-runner-job/1',
    jobId: JOB_ID,
    runtimeRelease: 'test-runner@1',
    securityProfile: 'safe-offline',
    engine: program.kind,
    limits: {
      wallTimeMillis: 1000,
      maximumInputBytes: 1000,
      maximumOutputBytes: 1000,
      maximumFiles: 10,
      maximumStdoutBytes: 100,
      maximumStderrBytes: 100,
    },
    program,
    inputs: [],
    declaredOutputs: [],
    ...changes,
  }
}

/** With a receipt that fits it. */
export async function resultOf(changes: Partial<BrowserRunnerResult> = {}): Promise<BrowserRunnerResult> {
  // Taken out first, because the metrics count them: one output of 4 bytes gives outputBytes 4 and
  // outputFiles 1.
  const { outputs = [] } = changes
  const result: BrowserRunnerResult = {
    schemaVersion: 'quillstead.browser-runner-result/1',
    jobId: JOB_ID,
    status: 'completed',
    outputs,
    diagnostics: [],
    stdoutTail: '',
    stderrTail: '',
    metrics: {
      wallTimeMillis: 5,
      inputBytes: 8,
      outputBytes: outputs.reduce((sum, { byteLength }) => sum + byteLength, 0),
      outputFiles: outputs.length,
    },
    resultHash: '',
    ...changes,
  }
  // Comes last, so the hash covers the changes, and a resultHash among them is overwritten.
  return { ...result, resultHash: await computeResultReceiptHash(result) }
}
