import type { ExecutionWorkspaceManifest } from './execution-workspace.ts'
import type { PythonEnvironmentSpec } from './python-script-metadata.ts'
import type { BrowserRunnerFile } from './runner-file.ts'

/** Work for the runner, with every byte that it may read. */
export interface BrowserRunnerJob {
  schemaVersion: typeof JOB_SCHEMA
  jobId: string
  /** A name, an at sign and a number. */
  runtimeRelease: string
  securityProfile: 'safe-offline'
  engine: RunnerEngine
  /** With it the runner itself sees to it that the job gets on, so no wall time bounds the result. */
  executionLifetime?: 'runtime-activity'
  limits: BrowserRunnerLimits
  program: BrowserRunnerProgram
  inputs: readonly BrowserRunnerFile[]
  declaredOutputs: readonly BrowserRunnerOutputDeclaration[]
}

export type RunnerEngine = BrowserRunnerProgram['kind']

export interface BrowserRunnerLimits {
  wallTimeMillis: number
  maximumInputBytes: number
  maximumOutputBytes: number
  maximumFiles: number
  maximumStdoutBytes: number
  maximumStderrBytes: number
}

export interface BrowserRunnerOutputDeclaration {
  path: string
  mediaType: string
  maximumByteLength: number
  required: boolean
}

export type BrowserRunnerProgram = PythonProgram | PythonEnvironmentProgram | PresentationProgram | WebProjectProgram

/** It runs either in a workspace, or with declared outputs and each file at a path of its own. */
export interface PythonProgram {
  kind: 'python'
  entrypoint: string
  source: BrowserRunnerFile
  workspace?: ExecutionWorkspaceManifest
  fileLayout?: 'declared-outputs-v1'
  environment?: PythonEnvironmentRef
  requirePreparedEnvironment?: boolean
}

/** An environment that stands ready. */
export interface PythonEnvironmentRef {
  installationId: string
  revisionHash: string
  scopeKey: string
}

export interface PythonEnvironmentProgram {
  kind: 'python-environment'
  spec: PythonEnvironmentSpec
  scopeKey: string
}

export interface PresentationProgram {
  kind: 'presentation'
  bundle: BrowserRunnerFile
  /** Empty, or the digest of the one component that may draw it. */
  componentGeneration: string
}

export interface WebProjectProgram {
  kind: 'esbuild' | 'static-validate'
  entrypoint: string
  files: readonly BrowserRunnerFile[]
  sourceRevisionHash: string
  routing: { mode: 'spa'; fallback: string } | { mode: 'multi-page' }
}

export const JOB_SCHEMA = 'quillstead.browser-runner-job/1'
export const MAX_LOG_BYTES = 50 * 1024
export const MAX_DECLARED_OUTPUTS = 100

export function programFiles(program: BrowserRunnerProgram): readonly BrowserRunnerFile[] {
  if (program.kind === 'python') return [program.source]
  if (program.kind === 'python-environment') return []
  return program.kind === 'presentation' ? [program.bundle] : program.files
}
