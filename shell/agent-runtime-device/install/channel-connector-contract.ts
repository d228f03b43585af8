/*
 * Checks what a package says about its connector against what its folder and program really are,
 * and produces the manifest and schema texts in their one accepted form. Outside values come in as
 * unknown and leave either typed or as an error thrown through refuse. The manifest is checked
 * first, because the folder listing, length, digest and architecture are then compared with what
 * it states. Its schema version picks a row of GENERATIONS, which settles the protocol version and
 * file name that must go with it. Listings and bytes are handed in by callers, so the functions
 * here read no folder themselves.
 */
import { type ArtifactEntry, closedEntries, closedObject, holdsAbsolutePath, sha256Bytes } from './closed-artifact.ts'
import { inspectThinMachOExecutable, type MachOSummary } from './mach-o.ts'

export { sha256Bytes }

export const CHANNEL_CONNECTOR_ARTIFACT_SCHEMA_VERSION = 'quillstead.channel-connector-artifact.v1'
/**
 * The legacy names are accepted when a manifest is read; createChannelConnectorManifest writes the
 * current ones only.
 */
export const LEGACY_CHANNEL_CONNECTOR_ARTIFACT_SCHEMA_VERSION = 'tavel.channel-connector-artifact.v1'
export const CHANNEL_CONNECTOR_MANIFEST_NAME = 'connector-manifest.json'
export const CHANNEL_CONNECTOR_SCHEMA_NAME = 'connector-manifest.schema.json'
export const FEISHU_CONNECTOR_BINARY_NAME = 'quillstead-feishu-connector'
export const LEGACY_FEISHU_CONNECTOR_BINARY_NAME = 'tavel-feishu-connector'
export const FEISHU_CONNECTOR_PROVIDER = 'channel.feishu'
export const FEISHU_CONNECTOR_PROTOCOL_VERSION = 'quillstead.channel.feishu-sidecar.v3'
export const LEGACY_FEISHU_CONNECTOR_PROTOCOL_VERSION = 'tavel.channel.feishu-sidecar.v3'
export const FEISHU_CONNECTOR_SDK_NAME = 'lark-oapi'
/**
 * Compared exactly and for both generations, so raising it makes manifests that name the former
 * version fail, legacy ones included.
 */
export const FEISHU_CONNECTOR_SDK_VERSION = '1.5.3'

/** Describes the connector that a package brings for one kind of machine. */
export interface ChannelConnectorManifest {
  schemaVersion: string
  connector: { provider: string; protocolVersion: string; version: string; gitSha: string }
  sdk: { name: string; version: string }
  target: { platform: string; arch: string }
  binary: { file: string; sha256: string; bytes: number; format: 'mach-o-64'; executable: true }
}

export interface ChannelConnectorIdentity {
  /**
   * Digest of the program alone. A changed manifest around the same program leaves it as it is.
   */
  readonly artifactSha256: string
  readonly manifest: ChannelConnectorManifest
  readonly machO: MachOSummary
  readonly provider: string
  /**
   * Platform and architecture joined, such as darwin-arm64, which is also the name of the
   * connector's folder in a package.
   */
  readonly targetTag: string
}

/** What is true of a folder. */
export interface ChannelConnectorFacts {
  manifest: unknown
  expectedTarget?: ExpectedTarget
  entries: unknown
  /**
   * Mode and size may be left out of the type, but validation refuses without them: a missing mode
   * counts as not executable, a missing size as a wrong length.
   */
  binary: { bytes: Uint8Array; isFile: boolean; isSymbolicLink: boolean; mode?: number; size?: number }
}

/**
 * A field left out is not compared, so an empty object accepts each target that the contract
 * supports.
 */
export interface ExpectedTarget {
  platform?: string
  arch?: string
}

/** The connector or its description breaks the contract between the package and the shell. */
export class ChannelConnectorArtifactContractError extends Error {
  override readonly name = 'ChannelConnectorArtifactContractError'
  readonly code: string

  constructor(code: string, message: string) {
    super(message)
    this.code = code
  }
}

