/*
 * Decides whether a manifest, its schema, a folder's listing and a program's bytes fit the closed
 * contract between package and shell. It works on values that the caller has already read. For a
 * whole candidate the manifest comes first, since it names the program, then the listing and the
 * file's status, and last the checksum and the Mach-O header. The last two stages are exported
 * separately as well, so that a caller can compute the digest between them. Refusals raised here
 * are a RuntimeCandidateContractError with a code.
 */
import { type ArtifactEntry, closedEntries, closedObject, holdsAbsolutePath, sha256Bytes } from './closed-artifact.ts'
import { inspectThinMachOExecutable, type MachOSummary } from './mach-o.ts'
import { RuntimeCandidateContractError } from './runtime-candidate-errors.ts'

export { inspectThinMachOExecutable, sha256Bytes }

export const RUNTIME_CANDIDATE_SCHEMA_VERSION = 'quillstead.agent-runtime-device.candidate.v2'
export const RUNTIME_CANDIDATE_BINARY_NAME = 'quillstead-agent-device'
/**
 * This older pair is still accepted on reading, while `createRuntimeCandidateManifest` writes only
 * the current one.
 */
export const LEGACY_RUNTIME_CANDIDATE_SCHEMA_VERSION = 'tavel.agent-runtime-device.candidate.v1'
export const LEGACY_RUNTIME_CANDIDATE_BINARY_NAME = 'tavel-agent-device'
export const RUNTIME_CANDIDATE_MANIFEST_NAME = 'runtime-manifest.json'
export const RUNTIME_CANDIDATE_SCHEMA_NAME = 'runtime-manifest.schema.json'

/** Of the schema in resources/agent-runtime-device/, byte for byte. */
export const RUNTIME_CANDIDATE_SCHEMA_SHA256 = 'ca090430710602f62d3c86336809ead4ced680730e07e74c3b18d8d0c773febd'
/** Of the same without regard to its layout and the order of its keys. */
const RUNTIME_CANDIDATE_SCHEMA_STRUCTURE_SHA256 = 'f3d305d647f1e11119e1437afaae07277d7229ca99d42b7797bfa2975885f064'

/** Describes the program that a package brings for one kind of machine. */
export interface RuntimeCandidateManifest {
  /**
   * Decides which program name `runtime.id` and `binary.file` must both carry.
   */
  schemaVersion: string
  runtime: { id: string; version: string; gitSha: string }
  target: { platform: string; arch: string }
  binary: { file: string; sha256: string; bytes: number; format: 'mach-o-64'; executable: true }
}

export interface RuntimeCandidateIdentity {
  /**
   * Equal to `manifest.binary.sha256`, which has been compared with the digest of the program by
   * then.
   */
  readonly candidateSha256: string
  readonly manifest: RuntimeCandidateManifest
  readonly machO: MachOSummary
  readonly targetTag: string
}

/** What is true of a folder. */
export interface RuntimeCandidateFacts {
  manifest: unknown
  expectedTarget?: { platform?: string; arch?: string }
  entries: unknown
  /**
   * `mode` and `size` are absent when there is no file to ask. `bytes` may then be empty, as the
   * other checks refuse before the length is compared.
   */
  binary: { bytes: Uint8Array; isFile: boolean; isSymbolicLink: boolean; mode?: number; size?: number }
}

