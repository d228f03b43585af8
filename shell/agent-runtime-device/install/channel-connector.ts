/*
 * Checks a Channel Connector on disk by gathering facts here and leaving the verdict to the
 * contract module. A resource root is judged by its top-level listing and its schema. A connector
 * folder is judged by its manifest first, and then by its program, digest and full listing
 * together. The contract's functions are called through inFolderTerms, so their refusals reach
 * callers as ChannelConnectorArtifactError with the code unchanged.
 */
import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { listArtifactEntries, sha256InTurns, statusOf } from './closed-artifact.ts'
import * as contract from './channel-connector-contract.ts'

export { sha256File } from '../file-digest.ts'

export interface VerifiedChannelConnector extends contract.ChannelConnectorIdentity {
  readonly binaryPath: string
  readonly connectorRoot: string
  readonly manifestPath: string
}

/** A folder breaks the contract. */
export class ChannelConnectorArtifactError extends Error {
  override readonly name = 'ChannelConnectorArtifactError'
  readonly code: string

  constructor(code: string, message: string, cause?: unknown) {
    super(message, { cause })
    this.code = code
  }
}

/**
 * These three run while the module is still loading. That works because inFolderTerms is a
 * function declaration and so exists before its own line is reached.
 */
export const createChannelConnectorManifest = inFolderTerms(contract.createChannelConnectorManifest)
export const canonicalChannelConnectorManifest = inFolderTerms(contract.canonicalChannelConnectorManifest)
export const canonicalChannelConnectorManifestSchema = inFolderTerms(contract.canonicalChannelConnectorManifestSchema)

/** Accepts what a package brings once its schema is ours, and answers for which machine its connector is. */
export async function verifyChannelConnectorResourceRoot(
  resourceRoot: string,
): Promise<ReturnType<typeof contract.validateChannelConnectorResourceEntries>> {
  await requireFolder(resourceRoot, 'Channel Connector resource root is unavailable')
  // Only the top level is listed, so the contract sees a subfolder as one entry without its
  // contents.
  const listed = await listArtifactEntries(resourceRoot, { recursive: false })
  const resources = inFolderTerms(contract.validateChannelConnectorResourceEntries)(listed)
  const schemaPath = path.join(resourceRoot, contract.CHANNEL_CONNECTOR_SCHEMA_NAME)
  // Value and bytes come from a single read, so the check judges both on the same content.
  const [schema, schemaBytes] = await readJson(schemaPath, 'INVALID_SCHEMA')
  inFolderTerms(contract.validateChannelConnectorManifestSchema)({ schema, schemaBytes })
  return resources
}

/** Accepts a folder whose every byte is as its manifest says, and that holds nothing else. */
export async function verifyChannelConnectorDirectory(
  connectorRoot: string,
  { platform = 'darwin', arch = process.arch }: contract.ExpectedTarget = {},
): Promise<VerifiedChannelConnector> {
  await requireFolder(connectorRoot, 'Channel Connector artifact directory is unavailable')
  const manifestPath = path.join(connectorRoot, contract.CHANNEL_CONNECTOR_MANIFEST_NAME)
  const [given] = await readJson(manifestPath, 'INVALID_MANIFEST')
  const expectedTarget = { platform, arch }
  // The file name inside the manifest becomes part of a path below, so the manifest has to pass
  // first.
  const manifest = inFolderTerms(contract.validateChannelConnectorManifest)(given, expectedTarget)

  const binaryPath = path.join(connectorRoot, manifest.binary.file)
  const status = await statusOf(binaryPath)
  // The status is that of a link itself, so a symlink counts as no file and its target isn't read.
  // Like a missing program it goes on with empty bytes, and the facts check gets to judge it.
  const isFile = status?.isFile() ?? false
  const bytes = isFile ? await readFile(binaryPath) : new Uint8Array()
  const binary = {
    bytes,
    isFile,
    isSymbolicLink: status?.isSymbolicLink() ?? false,
    mode: status?.mode,
    size: status?.size,
  }
  const entries = await listArtifactEntries(connectorRoot)
  const facts = { manifest, expectedTarget, entries, binary }
  // The check is synchronous, so the digest is awaited beforehand and handed in beside the facts.
  const identity = inFolderTerms(contract.validateChannelConnectorFacts)(facts, await sha256InTurns(bytes))
  return Object.freeze({ ...identity, binaryPath, connectorRoot, manifestPath })
}

async function requireFolder(folder: string, message: string): Promise<void> {
  const status = await statusOf(folder)
  if (!status?.isDirectory()) throw new ChannelConnectorArtifactError('MISSING_CONNECTOR', message)
}

/**
 * A file that can't be read and one that isn't JSON end in the same code, with the first error
 * kept as cause.
 */
async function readJson(file: string, code: string): Promise<[value: unknown, bytes: Buffer]> {
  try {
    const bytes = await readFile(file)
    return [JSON.parse(bytes.toString()), bytes]
  } catch (error) {
    throw new ChannelConnectorArtifactError(code, `${path.basename(file)} is unreadable`, error)
  }
}

/**
 * Errors of other classes pass through untouched. The catch sees only what is thrown
 * synchronously, so a check that returns a promise would slip past the translation.
 */
function inFolderTerms<Given extends unknown[], Result>(check: (...given: Given) => Result) {
  return (...given: Given): Result => {
    try {
      return check(...given)
    } catch (error) {
      if (!(error instanceof contract.ChannelConnectorArtifactContractError)) throw error
      throw new ChannelConnectorArtifactError(error.code, error.message, error)
    }
  }
}
