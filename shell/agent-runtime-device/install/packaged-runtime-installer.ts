/*
 * Brings the runtime program out of an application package into a private folder, and reads back
 * which one is installed there. Both entry points describe this kind of artifact through
 * `runtimeCandidates` and leave locking, copying and the pointer to the generic installer in
 * versioned-install.ts. The description supplies the file names, the pointer's format, the check
 * of a folder and the errors to raise. Callers tell failures apart by `code`, on a
 * PackagedRuntimeInstallError or on a RuntimeCandidateError that passes through unwrapped.
 */
import path from 'node:path'
import { targetTag } from './runtime-candidate-contract.ts'
import {
  RUNTIME_CANDIDATE_BINARY_NAME,
  RUNTIME_CANDIDATE_MANIFEST_NAME,
  RuntimeCandidateError,
  type VerifiedRuntimeCandidate,
  verifyRuntimeCandidateDirectory,
} from './runtime-candidate.ts'
import {
  type InstallationFault,
  type InstallationKind,
  type Installed,
  installVersion,
  readInstalled,
} from './versioned-install.ts'

export type InstalledRuntimeCandidate = Installed<VerifiedRuntimeCandidate>

export class PackagedRuntimeInstallError extends Error {
  override readonly name = 'PackagedRuntimeInstallError'
  /**
   * Coarser than the message: the four pointer faults in `FAULTS` share INVALID_INSTALL_POINTER.
   */
  readonly code: string

  constructor(code: string, message: string, cause?: unknown) {
    super(message, { cause })
    this.code = code
  }
}

export interface PackagedRuntimeInstallation {
  /**
   * Parent of the folders named by target, so the candidate for an arm64 Mac lies in
   * `darwin-arm64` below it.
   */
  packagedRoot: string
  installRoot: string
  platform?: string
  arch?: string
  /** Refuses a candidate by failing. */
  validateCandidate?(candidate: VerifiedRuntimeCandidate): Promise<unknown>
}

/** The application never runs the device's program from its package, but a private copy that it has checked. */
export async function installPackagedRuntimeCandidate({
  packagedRoot,
  installRoot,
  platform = 'darwin',
  arch = process.arch,
  validateCandidate = async () => {},
}: PackagedRuntimeInstallation): Promise<InstalledRuntimeCandidate> {
  if (platform !== 'darwin') {
    throw new PackagedRuntimeInstallError('UNSUPPORTED_PLATFORM', 'Agent Runtime Device packaging is macOS-only')
  }
  const kind = runtimeCandidates(platform, arch)
  // Deferred, because the installer calls it only once it holds the lock and has read the earlier
  // installation.
  const verifyPackage = () => kind.verify(path.join(packagedRoot, targetTag(platform, arch)))
  return installVersion(installRoot, kind, verifyPackage, validateCandidate)
}

/** Nothing when none is installed. */
export async function readInstalledRuntimeCandidate(
  installRoot: string,
  { platform = 'darwin', arch = process.arch }: { platform?: string; arch?: string } = {},
): Promise<InstalledRuntimeCandidate | null> {
  return readInstalled(installRoot, runtimeCandidates(platform, arch))
}

function runtimeCandidates(platform: string, arch: string): InstallationKind<VerifiedRuntimeCandidate> {
  return {
    programName: RUNTIME_CANDIDATE_BINARY_NAME,
    manifestName: RUNTIME_CANDIDATE_MANIFEST_NAME,
    pointer: {
      schemaVersion: 'quillstead.agent-runtime-device.install-pointer.v2',
      alsoReads: ['tavel.agent-runtime-device.install-pointer.v1'],
      digestKey: 'candidateSha256',
    },
    // The digest of the program alone, so the version folder is named after the program and not
    // after its manifest.
    digestOf: ({ candidateSha256 }) => candidateSha256,
    verify: (folder) => verifyRuntimeCandidateDirectory(folder, { platform, arch }),
    // Only an absent folder may be filled by a new copy. Any other code, such as
    // CHECKSUM_MISMATCH, means a folder that exists but fails its check, and the installer then
    // stops.
    isMissing: (error) => error instanceof RuntimeCandidateError && error.code === 'MISSING_CANDIDATE',
    isOwnFailure: (error) => error instanceof RuntimeCandidateError || error instanceof PackagedRuntimeInstallError,
    // Spreads the pair from `FAULTS` into code and message, and keeps the underlying error as
    // `cause`.
    failure: (fault, cause) => new PackagedRuntimeInstallError(...FAULTS[fault], cause),
  }
}

/**
 * Typed as a Record over InstallationFault, so a fault added to the installer doesn't compile
 * until it has a row here.
 */
const FAULTS: Record<InstallationFault, [code: string, message: string]> = {
  'root is relative': ['UNSAFE_INSTALL_ROOT', 'runtime install root must be absolute'],
  'root is unsafe': ['UNSAFE_INSTALL_ROOT', 'runtime install root is not a private directory'],
  'lock is unsafe': ['UNSAFE_INSTALL_ROOT', 'runtime install lock is unsafe'],
  busy: ['INSTALL_BUSY', 'Agent Runtime Device candidate installation is busy'],
  'pointer is unreadable': ['INVALID_INSTALL_POINTER', 'installed runtime pointer is unreadable'],
  'pointer is invalid': ['INVALID_INSTALL_POINTER', 'installed runtime pointer is invalid'],
  'versions are missing': ['INVALID_INSTALL_POINTER', 'installed runtime versions root is missing'],
  'pointer is inconsistent': ['INVALID_INSTALL_POINTER', 'installed runtime pointer checksum is inconsistent'],
  refused: ['CANDIDATE_VALIDATION_FAILED', 'runtime candidate validation failed; prior version retained'],
  'not rolled back': ['ROLLBACK_FAILED', 'runtime candidate rollback could not preserve the prior version'],
  failed: ['INSTALL_FAILED', 'Agent Runtime Device candidate installation failed'],
}
