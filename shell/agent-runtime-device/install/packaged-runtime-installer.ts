import { capabilityUnavailable } from '@quillstead/native-device-host/errors'

export interface PackagedRuntimeInstallation {
  packagedRoot: string
  installRoot: string
  platform?: NodeJS.Platform
  arch?: string
}

/** Packages bring no device yet. */
export async function installPackagedRuntimeCandidate(
  _installation: PackagedRuntimeInstallation,
): Promise<{ binaryPath: string }> {
  throw capabilityUnavailable('Installing the packaged agent runtime')
}
