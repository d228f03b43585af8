import { chmod, mkdir, mkdtemp, readdir, readFile, realpath, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { readInstalledChannelConnector } from './channel-connector-installer.ts'
import { connectorManifestOf, writeConnectorPackage } from './channel-connector.fixture.ts'
import { type DeviceChannelConnectorSources, resolveDeviceChannelConnectors } from './channel-connectors.ts'
import { packagedProgram } from './runtime-candidate.fixture.ts'

const PROGRAM = 'quillstead-feishu-connector'
let root = ''
let packagedRoot = ''
let installRoot = ''

beforeEach(async () => {
  // The temporary folder may itself lie behind a link, as it does on macOS. Without realpath the
  // development case would see a canonical path that differs from the named one, and refuse a good
  // program.
  root = await realpath(await mkdtemp(path.join(tmpdir(), 'connectors-')))
  packagedRoot = path.join(root, 'package')
  installRoot = path.join(root, 'data/installation')
})
afterEach(() => rm(root, { recursive: true }))

/**
 * The given sources are spread last and win over the defaults: resolve({ platform: 'linux' })
 * still has arm64 and isDevelopment false.
 */
const resolve = (sources: Partial<DeviceChannelConnectorSources>) =>
  resolveDeviceChannelConnectors({
    isDevelopment: false,
    desktopRoot: path.join(root, 'desktop'),
    packagedRoot,
    installRoot,
    platform: 'darwin',
    arch: 'arm64',
    applicationPath: '/Applications/Quillstead',
    ...sources,
  })

test('the connector of a package is installed once it is signed as the application is', async () => {
  await writeConnectorPackage(packagedRoot)
  const asked: unknown[] = []
  // Keeps the arguments of each call for the comparison below. The void drops the number that push
  // returns.
  const signed = async (...question: unknown[]) => void asked.push(question)
  const accepted = { verifyCodeIdentity: signed as never }
  const [connector, ...others] = await resolve(accepted)
  expect(others).toEqual([])
  const installed = await readInstalledChannelConnector(installRoot, { arch: 'arm64' })
  // The version folder is named after the digest. The same path is expected in the question to the
  // signature check, so it is the installed copy that gets checked and not the one in the package.
  const program = path.join(installRoot, `versions/sha256-${installed!.artifactSha256}`, PROGRAM)
  expect(connector).toEqual({ provider: 'channel.feishu', program })
  const identifier = 'com.quillstead.agent-runtime-channel-feishu'
  expect(asked).toEqual([[program, { identifier, applicationPath: '/Applications/Quillstead', platform: 'darwin' }]])
  expect(JSON.parse(await readFile(path.join(installRoot, 'current.json'), 'utf8'))).toEqual({
    schemaVersion: 'quillstead.channel-connector-install-pointer.v2',
    artifactSha256: installed!.artifactSha256,
    versionDirectory: `sha256-${installed!.artifactSha256}`,
  })

  // The second package fails its signature check. What was installed before still reads the same,
  // and a single version folder shows that the refused one was not left behind.
  await writeConnectorPackage(packagedRoot, 1)
  const unsigned = { verifyCodeIdentity: () => Promise.reject(new Error('unsigned')) }
  await expect(resolve(unsigned)).rejects.toMatchObject({ code: 'ARTIFACT_VALIDATION_FAILED' })
  expect(await readInstalledChannelConnector(installRoot, { arch: 'arm64' })).toEqual(installed)
  expect(await readdir(path.join(installRoot, 'versions'))).toHaveLength(1)
})

test('on Linux the connector runs from the package, which the system or the updater has checked', async () => {
  const program = path.join(root, 'desktop/dist/connector/quillstead-feishu-connector')
  expect(await resolve({ platform: 'linux' })).toEqual([{ provider: 'channel.feishu', program }])
  // The install root was not even created, so the installer did not run. The program doesn't exist
  // either: on Linux the path is put together and returned without a look at the disk.
  await expect(readdir(installRoot)).rejects.toMatchObject({ code: 'ENOENT' })
})

test('a connector of an earlier release is read until the next one takes its place', async () => {
  await writeConnectorPackage(packagedRoot)
  const program = packagedProgram(7)
  // The older installation is laid out by hand. Its manifest starts from the current form, so the
  // digest and the other facts about the program stay true.
  const manifest = connectorManifestOf(program)
  const { sha256: artifactSha256 } = manifest.binary
  const version = path.join(installRoot, `versions/sha256-${artifactSha256}`)
  await mkdir(version, { recursive: true })
  await writeFile(path.join(version, 'tavel-feishu-connector'), program, { mode: 0o755 })
  // Only the schema version, the protocol version and the file name take their older values. The
  // digest is untouched and still fits the name of the version folder.
  const legacy = {
    ...manifest,
    schemaVersion: 'tavel.channel-connector-artifact.v1',
    connector: { ...manifest.connector, protocolVersion: 'tavel.channel.feishu-sidecar.v3' },
    binary: { ...manifest.binary, file: 'tavel-feishu-connector' },
  }
  await writeFile(path.join(version, 'connector-manifest.json'), JSON.stringify(legacy))
  const schemaVersion = 'tavel.channel-connector-install-pointer.v1'
  const pointer = { schemaVersion, artifactSha256, versionDirectory: path.basename(version) }
  await writeFile(path.join(installRoot, 'current.json'), JSON.stringify(pointer))
  // Reading accepts the older pointer and manifest as they are, before anything has been installed
  // over them.
  expect(await readInstalledChannelConnector(installRoot, { arch: 'arm64' })).toMatchObject({ artifactSha256 })

  // Resolving then installs the package's connector: the program carries the current name, and the
  // pointer has moved from v1 to v2.
  const [connector] = await resolve({ verifyCodeIdentity: async () => ({}) as never })
  expect(path.basename(connector!.program)).toBe(PROGRAM)
  expect(await readFile(path.join(installRoot, 'current.json'), 'utf8')).toContain('install-pointer.v2')
})

test('a package with a foreign schema is refused before anything is copied', async () => {
  await writeConnectorPackage(packagedRoot)
  // An empty object is valid JSON, so the refusal comes from the schema check and not from a
  // failure to read the file.
  await writeFile(path.join(packagedRoot, 'connector-manifest.schema.json'), '{}')
  await expect(resolve({})).rejects.toMatchObject({ code: 'INVALID_SCHEMA' })
  // The listing succeeds, so the install root exists by now, but nothing has been put into it.
  expect(await readdir(installRoot)).toEqual([])
})

test('developers name a program, or build it beside the application', async () => {
  // The desktop root is root/desktop, and one step up from there leads to this folder. The desktop
  // folder itself need not exist, because the path is joined as text.
  const built = path.join(root, 'agent-runtime/connectors/feishu/dist', PROGRAM)
  await mkdir(path.dirname(built), { recursive: true })
  await writeFile(built, '#!/bin/sh', { mode: 0o755 })
  const named = (program: string) =>
    resolve({ isDevelopment: true, environment: { QUILLSTEAD_FEISHU_CONNECTOR_PATH: program } })
  const connectors = [{ provider: 'channel.feishu', program: built }]
  // A name of only spaces counts as none and leads to the built program. Spaces around a real path
  // are trimmed.
  expect(await named('  ')).toEqual(connectors)
  expect(await named(` ${built} `)).toEqual(connectors)

  const link = path.join(root, PROGRAM)
  await symlink(built, link)
  // The first name is relative, and the second is absolute but ends in another file name. The link
  // has the right name and passes both of those checks, so only the comparison with its real path
  // refuses it.
  const refusals = { [PROGRAM]: 'path is invalid', [`${built}-2`]: 'path is invalid', [link]: 'canonical executable' }
  for (const [program, message] of Object.entries(refusals)) {
    const refusal = { code: 'INVALID_DEVELOPMENT_CONNECTOR', message: expect.stringContaining(message) }
    await expect(named(program)).rejects.toMatchObject(refusal)
  }
  // Without the execute bit the same file counts as missing, not as invalid.
  await chmod(built, 0o644)
  await expect(named(built)).rejects.toMatchObject({ code: 'MISSING_DEVELOPMENT_CONNECTOR' })
})