/** Gives the manifest back unchanged. */
export function validateRuntimeCandidateManifest(
  manifest: unknown,
  expectedTarget: { platform?: string; arch?: string } = {},
): RuntimeCandidateManifest {
  // The shape is settled level by level before a field is read: a part that is null or has a
  // further key is refused here, so the checks below can read its fields freely.
  const whole = closedObject(manifest, ['schemaVersion', 'runtime', 'target', 'binary'], 'manifest', refuse)
  const runtime = closedObject(whole.runtime, ['id', 'version', 'gitSha'], 'manifest.runtime', refuse)
  const target = closedObject(whole.target, ['platform', 'arch'], 'manifest.target', refuse)
  const binaryKeys = ['file', 'sha256', 'bytes', 'format', 'executable']
  const binary = closedObject(whole.binary, binaryKeys, 'manifest.binary', refuse)
  const { binaryName } = runtimeCandidateDescriptor(manifest)

  // Stands ahead of the identity checks, so an id of `/bin/sh` is reported as an absolute path
  // with INVALID_MANIFEST and not as INVALID_IDENTITY.
  if (holdsAbsolutePath(manifest)) refuse('INVALID_MANIFEST', 'runtime candidate manifest contains an absolute path')
  // The name has to belong to the manifest's own schema version: a legacy manifest that carries
  // the current name is refused.
  if (runtime.id !== binaryName) refuse('INVALID_IDENTITY', 'runtime candidate identity is invalid')
  // `1.2.3` and `1.2.3-beta.1` pass; `1.2` and `1.2.3+build` don't.
  if (!isText(runtime.version, /^\d+\.\d+\.\d+(?:-[A-Za-z\d.-]+)?$/)) {
    refuse('INVALID_MANIFEST', 'runtime candidate version is invalid')
  }
  // Lower-case digits only, from 40 to 64 of them.
  if (!isText(runtime.gitSha, /^[\da-f]{40,64}$/)) {
    refuse('INVALID_MANIFEST', 'runtime candidate git identity is invalid')
  }
  if (!TARGET_TAGS.has(targetTag(String(target.platform), String(target.arch)))) {
    refuse('UNSUPPORTED_TARGET', 'runtime candidate target is unsupported')
  }
  const { platform, arch } = expectedTarget
  // An expectation that is absent or empty is not compared. With `{ platform: '', arch: 'arm64' }`
  // a manifest for darwin-x64 fails on the architecture alone.
  if ((platform && platform !== target.platform) || (arch && arch !== target.arch)) {
    refuse('TARGET_MISMATCH', 'runtime candidate target does not match the host contract')
  }
  if (binary.file !== binaryName) refuse('INVALID_IDENTITY', 'runtime candidate executable identity is invalid')
  if (!isText(binary.sha256, /^[\da-f]{64}$/)) refuse('INVALID_MANIFEST', 'runtime candidate checksum is invalid')
  // At least 1, so an empty program can't be described, and no larger than a number can hold
  // exactly.
  if (!Number.isSafeInteger(binary.bytes) || Number(binary.bytes) < 1) {
    refuse('INVALID_MANIFEST', 'runtime candidate byte length is invalid')
  }
  // Compared strictly, so the text 'true' is not taken for true.
  if (binary.format !== 'mach-o-64' || binary.executable !== true) {
    refuse('INVALID_IDENTITY', 'runtime candidate executable format is invalid')
  }
  // The cast holds only because the checks above have run. It is the same object, with its keys in
  // the order they were given.
  return manifest as RuntimeCandidateManifest
}

/** The program's name follows from the manifest's version, never from a path that is written in it. */
export function runtimeCandidateBinaryName(manifest: unknown): string {
  return runtimeCandidateDescriptor(manifest).binaryName
}

/** The same text for the same values, in whatever order they come. */
export function canonicalRuntimeCandidateManifest(manifest: unknown): string {
  const { schemaVersion, runtime, target, binary } = validateRuntimeCandidateManifest(manifest)
  // The literal fixes the order of the keys, which JSON.stringify follows; spreading the parts
  // would carry the caller's order into the text.
  const ordered = {
    schemaVersion,
    runtime: { id: runtime.id, version: runtime.version, gitSha: runtime.gitSha },
    target: { platform: target.platform, arch: target.arch },
    binary: {
      file: binary.file,
      sha256: binary.sha256,
      bytes: binary.bytes,
      format: binary.format,
      executable: binary.executable,
    },
  }
  return `${JSON.stringify(ordered, null, 2)}\n`
}

export function createRuntimeCandidateManifest({
  version,
  gitSha,
  platform,
  arch,
  sha256,
  bytes,
}: {
  version: string
  gitSha: string
  platform: string
  arch: string
  sha256: string
  bytes: number
}): RuntimeCandidateManifest {
  // The new manifest goes through the same check as one that was read, so a bad version or a
  // length of 0 fails here and not at installation. No target is expected, so either supported
  // architecture will do.
  return validateRuntimeCandidateManifest({
    schemaVersion: RUNTIME_CANDIDATE_SCHEMA_VERSION,
    runtime: { id: RUNTIME_CANDIDATE_BINARY_NAME, version, gitSha },
    target: { platform, arch },
    binary: { file: RUNTIME_CANDIDATE_BINARY_NAME, sha256, bytes, format: 'mach-o-64', executable: true },
  })
}