/** Gives the manifest back unchanged. */
export function validateChannelConnectorManifest(
  manifest: unknown,
  expectedTarget: ExpectedTarget = {},
): ChannelConnectorManifest {
  // The allowed keys are written as one string and split at the spaces. A key beyond them is
  // refused, so a new manifest field has to be added here, in the interface, in the builder and in
  // the schema.
  const part = (value: unknown, keys: string, label: string) => closedObject(value, keys.split(' '), label, refuse)
  const whole = part(manifest, 'schemaVersion connector sdk target binary', 'manifest')
  const connector = part(whole.connector, 'provider protocolVersion version gitSha', 'manifest.connector')
  const sdk = part(whole.sdk, 'name version', 'manifest.sdk')
  const target = part(whole.target, 'platform arch', 'manifest.target')
  const binary = part(whole.binary, 'file sha256 bytes format executable', 'manifest.binary')

  // The map takes unknown keys, so a version of the wrong type simply finds no row and is refused
  // like an unfamiliar one.
  const generation = GENERATIONS.get(whole.schemaVersion)
  if (!generation) return refuse('UNSUPPORTED_MANIFEST', 'Channel Connector artifact version is unsupported')
  // Comes before the identity checks, so that a version of "/usr/bin" is reported as an absolute
  // path and not as a malformed version.
  if (holdsAbsolutePath(manifest)) refuse('INVALID_MANIFEST', 'Channel Connector manifest contains an absolute path')
  // The protocol version must come from the same row as the schema version: a current manifest
  // with the legacy protocol is refused, although each name is known by itself.
  const isConnector =
    connector.provider === FEISHU_CONNECTOR_PROVIDER &&
    connector.protocolVersion === generation.protocolVersion &&
    isText(connector.version, VERSION) &&
    isText(connector.gitSha, GIT_SHA)
  if (!isConnector) refuse('INVALID_IDENTITY', 'Feishu Connector identity is invalid')
  if (sdk.name !== FEISHU_CONNECTOR_SDK_NAME || sdk.version !== FEISHU_CONNECTOR_SDK_VERSION) {
    refuse('INVALID_IDENTITY', 'Feishu Connector SDK identity is invalid')
  }
  if (!TARGET_TAG.test(tagOf(target))) refuse('UNSUPPORTED_TARGET', 'Channel Connector target is unsupported')
  // Defaults from the manifest make an absent expectation equal to itself. With arch "arm64"
  // expected and "x64" in the manifest, the comparison fails; with none expected, it passes.
  const { platform = target.platform, arch = target.arch } = expectedTarget
  if (platform !== target.platform || arch !== target.arch) {
    refuse('TARGET_MISMATCH', 'Channel Connector target does not match the host')
  }
  // The name must match as a whole, so "bin/quillstead-feishu-connector" fails. The integer test
  // rules out strings, fractions and NaN before Number is applied, and zero bytes are refused.
  const isExecutable =
    binary.file === generation.binaryName &&
    isText(binary.sha256, SHA256) &&
    Number.isSafeInteger(binary.bytes) &&
    Number(binary.bytes) > 0 &&
    binary.format === 'mach-o-64' &&
    binary.executable === true
  if (!isExecutable) refuse('INVALID_IDENTITY', EXECUTABLE_IDENTITY_INVALID)
  return manifest as ChannelConnectorManifest
}

/**
 * The result passes through the validator, so a malformed version or digest throws here instead of
 * being shipped. No target is expected, which lets one machine describe a program for the other
 * architecture.
 */
export function createChannelConnectorManifest(program: {
  version: string
  gitSha: string
  platform: string
  arch: string
  sha256: string
  bytes: number
}): ChannelConnectorManifest {
  const { version, gitSha, platform, arch, sha256, bytes } = program
  // The order of these keys is the order in the written text, since canonicalText doesn't sort.
  return validateChannelConnectorManifest({
    schemaVersion: CHANNEL_CONNECTOR_ARTIFACT_SCHEMA_VERSION,
    connector: {
      provider: FEISHU_CONNECTOR_PROVIDER,
      protocolVersion: FEISHU_CONNECTOR_PROTOCOL_VERSION,
      version,
      gitSha,
    },
    sdk: { name: FEISHU_CONNECTOR_SDK_NAME, version: FEISHU_CONNECTOR_SDK_VERSION },
    target: { platform, arch },
    binary: { file: FEISHU_CONNECTOR_BINARY_NAME, sha256, bytes, format: 'mach-o-64', executable: true },
  })
}

/**
 * Takes manifests of both generations and keeps their key order, so equal values in another order
 * give another text.
 */
export function canonicalChannelConnectorManifest(manifest: unknown): string {
  return canonicalText(validateChannelConnectorManifest(manifest))
}

