/*
 * Fits connectors into the shared versioned installation. Installing checks the platform, finds
 * the one target in the package, verifies its folder and leaves the rest to installVersion, along
 * with the caller's own validation. Installing and reading both describe connectors through
 * channelConnectors, so names, pointer format and error mapping agree between them. Faults named
 * by the shared code become ChannelConnectorInstallError by way of FAULTS.
 */
import path from 'node:path'
import {
  CHANNEL_CONNECTOR_MANIFEST_NAME,
  type ExpectedTarget,
  FEISHU_CONNECTOR_BINARY_NAME,
} from './channel-connector-contract.ts'
import {
  ChannelConnectorArtifactError,
  type VerifiedChannelConnector,
  verifyChannelConnectorDirectory,
  verifyChannelConnectorResourceRoot,
} from './channel-connector.ts'
import {
  type InstallationFault,
  type InstallationKind,
  type Installed,
  installVersion,
  readInstalled,
} from './versioned-install.ts'

export type InstalledChannelConnector = Readonly<Installed<VerifiedChannelConnector> & { program: string }>

export class ChannelConnectorInstallError extends Error {
  override readonly name = 'ChannelConnectorInstallError'
  readonly code: string

  constructor(code: string, message: string, cause?: unknown) {
    super(message, { cause })
    this.code = code
  }
}

export interface ChannelConnectorInstallation extends ExpectedTarget {
  packagedRoot: string
  installRoot: string
  /** Refuses a connector by failing. */
  validateArtifact?(connector: VerifiedChannelConnector): Promise<unknown>
}

/** The device never runs the connector from the package, but a private copy that was checked. */
export async function installPackagedChannelConnector({
  packagedRoot,
  installRoot,
  platform = 'darwin',
  arch = process.arch,
  validateArtifact = async () => {},
}: ChannelConnectorInstallation): Promise<InstalledChannelConnector> {
  // Precedes all work on the package and the install root, so another platform fails with this
  // code and not with a later one.
  if (platform !== 'darwin') {
    throw new ChannelConnectorInstallError('UNSUPPORTED_PLATFORM', 'Device Channel Connectors are macOS-only')
  }
  const kind = channelConnectors({ platform, arch })
  // Handed over as a function, so installVersion decides when the package is read. The root comes
  // first because its check yields the tag that names the folder, for example darwin-arm64 below
  // packagedRoot.
  async function verifyPackage(): Promise<VerifiedChannelConnector> {
    const { targetTag } = await verifyChannelConnectorResourceRoot(packagedRoot)
    return kind.verify(path.join(packagedRoot, targetTag))
  }
  const installed = await installVersion(installRoot, kind, verifyPackage, validateArtifact)
  // The program's path is that of the installed connector, not of the package.
  return Object.freeze({ ...installed, program: installed.binaryPath })
}

/** Nothing when none is installed. */
export async function readInstalledChannelConnector(
  installRoot: string,
  target: ExpectedTarget = {},
): Promise<Installed<VerifiedChannelConnector> | null> {
  // Without a target, neither platform nor architecture is demanded of what is installed.
  return readInstalled(installRoot, channelConnectors(target))
}

function channelConnectors(target: ExpectedTarget): InstallationKind<VerifiedChannelConnector> {
  return {
    programName: FEISHU_CONNECTOR_BINARY_NAME,
    manifestName: CHANNEL_CONNECTOR_MANIFEST_NAME,
    pointer: {
      schemaVersion: 'quillstead.channel-connector-install-pointer.v2',
      alsoReads: ['tavel.channel-connector-install-pointer.v1'],
      digestKey: 'artifactSha256',
    },
    // This digest covers the program only, so two packages that differ just in their manifest
    // share it.
    digestOf: ({ artifactSha256 }) => artifactSha256,
    // The target is captured here, so each folder verified through this kind is held to the same
    // platform and architecture.
    verify: (folder) => verifyChannelConnectorDirectory(folder, target),
    // Only this code means absence. A connector that is there but damaged has another code and
    // doesn't count as missing.
    isMissing: (error) => error instanceof ChannelConnectorArtifactError && error.code === 'MISSING_CONNECTOR',
    // Recognises errors that already carry a connector code; whatever else a caller's
    // validateArtifact throws is not among them.
    isOwnFailure: (error) =>
      error instanceof ChannelConnectorArtifactError || error instanceof ChannelConnectorInstallError,
    // The pair is spread into code and message, and the cause stays attached for diagnosis.
    failure: (fault, cause) => new ChannelConnectorInstallError(...FAULTS[fault], cause),
  }
}

/**
 * The type demands an entry for each fault, so a new one in the shared code doesn't compile until
 * it is named here. Codes are shared: four pointer faults give INVALID_INSTALL_POINTER, and only
 * the message tells them apart.
 */
const FAULTS: Record<InstallationFault, [code: string, message: string]> = {
  'root is relative': ['UNSAFE_INSTALL_ROOT', 'Channel Connector install root must be absolute'],
  'root is unsafe': ['UNSAFE_INSTALL_ROOT', 'Channel Connector install root is unsafe'],
  'lock is unsafe': ['UNSAFE_INSTALL_ROOT', 'Channel Connector install lock is unsafe'],
  busy: ['INSTALL_BUSY', 'Channel Connector installation is busy'],
  'pointer is unreadable': ['INVALID_INSTALL_POINTER', 'Channel Connector pointer is unreadable'],
  'pointer is invalid': ['INVALID_INSTALL_POINTER', 'Channel Connector pointer is invalid'],
  'versions are missing': ['INVALID_INSTALL_POINTER', 'Channel Connector versions root is missing'],
  'pointer is inconsistent': ['INVALID_INSTALL_POINTER', 'Channel Connector pointer is inconsistent'],
  refused: ['ARTIFACT_VALIDATION_FAILED', 'Channel Connector validation failed; prior version retained'],
  'not rolled back': ['ROLLBACK_FAILED', 'Channel Connector rollback failed'],
  failed: ['INSTALL_FAILED', 'Channel Connector installation failed'],
}
