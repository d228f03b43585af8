/*
 * Tests the connector contract in two stages. The first works on values in memory: manifests, the
 * schema and listings, each with one departure from a valid form. The second writes a fresh
 * package into a temporary folder before each test, changes it and verifies it from disk. Expected
 * codes also pin the order of the checks, since several changes break more than one rule.
 */
import { chmod, mkdtemp, rename, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import {
  canonicalChannelConnectorManifest,
  canonicalChannelConnectorManifestSchema,
  connectorManifestSchema,
  validateChannelConnectorManifest,
  validateChannelConnectorManifestSchema,
  validateChannelConnectorResourceEntries,
} from './channel-connector-contract.ts'
import { connectorManifestOf, writeConnectorPackage } from './channel-connector.fixture.ts'
import { verifyChannelConnectorDirectory, verifyChannelConnectorResourceRoot } from './channel-connector.ts'
import { packagedProgram } from './runtime-candidate.fixture.ts'

/**
 * Its digest is compared with that of the package on disk, so packagedProgram() must give the same
 * bytes as the fixture's default number 0.
 */
const MANIFEST = connectorManifestOf(packagedProgram())
const failure = (code: string, message = '') =>
  expect.objectContaining({ code, message: expect.stringContaining(message) })

type Part = 'connector' | 'sdk' | 'target' | 'binary'
/**
 * Copies the manifest and the one part that changes, leaving MANIFEST intact for the other rows.
 */
const changed = (part: Part, change: object) => ({ ...MANIFEST, [part]: { ...MANIFEST[part], ...change } })
/**
 * Schema version, protocol version and file name change together; any one of them alone would be
 * refused as a mixture.
 */
const legacy = {
  ...changed('connector', { protocolVersion: 'tavel.channel.feishu-sidecar.v3' }),
  schemaVersion: 'tavel.channel-connector-artifact.v1',
  binary: { ...MANIFEST.binary, file: 'tavel-feishu-connector' },
}

test('manifests of both generations are read', () => {
  // Checks for the same object, not an equal one.
  expect(validateChannelConnectorManifest(legacy, { arch: 'arm64' })).toBe(legacy)
  expect(canonicalChannelConnectorManifest(MANIFEST)).toBe(`${JSON.stringify(MANIFEST, null, 2)}\n`)
})

// The version "/usr/bin" breaks the version pattern as well, yet the path must be what is
// reported.
test.each<[manifest: unknown, code: string, message: string]>([
  [[], 'INVALID_MANIFEST', 'manifest must be an object'],
  [changed('binary', { more: 1 }), 'INVALID_MANIFEST', 'manifest.binary fields do not match the closed contract'],
  [{ ...MANIFEST, schemaVersion: 'v2' }, 'UNSUPPORTED_MANIFEST', 'version is unsupported'],
  [changed('connector', { version: '/usr/bin' }), 'INVALID_MANIFEST', 'contains an absolute path'],
  [changed('connector', { version: '1.2' }), 'INVALID_IDENTITY', 'Connector identity'],
  [changed('connector', { gitSha: 'A'.repeat(40) }), 'INVALID_IDENTITY', 'Connector identity'],
  [changed('connector', { protocolVersion: legacy.connector.protocolVersion }), 'INVALID_IDENTITY', 'identity'],
  [changed('sdk', { version: '1.5.4' }), 'INVALID_IDENTITY', 'SDK identity'],
  [changed('target', { platform: 'linux' }), 'UNSUPPORTED_TARGET', 'target is unsupported'],
  [changed('target', { arch: 'x64' }), 'TARGET_MISMATCH', 'does not match the host'],
  [{ ...legacy, binary: MANIFEST.binary }, 'INVALID_IDENTITY', 'executable identity'],
  [changed('binary', { file: 'bin/quillstead-feishu-connector' }), 'INVALID_IDENTITY', 'executable identity'],
  [changed('binary', { bytes: 0 }), 'INVALID_IDENTITY', 'executable identity'],
])('the manifest %j is refused', (manifest, code, message) => {
  // The x64 row is valid in itself and fails only because arm64 is expected here.
  expect(() => validateChannelConnectorManifest(manifest, { arch: 'arm64' })).toThrow(failure(code, message))
})

test('the schema must be ours, byte for byte', () => {
  const text = canonicalChannelConnectorManifestSchema()
  // Structure and bytes come from one text, so each case shows which of the two comparisons
  // notices the change.
  const check = (schemaText: string) =>
    validateChannelConnectorManifestSchema({ schema: JSON.parse(schemaText), schemaBytes: Buffer.from(schemaText) })
  check(text)
  // Raw text keeps both backslashes, as JSON writes a single one from the pattern.
  expect(text).toContain(String.raw`"pattern": "^[0-9]+\\.[0-9]+\\.[0-9]+(?:-[0-9A-Za-z.-]+)?$"`)
  // Without the final newline the text still parses to the same structure, so only the byte
  // comparison can refuse it.
  expect(() => check(text.trimEnd())).toThrow(failure('INVALID_SCHEMA', 'bytes are not canonical'))
  // The values stay equal and only the order of the top-level keys is turned round, which is
  // enough to be refused.
  const reversed = Object.fromEntries(Object.entries(connectorManifestSchema()).toReversed())
  expect(() => check(JSON.stringify(reversed))).toThrow(failure('INVALID_SCHEMA', 'structure is invalid'))
})

const SCHEMA_FILE = 'connector-manifest.schema.json'
const target = (arch: string) => ({ path: `darwin-${arch}`, kind: 'directory' })

// An entry given as a bare string is not a directory, which is why "darwin-arm64" alone counts as
// a missing connector.
test.each<[entries: unknown, code: string, message: string]>([
  [null, 'UNSAFE_ARTIFACT', 'resource root entries are unavailable'],
  [['a\\..\\b'], 'UNSAFE_ARTIFACT', 'unsafe path'],
  [[SCHEMA_FILE, SCHEMA_FILE], 'UNSAFE_ARTIFACT', 'resource root contains duplicate entries'],
  [[{ ...target('arm64'), kind: 'symlink' }], 'UNSAFE_ARTIFACT', 'resource root contains a symlink'],
  [[SCHEMA_FILE, 'darwin-arm64'], 'MISSING_CONNECTOR', 'is missing'],
  [[SCHEMA_FILE, target('arm64'), target('x64')], 'AMBIGUOUS_CONNECTOR', 'target is ambiguous'],
  [[SCHEMA_FILE, target('arm64'), 'README'], 'UNEXPECTED_CONNECTOR_PAYLOAD', 'is not closed'],
])('a package with %j is refused', (entries, code, message) => {
  expect(() => validateChannelConnectorResourceEntries(entries)).toThrow(failure(code, message))
})

let root = ''
let folder = ''
/**
 * Reads folder when called, not when defined, since it is set anew before each test.
 */
const at = (name: string) => path.join(folder, name)
const PROGRAM = 'quillstead-feishu-connector'

beforeEach(async () => {
  root = await mkdtemp(path.join(tmpdir(), 'connector-'))
  folder = await writeConnectorPackage(root)
})
afterEach(() => rm(root, { recursive: true }))

/**
 * The architecture is given explicitly, so the result doesn't depend on the machine that runs the
 * tests.
 */
const verify = () => verifyChannelConnectorDirectory(folder, { arch: 'arm64' })

test('a whole package is accepted', async () => {
  expect(await verifyChannelConnectorResourceRoot(root)).toMatchObject({ targetTag: 'darwin-arm64' })
  const { sha256: artifactSha256 } = MANIFEST.binary
  const identity = { artifactSha256, provider: 'channel.feishu', machO: { arch: 'arm64' } }
  expect(await verify()).toMatchObject({ ...identity, binaryPath: at(PROGRAM), connectorRoot: folder })

  // Comes last because it spoils the package: a lone brace is not JSON, so the schema can't be
  // parsed.
  await writeFile(path.join(root, SCHEMA_FILE), '{')
  const unreadable = failure('INVALID_SCHEMA', `${SCHEMA_FILE} is unreadable`)
  await expect(verifyChannelConnectorResourceRoot(root)).rejects.toEqual(unreadable)
})

// The changes are functions because the table is built before beforeEach has made a folder.
// Appending a byte alters the digest too, but the length is reported first. The other program
// reaches the checksum only because it has the same length and overwriting keeps the execute bits.
test.each<[change: string, () => Promise<unknown>, code: string]>([
  ['has no manifest', () => rm(at('connector-manifest.json')), 'INVALID_MANIFEST'],
  ['has no program', () => rm(at(PROGRAM)), 'UNEXPECTED_CONNECTOR_PAYLOAD'],
  ['holds more', () => writeFile(at('README'), ''), 'UNEXPECTED_CONNECTOR_PAYLOAD'],
  [
    'holds a link for the program',
    async () => {
      // The program is moved out, not deleted, so the link leads to a working executable and is
      // refused for being a link.
      await rename(at(PROGRAM), path.join(root, 'program'))
      await symlink(path.join(root, 'program'), at(PROGRAM))
    },
    'UNSAFE_ARTIFACT',
  ],
  ['has a program that can not run', () => chmod(at(PROGRAM), 0o644), 'NOT_EXECUTABLE'],
  ['has a longer program', () => writeFile(at(PROGRAM), '!', { flag: 'a' }), 'LENGTH_MISMATCH'],
  ['has another program', () => writeFile(at(PROGRAM), packagedProgram(1)), 'CHECKSUM_MISMATCH'],
  ['is gone', () => rm(folder, { recursive: true }), 'MISSING_CONNECTOR'],
])('a folder that %s is refused', async (_, change, code) => {
  await change()
  await expect(verify()).rejects.toMatchObject({ name: 'ChannelConnectorArtifactError', code })
})