/** Gives the schema back. */
export function validateRuntimeCandidateSchema<Schema>({
  schema,
  schemaBytes = '',
  requireCanonicalBytes = false,
}: {
  schema: Schema
  schemaBytes?: Uint8Array | string
  requireCanonicalBytes?: boolean
}): Schema {
  // Tells a mere change of layout from the exact file. Without `requireCanonicalBytes` only the
  // structure below counts, and a schema with reordered keys passes.
  if (requireCanonicalBytes && sha256Bytes(Buffer.from(schemaBytes)) !== RUNTIME_CANDIDATE_SCHEMA_SHA256) {
    refuse('INVALID_SCHEMA', 'runtime candidate schema checksum does not match the closed contract')
  }
  // JSON.stringify answers undefined for a value such as undefined, and Buffer.from needs a
  // string.
  const structure = JSON.stringify(withSortedKeys(schema)) ?? ''
  if (sha256Bytes(Buffer.from(structure)) !== RUNTIME_CANDIDATE_SCHEMA_STRUCTURE_SHA256) {
    refuse('INVALID_SCHEMA', 'runtime candidate schema contract is invalid')
  }
  return schema
}

/** The folder of a candidate holds the program and its manifest. */
export function validateRuntimeCandidateEntries(
  entries: unknown,
  binaryName: string = RUNTIME_CANDIDATE_BINARY_NAME,
): readonly ArtifactEntry[] {
  const listed = closedCandidateEntries(entries, 'runtime candidate', 'runtime candidate entries are unavailable')
  // Kinds are looked at before names, so a folder is reported as a non-regular entry, whatever it
  // is called.
  if (listed.some(({ kind }) => kind !== 'file')) {
    refuse('UNEXPECTED_RUNTIME_PAYLOAD', 'runtime candidate contains a non-regular entry')
  }
  const expected = [binaryName, RUNTIME_CANDIDATE_MANIFEST_NAME]
  // Two entries that both bear an expected name are the two expected ones only because
  // `closedEntries` has already refused a name that occurs twice.
  if (listed.length !== expected.length || !listed.every((entry) => expected.includes(entry.path))) {
    const message = 'runtime candidate contents do not match the closed artifact contract'
    refuse('UNEXPECTED_RUNTIME_PAYLOAD', message)
  }
  return listed
}

/** A package holds the schema and the folder of one candidate. */
export function validateRuntimeCandidateResourceEntries(
  entries: unknown,
): Readonly<{ entries: readonly ArtifactEntry[]; targetTag: string }> {
  const label = 'runtime candidate resource root'
  const listed = closedCandidateEntries(entries, label, 'runtime candidate resource entries are unavailable')
  const schemas = listed.filter((entry) => entry.path === RUNTIME_CANDIDATE_SCHEMA_NAME && entry.kind === 'file')
  // A plain file called `darwin-arm64` is no target, so a package with nothing else counts as
  // having no candidate.
  const [target, ...furtherTargets] = listed.filter(
    (entry) => TARGET_TAGS.has(entry.path) && entry.kind === 'directory',
  )
  if (!target) return refuse('MISSING_CANDIDATE', 'runtime candidate is missing')
  if (furtherTargets.length > 0) refuse('AMBIGUOUS_CANDIDATE', 'runtime candidate target is ambiguous')
  // Comes after the two checks above so that they can give the more telling code: a schema with
  // two targets has three entries, yet is called ambiguous. A target beside a README has the right
  // number of entries and fails for want of the schema.
  if (listed.length !== 2 || schemas.length !== 1) {
    refuse('UNEXPECTED_RUNTIME_PAYLOAD', 'runtime candidate resource root does not match the closed contract')
  }
  return Object.freeze({ entries: listed, targetTag: target.path })
}

/**
 * Runs both stages in one go and hashes synchronously. `verifyRuntimeCandidateDirectory` takes
 * them one by one instead, with an awaited digest between.
 */
export function validateRuntimeCandidateFacts(facts: RuntimeCandidateFacts): RuntimeCandidateIdentity {
  const manifest = validateRuntimeCandidateLayout(facts)
  return validateRuntimeCandidateProgram(manifest, facts.binary.bytes, sha256Bytes(facts.binary.bytes))
}

/** Everything that can be told without looking into the program. */
export function validateRuntimeCandidateLayout({
  manifest: given,
  expectedTarget,
  entries,
  binary,
}: RuntimeCandidateFacts): RuntimeCandidateManifest {
  const manifest = validateRuntimeCandidateManifest(given, expectedTarget)
  // The name comes from the manifest just checked, so a legacy candidate is held to its legacy
  // file name.
  validateRuntimeCandidateEntries(entries, manifest.binary.file)
  if (!binary.isFile || binary.isSymbolicLink) {
    refuse('INVALID_IDENTITY', 'runtime candidate executable is not a regular file')
  }
  // One execute bit is enough: 0o755 & 0o111 is 0o111, while 0o644 & 0o111 is 0. A missing mode is
  // no integer and fails as well.
  if (!Number.isInteger(binary.mode) || (Number(binary.mode) & 0o111) === 0) {
    refuse('NOT_EXECUTABLE', 'runtime candidate executable permission is missing')
  }
  // Both the size in the file's status and the bytes that were read must agree, so a file that
  // changed length between the two is refused. This also spares hashing a program that can't
  // match.
  if (binary.size !== manifest.binary.bytes || binary.bytes.length !== manifest.binary.bytes) {
    refuse('LENGTH_MISMATCH', 'runtime candidate executable byte length does not match its manifest')
  }
  return manifest
}

