/*
 * Checks the part of a job that depends on its kind of program, by one function for each kind.
 * Each compares the program with the job's inputs, declared outputs or limits as far as its kind
 * needs them, and refuses at the first broken rule with a code and a message. Nothing is returned
 * or changed, so a job that comes through is the same as before.
 */
import { isCanonicalUuid } from '@quillstead/types/uuid'
import { validateExecutionWorkspaceManifest, type ExecutionWorkspaceManifest } from './execution-workspace.ts'
import { validatePythonEnvironmentSpec } from './python-script-metadata.ts'
import { ensure } from './runner-contract-error.ts'
import { isDigest, requireRunnerPath } from './runner-file.ts'
import type {
  BrowserRunnerJob,
  PresentationProgram,
  PythonEnvironmentProgram,
  PythonEnvironmentRef,
  PythonProgram,
  WebProjectProgram,
} from './runner-job.ts'

const PRESENTATION_BUNDLE = 'application/vnd.quillstead.presentation-bundle'
const MAX_PRESENTATION_MILLIS = 600_000
/**
 * 276,824,076 bytes. It bounds the limits that a presentation job sets for itself, for input and
 * output separately.
 */
const MAX_PRESENTATION_BYTES = 264 * 1024 * 1024 + 12

/** What each kind of program wants of its job. The job's files are sound already. */
export function requireSoundProgram(job: BrowserRunnerJob): void {
  const { program } = job
  if (program.kind === 'python') requirePython(program, job)
  else if (program.kind === 'python-environment') requirePythonEnvironment(program, job)
  else if (program.kind === 'presentation') requirePresentation(program, job)
  else requireWebProject(program)
}

function requirePython(program: PythonProgram, job: BrowserRunnerJob): void {
  const { entrypoint, source, workspace, fileLayout, environment } = program
  ensure(
    fileLayout === undefined || fileLayout === 'declared-outputs-v1',
    'runner_python_layout_invalid',
    'Unsupported Python file layout',
  )
  // Together with the next check this leaves exactly one of the two: a workspace or a file layout.
  // Both are refused here, neither is refused below.
  ensure(!workspace || !fileLayout, 'runner_python_layout_invalid', 'Python file layouts cannot be combined')
  ensure(
    workspace !== undefined || fileLayout !== undefined,
    'runner_workspace_required',
    'Python execution requires a complete workspace manifest',
  )
  ensure(
    environment === undefined || isEnvironmentRef(environment),
    'python_environment_reference_invalid',
    'Python environment identity is invalid',
  )
  requireRunnerPath(entrypoint)
  // The ending may be in any case, so `Main.PY` passes, but the media type must match exactly.
  ensure(
    source.mediaType === 'text/x-python' && /\.py$/i.test(entrypoint),
    'runner_python_entrypoint_invalid',
    'Python source must be the declared .py entrypoint',
  )
  // A job with a file layout is done here. The rules below compare a manifest with the inputs, and
  // it has none.
  if (!workspace) return
  validateExecutionWorkspaceManifest(workspace)
  // The limit counts all entries of the manifest, not just those that are files.
  ensure(
    workspace.entries.length <= job.limits.maximumFiles && isMaterialized(workspace, job),
    'runner_workspace_materialization_invalid',
    'Workspace must contain its complete exact tree',
  )
}

/** Each file of the workspace is among the inputs, and nothing else is. */
function isMaterialized(
  { entries }: ExecutionWorkspaceManifest,
  { inputs, declaredOutputs }: BrowserRunnerJob,
): boolean {
  const files = entries.filter((entry) => entry.kind === 'file')
  const given = new Map(inputs.map((input) => [input.path, input]))
  const isGiven = ({ path, sha256, byteLength, mediaType }: (typeof files)[number]) => {
    const input = given.get(path)
    return input?.sha256 === sha256 && input.byteLength === byteLength && input.mediaType === mediaType
  }
  // Equal numbers rule out extra inputs, as paths don't repeat: three files with four inputs fail
  // by the count, and three with three fail when one path, digest, length or media type differs.
  // Declared outputs must be empty, since a workspace reports its changes in another way.
  return declaredOutputs.length === 0 && files.length === inputs.length && files.every(isGiven)
}

function isEnvironmentRef({ installationId, revisionHash, scopeKey }: PythonEnvironmentRef): boolean {
  return isCanonicalUuid(installationId) && isDigest(revisionHash) && isDigest(scopeKey)
}

function requirePythonEnvironment({ spec, scopeKey }: PythonEnvironmentProgram, job: BrowserRunnerJob): void {
  validatePythonEnvironmentSpec(spec)
  // Either no output at all or just the required lock file. With an empty list `lock` is
  // undefined, which passes.
  const [lock, ...others] = job.declaredOutputs
  const hasLockAtMost =
    others.length === 0 &&
    (!lock || (lock.path === 'environment-lock.json' && lock.mediaType === 'application/json' && lock.required))
  ensure(
    isDigest(scopeKey) && job.inputs.length === 0 && hasLockAtMost,
    'python_environment_contract_invalid',
    'Installation cannot receive private files or produce project outputs',
  )
}

function requirePresentation({ bundle, componentGeneration }: PresentationProgram, job: BrowserRunnerJob): void {
  const { inputs, declaredOutputs, limits } = job
  const [result, ...others] = declaredOutputs
  const isRequest = bundle.path === 'request.qsp' && bundle.mediaType === PRESENTATION_BUNDLE
  const isPinned = componentGeneration === '' || isDigest(componentGeneration)
  const givesOneBundle =
    result?.path === 'result.qsp' && result.mediaType === PRESENTATION_BUNDLE && result.required && others.length === 0
  // Looks at the limits, not at real sizes: a job that allows itself 600,001 ms is refused however
  // short its work may be.
  const isBounded =
    limits.wallTimeMillis <= MAX_PRESENTATION_MILLIS &&
    limits.maximumInputBytes <= MAX_PRESENTATION_BYTES &&
    limits.maximumOutputBytes <= MAX_PRESENTATION_BYTES
  ensure(
    isRequest && isPinned && inputs.length === 0 && givesOneBundle && isBounded,
    'runner_presentation_contract_invalid',
    'Presentation job requires a bounded binary bundle and pinned component',
  )
}

function requireWebProject({ entrypoint, files, sourceRevisionHash, routing }: WebProjectProgram): void {
  const hasFile = (wanted: string) => files.some(({ path }) => path === wanted)
  requireRunnerPath(entrypoint)
  ensure(hasFile(entrypoint), 'runner_entrypoint_missing', 'Browser project entrypoint is missing')
  ensure(isDigest(sourceRevisionHash), 'runner_source_revision_invalid', 'Browser source revision hash is invalid')
  // Only `spa` routing names a fallback, which must be a file of the project just like the
  // entrypoint.
  if (routing.mode !== 'spa') return
  requireRunnerPath(routing.fallback)
  ensure(hasFile(routing.fallback), 'runner_routing_fallback_missing', 'Browser SPA fallback is missing')
}
