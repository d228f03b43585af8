/*
 * Finds the device program for a development run and refuses one that doesn't qualify. The path is
 * worked out first, from text alone; then the file must exist, have the right name and be a
 * regular file, be executable, and on macOS pass the code identity check. Refusals share one
 * message, so callers have to tell them apart by code.
 */
import { constants } from 'node:fs'
import { access, lstat } from 'node:fs/promises'
import path from 'node:path'
import { verifyDevDeviceCodeIdentity } from '@quillstead/macos-code-signing/code-identity'
import { hasCode } from '@quillstead/desktop-host-storage/has-code'

const DEVICE_PROGRAM_NAME = 'quillstead-agent-device'

export class DevAgentEngineRuntimeError extends Error {
  override readonly name = 'DevAgentEngineRuntimeError'
  readonly code: string
  readonly startupFailure: unknown

  constructor(code: unknown, { startupFailure = null, cause }: { startupFailure?: unknown; cause?: unknown } = {}) {
    super('Dev Agent Engine runtime lifecycle operation failed', { cause })
    // A code has 2 to 96 characters and starts with a capital: ENOENT is kept, while "not found"
    // or a number becomes the general code.
    const isCode = typeof code === 'string' && /^[A-Z][A-Z0-9_]{1,95}$/.test(code)
    this.code = isCode ? code : 'DEV_AGENT_ENGINE_RUNTIME_FAILED'
    this.startupFailure = startupFailure
  }
}

export interface DevelopmentDevice {
  desktopRoot: string
  environment?: NodeJS.ProcessEnv
}

/** The program that developers name, else the one that the device's own source tree builds beside this one. */
export function devAgentEngineBinaryPath({ desktopRoot, environment = process.env }: DevelopmentDevice): string {
  if (!path.isAbsolute(desktopRoot)) throw new DevAgentEngineRuntimeError('INVALID_DESKTOP_ROOT')
  const named = environment.QUILLSTEAD_AGENT_DEVICE_BIN?.trim()
  // From /work/apps/desktop this gives /work/agent-runtime/dist/quillstead-agent-device.
  if (!named) return path.resolve(desktopRoot, '../../agent-runtime/dist', DEVICE_PROGRAM_NAME)
  if (!path.isAbsolute(named)) throw new DevAgentEngineRuntimeError('INVALID_DEV_AGENT_ENGINE_BINARY_PATH')
  // Removes "." and ".." as text only. Links stay in the path and are met by the checks that
  // follow.
  return path.normalize(named)
}

export async function resolveDevAgentEngineBinary({
  platform = process.platform,
  codeIdentityVerifier = verifyDevDeviceCodeIdentity,
  ...device
}: DevelopmentDevice & {
  platform?: NodeJS.Platform
  codeIdentityVerifier?: (binaryPath: string, options: { environment: NodeJS.ProcessEnv }) => Promise<unknown>
}): Promise<string> {
  const binaryPath = devAgentEngineBinaryPath(device)
  // Only a missing file gets its own code. Other failures, such as a folder that may not be
  // searched, go on unchanged.
  const status = await lstat(binaryPath).catch((error: unknown) => {
    throw hasCode(error, 'ENOENT') ? new DevAgentEngineRuntimeError('DEV_AGENT_ENGINE_BINARY_MISSING') : error
  })
  // The status is that of a link itself, so a link fails here even if it leads to a good program.
  // This has to precede the access check, which follows links.
  if (path.basename(binaryPath) !== DEVICE_PROGRAM_NAME || !status.isFile()) {
    throw new DevAgentEngineRuntimeError('UNSAFE_DEV_AGENT_ENGINE_BINARY')
  }
  await access(binaryPath, constants.X_OK).catch(() => {
    throw new DevAgentEngineRuntimeError('DEV_AGENT_ENGINE_BINARY_NOT_EXECUTABLE')
  })
  if (platform === 'darwin') {
    // The environment was gathered into device by the rest pattern, so its default has to be
    // applied again here.
    const { environment = process.env } = device
    await codeIdentityVerifier(binaryPath, { environment }).catch((cause: unknown) => {
      throw new DevAgentEngineRuntimeError('DEV_DEVICE_STABLE_CODE_IDENTITY_REQUIRED', { cause })
    })
  }
  return binaryPath
}
