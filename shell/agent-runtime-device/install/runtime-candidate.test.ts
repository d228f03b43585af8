/*
 * Tests the checks of manifest, schema, package listing and candidate folder, first on good input
 * and then on input spoilt in one respect. The checks on plain values start from `MANIFEST`. Those
 * on a folder share `root` and `folder`, which are set anew before each test and read by `at` and
 * `verify`. For that reason the tables hold the changes to a folder as functions, which run inside
 * the test when the folder exists.
 */
import { chmod, mkdir, mkdtemp, readFile, rename, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { ROOT } from '../../../scripts/setup/own-node.mjs'
import { sha256Bytes, sha256InTurns } from './closed-artifact.ts'
import {
  canonicalRuntimeCandidateManifest,
  validateRuntimeCandidateManifest,
  validateRuntimeCandidateResourceEntries,
  validateRuntimeCandidateSchema,
} from './runtime-candidate-contract.ts'
import { manifestOf, packagedProgram, writeCandidate } from './runtime-candidate.fixture.ts'
import { sha256File, verifyRuntimeCandidateDirectory } from './runtime-candidate.ts'

/**
 * Made from the program with number 0, the default of `writeCandidate` too, so it equals the
 * manifest that lies in `folder`.
 */
const MANIFEST = manifestOf(packagedProgram())
/**
 * A part of the message is enough; left out, the code alone decides.
 */
const failure = (code: string, message = '') =>
  expect.objectContaining({ code, message: expect.stringContaining(message) })

type Part = 'runtime' | 'target' | 'binary'
/**
 * Copies the manifest and the one part, so the rows of a table don't affect each other.
 */
const changed = (part: Part, change: object) => ({ ...MANIFEST, [part]: { ...MANIFEST[part], ...change } })
/**
 * The three fields have to change together, since the schema version decides the name that the
 * other two must bear.
 */
const legacy = {
  ...MANIFEST,
  schemaVersion: 'tavel.agent-runtime-device.candidate.v1',
  runtime: { ...MANIFEST.runtime, id: 'tavel-agent-device' },
  binary: { ...MANIFEST.binary, file: 'tavel-agent-device' },
}

test('a manifest has one text, whatever the order of its fields', () => {
  const { schemaVersion, runtime, target, binary } = MANIFEST
  const text = canonicalRuntimeCandidateManifest({ binary, target, runtime, schemaVersion })
  expect(text).toBe(canonicalRuntimeCandidateManifest(MANIFEST))
  // Pins the layout as well: indented by two spaces, `schemaVersion` first, a newline at the end.
  // The `s` flag lets the dot run across lines.
  expect(text).toMatch(/^\{\n {2}"schemaVersion": .*\}\n$/s)
  expect(JSON.parse(text)).toEqual(MANIFEST)
  // `toBe` asks for the same object, not for an equal one: the check must not copy or reorder.
  expect(validateRuntimeCandidateManifest(legacy)).toBe(legacy)
})

// The codes also fix the order of the checks. `/bin/sh` is a wrong id as well, but has to be
// reported as an absolute path. Likewise x64 is a supported target, and fails only because arm64
// is expected.
test.each<[manifest: unknown, code: string, message: string]>([
  [null, 'INVALID_MANIFEST', 'manifest must be an object'],
  [{ ...MANIFEST, runtime: null }, 'INVALID_MANIFEST', 'manifest.runtime must be an object'],
  [changed('target', { more: 1 }), 'INVALID_MANIFEST', 'manifest.target fields do not match the closed contract'],
  [{ ...MANIFEST, schemaVersion: 'v3' }, 'UNSUPPORTED_MANIFEST', 'version is unsupported'],
  [changed('runtime', { id: '/bin/sh' }), 'INVALID_MANIFEST', 'contains an absolute path'],
  [changed('runtime', { version: 'C:\\x' }), 'INVALID_MANIFEST', 'contains an absolute path'],
  [{ ...legacy, runtime: MANIFEST.runtime }, 'INVALID_IDENTITY', 'identity is invalid'],
  [changed('runtime', { version: '1.2' }), 'INVALID_MANIFEST', 'version is invalid'],
  [changed('runtime', { gitSha: 'A'.repeat(40) }), 'INVALID_MANIFEST', 'git identity is invalid'],
  [changed('target', { platform: 'linux' }), 'UNSUPPORTED_TARGET', 'target is unsupported'],
  [changed('target', { arch: 'x64' }), 'TARGET_MISMATCH', 'does not match the host contract'],
  [changed('binary', { file: 'bin' }), 'INVALID_IDENTITY', 'executable identity is invalid'],
  [changed('binary', { sha256: 'F'.repeat(64) }), 'INVALID_MANIFEST', 'checksum is invalid'],
  [changed('binary', { bytes: 0 }), 'INVALID_MANIFEST', 'byte length is invalid'],
  [changed('binary', { executable: 'true' }), 'INVALID_IDENTITY', 'executable format is invalid'],
])('the manifest %j is refused', (manifest, code, message) => {
  // The empty platform is not compared, so linux gets as far as UNSUPPORTED_TARGET on its own
  // account, and only the architecture can mismatch.
  const check = () => validateRuntimeCandidateManifest(manifest, { platform: '', arch: 'arm64' })
  expect(check).toThrow(failure(code, message))
})

test('the schema of packages is the one that is shipped', async () => {
  const file = path.join(ROOT, 'resources/agent-runtime-device/runtime-manifest.schema.json')
  const schemaBytes = await readFile(file)
  const schema = JSON.parse(schemaBytes.toString()) as Record<string, unknown>
  validateRuntimeCandidateSchema({ schema, schemaBytes, requireCanonicalBytes: true })
  // Turns round the top-level keys only. That leaves the structure's digest as it was but changes
  // the bytes, so the schema passes here and fails below once canonical bytes are required.
  const reversed = Object.fromEntries(Object.entries(schema).reverse())
  expect(validateRuntimeCandidateSchema({ schema: reversed })).toBe(reversed)
  const options = { schema: reversed, schemaBytes: JSON.stringify(reversed), requireCanonicalBytes: true }
  expect(() => validateRuntimeCandidateSchema(options)).toThrow(failure('INVALID_SCHEMA', 'checksum'))
  // Values count in the structure, even that of a title.
  expect(() => validateRuntimeCandidateSchema({ schema: { ...schema, title: '' } })).toThrow(failure('INVALID_SCHEMA'))
})

const SCHEMA_FILE = 'runtime-manifest.schema.json'
const target = (arch: string) => ({ path: `darwin-${arch}`, kind: 'directory' })

// The package with a README has two entries like a good one, so it is the absent schema that gives
// it away. The repeated schema fails while the listing is read, before anyone looks for a
// candidate.
test.each<[entries: unknown, code: string]>([
  [[], 'MISSING_CANDIDATE'],
  [[SCHEMA_FILE, target('arm64'), target('x64')], 'AMBIGUOUS_CANDIDATE'],
  [[target('arm64'), 'README'], 'UNEXPECTED_RUNTIME_PAYLOAD'],
  [[SCHEMA_FILE, SCHEMA_FILE], 'UNSAFE_ARTIFACT'],
  [[{ ...target('arm64'), kind: 'symlink' }], 'UNSAFE_ARTIFACT'],
  [['a\\..\\b'], 'UNSAFE_ARTIFACT'],
  [['C:/x'], 'UNSAFE_ARTIFACT'],
  [null, 'UNSAFE_ARTIFACT'],
])('a package with %j is refused', (entries, code) => {
  expect(() => validateRuntimeCandidateResourceEntries(entries)).toThrow(failure(code))
})

test('a package names the machines that it is for', () => {
  // The schema comes last here, as the order of entries has no meaning. A bare string is taken for
  // a file.
  expect(validateRuntimeCandidateResourceEntries([target('x64'), SCHEMA_FILE]).targetTag).toBe('darwin-x64')
})

let root = ''
let folder = ''
const at = (name: string) => path.join(folder, name)
const PROGRAM = 'quillstead-agent-device'

beforeEach(async () => {
  root = await mkdtemp(path.join(tmpdir(), 'candidate-'))
  folder = await writeCandidate(root)
})
// Without `force` this would fail if `root` were gone, so the tests below may remove `folder` but
// not its parent.
afterEach(() => rm(root, { recursive: true }))

/**
 * The default is evaluated at each call and so finds the current `folder`. The architecture is
 * fixed to let the tests pass on any machine.
 */
const verify = (candidate = folder) => verifyRuntimeCandidateDirectory(candidate, { arch: 'arm64' })

test('a whole folder is accepted', async () => {
  expect(await verify()).toMatchObject({
    binaryPath: at(PROGRAM),
    candidateSha256: MANIFEST.binary.sha256,
    manifest: MANIFEST,
    targetTag: 'darwin-arm64',
  })
  expect(await sha256File(at(PROGRAM))).toBe(MANIFEST.binary.sha256)
  const large = Buffer.alloc(20_000_000, 7)
  // The digest computed in turns must equal the one computed in one go.
  expect(await sha256InTurns(large)).toBe(sha256Bytes(large))
})

// Each change leaves the earlier checks satisfied, so that the intended one refuses. One appended
// byte fails on length, before any hashing. The program with number 1 has the same length and gets
// as far as the checksum.
test.each<[change: string, () => Promise<unknown>, code: string]>([
  ['has no manifest', () => rm(at('runtime-manifest.json')), 'INVALID_MANIFEST'],
  ['has no program', () => rm(at(PROGRAM)), 'UNEXPECTED_RUNTIME_PAYLOAD'],
  ['holds a hidden file', () => writeFile(at('.more'), ''), 'UNEXPECTED_RUNTIME_PAYLOAD'],
  ['holds a folder', () => mkdir(at('more')), 'UNEXPECTED_RUNTIME_PAYLOAD'],
  [
    'holds a link for the program',
    async () => {
      // Moved out of the candidate's folder, so that the folder still has two entries with the
      // right names and the link leads to a good program. Only the link itself is at fault.
      await rename(at(PROGRAM), path.join(root, 'program'))
      await symlink(path.join(root, 'program'), at(PROGRAM))
    },
    'UNSAFE_ARTIFACT',
  ],
  ['has a program that can not run', () => chmod(at(PROGRAM), 0o644), 'NOT_EXECUTABLE'],
  ['has a longer program', () => writeFile(at(PROGRAM), '!', { flag: 'a' }), 'LENGTH_MISMATCH'],
  ['has another program', () => writeFile(at(PROGRAM), packagedProgram(1)), 'CHECKSUM_MISMATCH'],
  [
    'has something else for a program',
    async () => {
      await writeFile(at(PROGRAM), 'text')
      // The manifest is written to fit the text, so length and checksum agree, and the file keeps
      // its execute bits. Nothing but the look into the program can refuse it.
      await writeFile(at('runtime-manifest.json'), canonicalRuntimeCandidateManifest(manifestOf(Buffer.from('text'))))
    },
    'INVALID_IDENTITY',
  ],
  ['is gone', () => rm(folder, { recursive: true }), 'MISSING_CANDIDATE'],
])('a folder that %s is refused', async (_, change, code) => {
  await change()
  // The name is compared too, since errors of the contract have to arrive translated by
  // `inFolderTerms`.
  await expect(verify()).rejects.toMatchObject({ name: 'RuntimeCandidateError', code })
})

test('a link to a good folder is refused', async () => {
  await symlink(folder, path.join(root, 'link'))
  await expect(verify(path.join(root, 'link'))).rejects.toMatchObject({ code: 'MISSING_CANDIDATE' })
})
