/*
 * Builds a small connector package on disk whose manifest is computed from the program it ships,
 * so that tests start from a consistent state and break one thing at a time.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import path from 'node:path'
import {
  canonicalChannelConnectorManifest,
  canonicalChannelConnectorManifestSchema,
  createChannelConnectorManifest,
  sha256Bytes,
} from './channel-connector-contract.ts'
import { packagedProgram } from './runtime-candidate.fixture.ts'

export function connectorManifestOf(program: Buffer) {
  // The target is fixed whatever machine runs the tests, so verification has to expect arm64.
  const identity = { version: '1.2.3-beta.1', gitSha: 'a'.repeat(40), platform: 'darwin', arch: 'arm64' }
  return createChannelConnectorManifest({ ...identity, sha256: sha256Bytes(program), bytes: program.length })
}

/** Writes what a package brings, with another program for each number. Answers the connector's folder. */
export async function writeConnectorPackage(packagedRoot: string, number = 0): Promise<string> {
  const folder = path.join(packagedRoot, 'darwin-arm64')
  const program = packagedProgram(number)
  await mkdir(folder, { recursive: true })
  await writeFile(path.join(packagedRoot, 'connector-manifest.schema.json'), canonicalChannelConnectorManifestSchema())
  // The execute bits are needed for verification. The mode applies only when the file is created;
  // overwriting it later keeps the mode it has.
  await writeFile(path.join(folder, 'quillstead-feishu-connector'), program, { mode: 0o755 })
  const manifest = canonicalChannelConnectorManifest(connectorManifestOf(program))
  await writeFile(path.join(folder, 'connector-manifest.json'), manifest)
  return folder
}