/** Ships beside each package; it describes new manifests only. */
export function connectorManifestSchema() {
  // Key order matters here too, because the schema is compared as text. The patterns are taken
  // from the expressions that the validator uses, but platform and architecture are spelled out: a
  // new target needs a change both here and in TARGET_TAG.
  return {
    $schema: 'https://json-schema.org/draft/2020-12/schema',
    $id: 'https://quillstead.invalid/schemas/channel-connectors/feishu-artifact-v1.json',
    title: 'Quillstead Feishu Runtime Connector Artifact Manifest v1',
    ...closedSchema({
      schemaVersion: { const: CHANNEL_CONNECTOR_ARTIFACT_SCHEMA_VERSION },
      connector: closedSchema({
        provider: { const: FEISHU_CONNECTOR_PROVIDER },
        protocolVersion: { const: FEISHU_CONNECTOR_PROTOCOL_VERSION },
        version: { type: 'string', pattern: VERSION.source },
        gitSha: { type: 'string', pattern: GIT_SHA.source },
      }),
      sdk: closedSchema({
        name: { const: FEISHU_CONNECTOR_SDK_NAME },
        version: { const: FEISHU_CONNECTOR_SDK_VERSION },
      }),
      target: closedSchema({ platform: { const: 'darwin' }, arch: { enum: ['arm64', 'x64'] } }),
      binary: closedSchema({
        file: { const: FEISHU_CONNECTOR_BINARY_NAME },
        sha256: { type: 'string', pattern: SHA256.source },
        bytes: { type: 'integer', minimum: 1 },
        format: { const: 'mach-o-64' },
        executable: { const: true },
      }),
    }),
  }
}

export function canonicalChannelConnectorManifestSchema(): string {
  return canonicalText(connectorManifestSchema())
}

export function validateChannelConnectorManifestSchema({
  schema,
  schemaBytes,
}: {
  schema: unknown
  schemaBytes: Uint8Array
}): void {
  // Serialising both sides makes the comparison sensitive to key order, not only to values.
  if (JSON.stringify(schema) !== JSON.stringify(connectorManifestSchema())) {
    refuse('INVALID_SCHEMA', 'Channel Connector manifest schema structure is invalid')
  }
  // Catches what parsing hides, such as other indentation or a missing final newline.
  if (!Buffer.from(canonicalChannelConnectorManifestSchema()).equals(schemaBytes)) {
    refuse('INVALID_SCHEMA', 'Channel Connector manifest schema bytes are not canonical')
  }
}

/** The folder of a connector holds the program and its manifest. */
export function validateChannelConnectorEntries(entries: unknown, binaryName: string): readonly ArtifactEntry[] {
  if (![...GENERATIONS.values()].some((generation) => generation.binaryName === binaryName)) {
    refuse('INVALID_IDENTITY', EXECUTABLE_IDENTITY_INVALID)
  }
  const listed = closedConnectorEntries(entries, 'Channel Connector artifact')
  const expected = [binaryName, CHANNEL_CONNECTOR_MANIFEST_NAME]
  // Duplicates are refused while the listing is closed, so two files that both have expected names
  // must be the program and the manifest, one of each.
  if (listed.length !== 2 || !listed.every(({ path, kind }) => expected.includes(path) && kind === 'file')) {
    refuse('UNEXPECTED_CONNECTOR_PAYLOAD', 'Channel Connector artifact contents are not closed')
  }
  return listed
}

/** A package holds the schema and the folder of one connector. */
export function validateChannelConnectorResourceEntries(
  entries: unknown,
): Readonly<{ entries: readonly ArtifactEntry[]; targetTag: string }> {
  const listed = closedConnectorEntries(entries, 'Channel Connector resource root')
  // The kind counts as well as the name: a plain file called darwin-arm64 is no target and leads
  // to MISSING_CONNECTOR.
  const [target, ...furtherTargets] = listed.filter(({ path, kind }) => kind === 'directory' && TARGET_TAG.test(path))
  if (!target) return refuse('MISSING_CONNECTOR', 'Channel Connector artifact is missing')
  // Asked before the entries are counted, so that two targets get their own code instead of the
  // general one for unexpected contents.
  if (furtherTargets.length > 0) refuse('AMBIGUOUS_CONNECTOR', 'Channel Connector target is ambiguous')
  const hasSchema = listed.some(({ path, kind }) => path === CHANNEL_CONNECTOR_SCHEMA_NAME && kind === 'file')
  if (listed.length !== 2 || !hasSchema) {
    refuse('UNEXPECTED_CONNECTOR_PAYLOAD', 'Channel Connector resource root is not closed')
  }
  return Object.freeze({ entries: listed, targetTag: target.path })
}

