/*
 * Checks a candidate's folder on disk and answers where its program and manifest lie. It gathers
 * the facts, namely the parsed manifest, the program's status and bytes and the folder's listing,
 * and has runtime-candidate-contract.ts judge them, the layout before the program. A refusal from
 * there passes through `inFolderTerms` and reaches the caller as a RuntimeCandidateError with the
 * same code and message.
 */
import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { listArtifactEntries, sha256InTurns, statusOf } from './closed-artifact.ts'
import * as contract from './runtime-candidate-contract.ts'
import { RuntimeCandidateContractError, RuntimeCandidateError } from './runtime-candidate-errors.ts'

export { sha256File } from '../file-digest.ts'
export {
  RUNTIME_CANDIDATE_BINARY_NAME,
  RUNTIME_CANDIDATE_MANIFEST_NAME,
  RUNTIME_CANDIDATE_SCHEMA_VERSION,
} from './runtime-candidate-contract.ts'
export { RuntimeCandidateError } from './runtime-candidate-errors.ts'

export interface VerifiedRuntimeCandidate {
  readonly binaryName: string
  readonly binaryPath: string
  readonly candidateRoot: string
  readonly candidateSha256: string
  readonly manifest: contract.RuntimeCandidateManifest
  readonly manifestPath: string
  readonly targetTag: string
}

export const validateRuntimeCandidateManifest = inFolderTerms(contract.validateRuntimeCandidateManifest)
export const canonicalRuntimeCandidateManifest = inFolderTerms(contract.canonicalRuntimeCandidateManifest)
export const createRuntimeCandidateManifest = inFolderTerms(contract.createRuntimeCandidateManifest)

/** Accepts a folder whose every byte is as its manifest says, and that holds nothing else. */
export async function verifyRuntimeCandidateDirectory(
  candidateRoot: string,
  { platform = 'darwin', arch = process.arch }: { platform?: string; arch?: string } = {},
): Promise<VerifiedRuntimeCandidate> {
  const folder = await statusOf(candidateRoot)
  // The status is that of the path itself, so a link to a good folder is reported as missing too.
  if (!folder?.isDirectory()) {
    throw new RuntimeCandidateError('MISSING_CANDIDATE', 'runtime candidate directory is unavailable')
  }
  const manifestPath = path.join(candidateRoot, contract.RUNTIME_CANDIDATE_MANIFEST_NAME)
  const given = await readManifest(manifestPath)
  // Needed now to find the program, though the manifest is not validated until the layout check;
  // only its schema version is consulted here.
  const binaryName = inFolderTerms(contract.runtimeCandidateBinaryName)(given)

  const binaryPath = path.join(candidateRoot, binaryName)
  const status = await statusOf(binaryPath)
  const entries = await listArtifactEntries(candidateRoot)
  const isFile = status?.isFile() ?? false
  const isSymbolicLink = status?.isSymbolicLink() ?? false
  // A link is not followed and a missing program not read. The bytes then stay empty, and the
  // layout check refuses the folder.
  const bytes = isFile ? await readFile(binaryPath) : new Uint8Array()
  const manifest = inFolderTerms(contract.validateRuntimeCandidateLayout)({
    manifest: given,
    expectedTarget: { platform, arch },
    entries,
    binary: { bytes, isFile, isSymbolicLink, mode: status?.mode, size: status?.size },
  })
  // Hashed only once the length is known to fit. The digest and the look into the program use the
  // same bytes in memory, so a later change of the file can't come between them.
  const sha256 = await sha256InTurns(bytes)
  const identity = inFolderTerms(contract.validateRuntimeCandidateProgram)(manifest, bytes, sha256)
  const { candidateSha256, targetTag } = identity
  return Object.freeze({ binaryName, binaryPath, candidateRoot, candidateSha256, manifest, manifestPath, targetTag })
}

async function readManifest(manifestPath: string): Promise<unknown> {
  try {
    return JSON.parse(await readFile(manifestPath, 'utf8')) as unknown
  } catch (error) {
    // A missing file and broken JSON get the same code; `cause` tells which it was.
    throw new RuntimeCandidateError('INVALID_MANIFEST', 'runtime candidate manifest is unreadable', error)
  }
}

function inFolderTerms<Given extends unknown[], Result>(check: (...given: Given) => Result) {
  return (...given: Given): Result => {
    try {
      return check(...given)
    } catch (error) {
      // Other errors pass as they are. Only what `check` throws synchronously is caught, so it
      // must not be an async function.
      if (!(error instanceof RuntimeCandidateContractError)) throw error
      throw new RuntimeCandidateError(error.code, error.message, error)
    }
  }
}
