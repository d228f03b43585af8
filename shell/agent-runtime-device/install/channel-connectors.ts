/*
 * Gives the path of the Feishu connector's program as a frozen list of one. In development the
 * path comes from the environment or a build folder and is checked here, whatever the platform.
 * Otherwise, outside macOS, it is a fixed place under the desktop root, returned without touching
 * the disk. On macOS the installer provides it, and calls back to have the program's code identity
 * verified.
 */
import { constants } from 'node:fs'
import { access, lstat, realpath } from 'node:fs/promises'
import path from 'node:path'
import { verifyPackagedSidecarCodeIdentity } from '../packaged-sidecar-code-identity.ts'
import { FEISHU_CONNECTOR_BINARY_NAME, FEISHU_CONNECTOR_PROVIDER } from './channel-connector-contract.ts'
import { installPackagedChannelConnector } from './channel-connector-installer.ts'

/** A program through which the device speaks with a messaging service. */
export interface DeviceChannelConnector {
  readonly provider: string
  readonly program: string
}

export interface DeviceChannelConnectorSources {
  isDevelopment: boolean
  desktopRoot: string
  packagedRoot: string
  installRoot: string
  environment?: NodeJS.ProcessEnv
  platform?: NodeJS.Platform
  arch?: string
  applicationPath?: string
  /**
   * Together with verifyCodeIdentity this lets a caller replace the outside work. Left out, the
   * real installer and the real check are used.
   */
  installConnector?: typeof installPackagedChannelConnector
  verifyCodeIdentity?: typeof verifyPackagedSidecarCodeIdentity
}

export class DeviceChannelConnectorOwnerError extends Error {
  override readonly name = 'DeviceChannelConnectorOwnerError'
  readonly code: string

  constructor(code: string, message: string, cause?: unknown) {
    super(message, { cause })
    this.code = code
  }
}

/** Developers name the connector; else the one of the package is installed, once it's signed as the application is. */
export async function resolveDeviceChannelConnectors({
  isDevelopment,
  desktopRoot,
  packagedRoot,
  installRoot,
  environment = process.env,
  platform = process.platform,
  arch = process.arch,
  applicationPath = process.execPath,
  installConnector = installPackagedChannelConnector,
  verifyCodeIdentity = verifyPackagedSidecarCodeIdentity,
}: DeviceChannelConnectorSources): Promise<readonly DeviceChannelConnector[]> {
  if (isDevelopment) {
    const program = await developmentConnector(desktopRoot, environment)
    return listOfOne({ provider: FEISHU_CONNECTOR_PROVIDER, program })
  }
  // As with the device: what isn't macOS has checked the whole application.
  if (platform !== 'darwin') {
    const program = path.join(desktopRoot, 'dist/connector', FEISHU_CONNECTOR_BINARY_NAME)
    return listOfOne({ provider: FEISHU_CONNECTOR_PROVIDER, program })
  }
  const identity = { identifier: 'com.quillstead.agent-runtime-channel-feishu', applicationPath, platform }
  const { provider, program } = await installConnector({
    packagedRoot,
    installRoot,
    platform,
    arch,
    // The installer passes the path of the program to be judged. A rejection fails the whole call,
    // and a connector installed earlier stays in place.
    validateArtifact: ({ binaryPath }) => verifyCodeIdentity(binaryPath, identity),
  })
  return listOfOne({ provider, program })
}

async function developmentConnector(desktopRoot: string, environment: NodeJS.ProcessEnv): Promise<string> {
  // The operator is || because a variable of only spaces trims to nothing and must fall back as
  // well. For a desktop root of /work/desktop the fallback lies in
  // /work/agent-runtime/connectors/feishu/dist.
  const program =
    environment.QUILLSTEAD_FEISHU_CONNECTOR_PATH?.trim() ||
    path.join(desktopRoot, '../agent-runtime/connectors/feishu/dist', FEISHU_CONNECTOR_BINARY_NAME)
  // The fallback passes through here too, so a relative desktop root is refused just like a
  // relative name.
  if (!path.isAbsolute(program) || path.basename(program) !== FEISHU_CONNECTOR_BINARY_NAME) {
    throw new DeviceChannelConnectorOwnerError(
      'INVALID_DEVELOPMENT_CONNECTOR',
      'Development Feishu Connector path is invalid',
    )
  }
  // The three run together and the first failure decides. A missing file and one without execute
  // permission therefore give the same code, with the system's error as cause.
  const [status, canonical] = await Promise.all([
    lstat(program),
    realpath(program),
    access(program, constants.X_OK),
  ]).catch((error: unknown) => {
    const message = 'Development Feishu Connector is unavailable'
    throw new DeviceChannelConnectorOwnerError('MISSING_DEVELOPMENT_CONNECTOR', message, error)
  })
  // The real path equals the given one only if no part of it is a link, parent folders included,
  // and it holds no ".." or doubled slash.
  if (!status.isFile() || canonical !== program) {
    throw new DeviceChannelConnectorOwnerError(
      'INVALID_DEVELOPMENT_CONNECTOR',
      'Development Feishu Connector must be a canonical executable file',
    )
  }
  return program
}

/**
 * The list and its entry are both frozen, since freezing an array leaves its elements changeable.
 */
function listOfOne(connector: DeviceChannelConnector): readonly DeviceChannelConnector[] {
  return Object.freeze([Object.freeze(connector)])
}