/**
 * Expects a manifest that has passed the layout check, and in `sha256` the digest of these very
 * `bytes`; it is compared but not computed again here.
 */
export function validateRuntimeCandidateProgram(
  manifest: RuntimeCandidateManifest,
  bytes: Uint8Array,
  sha256: string,
): RuntimeCandidateIdentity {
  const { binary, target } = manifest
  if (sha256 !== binary.sha256) {
    refuse('CHECKSUM_MISMATCH', 'runtime candidate executable checksum does not match its manifest')
  }
  // The architecture that the manifest claims is held against the program itself, which a matching
  // checksum alone doesn't show.
  const machO = inspectThinMachOExecutable(bytes, target.arch)
  return Object.freeze({
    candidateSha256: binary.sha256,
    manifest,
    machO,
    targetTag: targetTag(target.platform, target.arch),
  })
}

/**
 * Serves both as the name of a candidate's folder and as the key into `TARGET_TAGS`: 'darwin' and
 * 'arm64' give `darwin-arm64`.
 */
export function targetTag(platform: string, arch: string): string {
  return `${platform}-${arch}`
}

const TARGET_TAGS: ReadonlySet<string> = new Set(['darwin-arm64', 'darwin-x64'])

/**
 * The key is unknown so that whatever a manifest holds can be looked up as it is. In a Map, unlike
 * a plain object, a version called `constructor` finds nothing.
 */
const DESCRIPTORS: ReadonlyMap<unknown, { binaryName: string; schemaVersion: string }> = new Map(
  [
    { schemaVersion: RUNTIME_CANDIDATE_SCHEMA_VERSION, binaryName: RUNTIME_CANDIDATE_BINARY_NAME },
    { schemaVersion: LEGACY_RUNTIME_CANDIDATE_SCHEMA_VERSION, binaryName: LEGACY_RUNTIME_CANDIDATE_BINARY_NAME },
  ].map((descriptor) => [descriptor.schemaVersion, Object.freeze(descriptor)]),
)

function runtimeCandidateDescriptor(manifest: unknown): { binaryName: string; schemaVersion: string } {
  // This may run on parsed JSON that nobody has checked yet. A manifest of null becomes an empty
  // object and is refused as unsupported, where destructuring it would raise a TypeError.
  const { schemaVersion } = (manifest ?? {}) as { schemaVersion?: unknown }
  return (
    DESCRIPTORS.get(schemaVersion) ??
    refuse('UNSUPPORTED_MANIFEST', 'runtime candidate manifest version is unsupported')
  )
}

function closedCandidateEntries(entries: unknown, label: string, unavailable: string): readonly ArtifactEntry[] {
  const texts = { unavailable, unsafePath: 'runtime candidate contains an unsafe entry path' }
  // Compares by code units, so the order doesn't depend on the machine's locale.
  return closedEntries(entries, { label, texts, compare: (one, other) => (one < other ? -1 : 1), refuse })
}

/**
 * Lists keep their order, because it is part of their meaning; only the keys of objects are
 * sorted, at every depth. `{b: 1, a: [{d: 1, c: 2}]}` becomes `{a: [{c: 2, d: 1}], b: 1}`.
 */
function withSortedKeys(value: unknown): unknown {
  if (typeof value !== 'object' || value === null) return value
  if (Array.isArray(value)) return value.map(withSortedKeys)
  const members = Object.entries(value).map(([key, member]) => [key, withSortedKeys(member)] as const)
  return Object.fromEntries(members.toSorted(([one], [other]) => (one < other ? -1 : 1)))
}

/**
 * The type is tested first because `pattern.test` would turn a number or a list into text and
 * might then match.
 */
function isText(value: unknown, pattern: RegExp): boolean {
  return typeof value === 'string' && pattern.test(value)
}

/**
 * Also handed to `closedObject` and `closedEntries`, so that their refusals have the same class.
 * The return type `never` tells the compiler that nothing after a call runs.
 */
function refuse(code: string, message: string): never {
  throw new RuntimeCandidateContractError(code, message)
}