/** Whoever has the program's digest already hands it over. */
export function validateChannelConnectorFacts(
  { manifest: given, expectedTarget, entries, binary }: ChannelConnectorFacts,
  sha256 = sha256Bytes(binary.bytes),
): ChannelConnectorIdentity {
  // Everything below relies on this result: the file name, length, digest and architecture are
  // read from it only once they are known to be well formed.
  const manifest = validateChannelConnectorManifest(given, expectedTarget)
  validateChannelConnectorEntries(entries, manifest.binary.file)
  if (!binary.isFile || binary.isSymbolicLink) {
    refuse('INVALID_IDENTITY', 'Feishu Connector is not a regular executable')
  }
  // One execute bit is enough, be it for owner, group or others: 0o755 & 0o111 gives 0o111, while
  // 0o644 & 0o111 gives 0.
  if (!Number.isInteger(binary.mode) || (Number(binary.mode) & 0o111) === 0) {
    refuse('NOT_EXECUTABLE', 'Feishu Connector executable permission is missing')
  }
  // Both the reported size and the bytes in hand must agree with the manifest. As this precedes
  // the digest, a program with one byte appended is a length mismatch, and a checksum mismatch
  // means equal length.
  if (binary.size !== manifest.binary.bytes || binary.bytes.length !== manifest.binary.bytes) {
    refuse('LENGTH_MISMATCH', 'Feishu Connector byte length does not match its manifest')
  }
  if (sha256 !== manifest.binary.sha256) {
    refuse('CHECKSUM_MISMATCH', 'Feishu Connector checksum does not match its manifest')
  }
  // The executable is inspected only after its digest has matched, and a failure there leaves no
  // identity. Freezing covers the outer object; the manifest inside is still the one that the
  // caller passed.
  return Object.freeze({
    artifactSha256: sha256,
    manifest,
    machO: inspectThinMachOExecutable(binary.bytes, manifest.target.arch),
    provider: manifest.connector.provider,
    targetTag: tagOf(manifest.target),
  })
}

/** Connectors of earlier releases are still read. Each has its own names throughout. */
const GENERATIONS: ReadonlyMap<unknown, { protocolVersion: string; binaryName: string }> = new Map([
  [
    CHANNEL_CONNECTOR_ARTIFACT_SCHEMA_VERSION,
    { protocolVersion: FEISHU_CONNECTOR_PROTOCOL_VERSION, binaryName: FEISHU_CONNECTOR_BINARY_NAME },
  ],
  [
    LEGACY_CHANNEL_CONNECTOR_ARTIFACT_SCHEMA_VERSION,
    { protocolVersion: LEGACY_FEISHU_CONNECTOR_PROTOCOL_VERSION, binaryName: LEGACY_FEISHU_CONNECTOR_BINARY_NAME },
  ],
])

const SHA256 = /^[a-f0-9]{64}$/
/**
 * Lower case only, from 40 to 64 digits.
 */
const GIT_SHA = /^[a-f0-9]{40,64}$/
/**
 * "1.2.3" and "1.2.3-beta.1" match; "1.2" doesn't.
 */
const VERSION = /^[0-9]+\.[0-9]+\.[0-9]+(?:-[0-9A-Za-z.-]+)?$/
/**
 * Anchored at both ends, so a matching entry is a bare folder name without separators.
 */
const TARGET_TAG = /^darwin-(arm64|x64)$/
const EXECUTABLE_IDENTITY_INVALID = 'Feishu Connector executable identity is invalid'

/**
 * Passes refuse on, so that the shared listing check can fail with this contract's own error type.
 */
function closedConnectorEntries(entries: unknown, label: string): readonly ArtifactEntry[] {
  const texts = {
    unavailable: `${label} entries are unavailable`,
    unsafePath: 'Channel Connector artifact contains an unsafe path',
  }
  return closedEntries(entries, { label, texts, compare: (one, other) => one.localeCompare(other), refuse })
}

/**
 * The required list is derived from the properties, so no property can be optional and no other is
 * allowed.
 */
function closedSchema<Properties extends object>(properties: Properties) {
  return { type: 'object', additionalProperties: false, required: Object.keys(properties), properties }
}

/**
 * The two-space indentation and the final newline are part of the form that is compared byte for
 * byte.
 */
function canonicalText(value: object): string {
  return `${JSON.stringify(value, null, 2)}\n`
}

/**
 * Works on unchecked values: a missing platform becomes "undefined-arm64", which TARGET_TAG then
 * refuses.
 */
function tagOf({ platform, arch }: Readonly<Record<string, unknown>>): string {
  return `${String(platform)}-${String(arch)}`
}

/**
 * The type is tested first because a pattern turns its argument into text, and an array holding
 * one valid digest would match.
 */
function isText(value: unknown, pattern: RegExp): boolean {
  return typeof value === 'string' && pattern.test(value)
}

function refuse(code: string, message: string): never {
  throw new ChannelConnectorArtifactContractError(code, message)
}
