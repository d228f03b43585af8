/*
 * Runs the installer against real files in a temporary folder and checks what it leaves on disk:
 * version folders, the pointer to the current one, and the lock. Each test gets its own package
 * and an installation root that does not exist yet. Most tests install, disturb something, and
 * then compare the outcome with what a fresh reading of the installation reports.
 */
import { spawnSync } from 'node:child_process'
import { mkdir, mkdtemp, readdir, readFile, rm, stat, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { installPackagedRuntimeCandidate, readInstalledRuntimeCandidate } from './packaged-runtime-installer.ts'
import { writeCandidate } from './runtime-candidate.fixture.ts'

let root = ''
let packagedRoot = ''
let installRoot = ''
const at = (name: string) => path.join(installRoot, name)

beforeEach(async () => {
  root = await mkdtemp(path.join(tmpdir(), 'installer-'))
  packagedRoot = path.join(root, 'package')
  // Neither this folder nor its parent `data` is created here, so the installer has to make both.
  installRoot = path.join(root, 'data/installation')
  await writeCandidate(packagedRoot)
})
afterEach(() => rm(root, { recursive: true }))

/**
 * The given options come last and replace the defaults, which lets a test pass another root,
 * platform or validation.
 */
const install = (options: object = {}) =>
  installPackagedRuntimeCandidate({ packagedRoot, installRoot, arch: 'arm64', ...options })
const refusing = { validateCandidate: () => Promise.reject(new Error('unsigned')) }
const installed = async () => (await readInstalledRuntimeCandidate(installRoot, { arch: 'arm64' }))?.candidateSha256

test('a program is copied once, and a new version comes beside it', async () => {
  expect(await installed()).toBeUndefined()
  const first = await install()
  expect(first.binaryPath).toBe(at(`versions/sha256-${first.candidateSha256}/quillstead-agent-device`))
  expect((await stat(first.binaryPath)).mode & 0o777).toBe(0o755)
  expect((await stat(installRoot)).mode & 0o777).toBe(0o700)
  expect(JSON.parse(await readFile(first.pointerPath, 'utf8'))).toEqual({
    schemaVersion: 'quillstead.agent-runtime-device.install-pointer.v2',
    candidateSha256: first.candidateSha256,
    versionDirectory: `sha256-${first.candidateSha256}`,
  })
  // The inode tells a kept file from a rewritten copy, which would have the same path and bytes.
  const { ino } = await stat(first.binaryPath)
  expect(await install()).toEqual(first)
  expect((await stat(first.binaryPath)).ino).toBe(ino)

  await writeCandidate(packagedRoot, 1)
  const second = await install()
  expect(await installed()).toBe(second.candidateSha256)
  expect(await readdir(at('versions'))).toHaveLength(2)
  // The exact listing also shows that neither the lock nor a temporary file is left behind.
  expect((await readdir(installRoot)).toSorted()).toEqual(['current.json', 'versions'])
})

test('a refused program leaves the earlier one in use', async () => {
  await expect(install(refusing)).rejects.toMatchObject({ code: 'CANDIDATE_VALIDATION_FAILED' })
  expect(await installed()).toBeUndefined()
  const { candidateSha256 } = await install()
  // The same candidate is already installed here, yet validation runs again and its error is kept
  // as the cause.
  await expect(install(refusing)).rejects.toMatchObject({ cause: new Error('unsigned') })
  await writeCandidate(packagedRoot, 1)
  await expect(install(refusing)).rejects.toThrow('prior version retained')
  expect(await installed()).toBe(candidateSha256)
  // The refused second candidate leaves no version folder behind.
  expect(await readdir(at('versions'))).toEqual([`sha256-${candidateSha256}`])
})

const lock = async (owner: string) => {
  await mkdir(at('.install-lock'), { recursive: true })
  await writeFile(at('.install-lock/owner.json'), owner)
}

test('only the lock of a process that has ended is taken over', async () => {
  // `spawnSync` returns only after the child has ended, so this is the number of a process that no
  // longer runs.
  const { pid } = spawnSync('true')
  await lock(JSON.stringify({ pid }))
  await install()
  // The first owner is this running test process. The other two do not name a process that could
  // be shown to have ended, so their locks must stay.
  for (const owner of [JSON.stringify({ pid: process.pid }), '', '{"pid":0}']) {
    await lock(owner)
    await expect(install()).rejects.toMatchObject({ code: 'INSTALL_BUSY' })
    expect(await readdir(installRoot)).toContain('.install-lock')
  }
})

test('of two installations at once one does the work', async () => {
  // Both calls start before either is awaited. Which one wins is left open, hence the sorted
  // outcomes.
  const outcomes = await Promise.allSettled([install(), install()])
  expect(outcomes.map(({ status }) => status).toSorted()).toEqual(['fulfilled', 'rejected'])
  expect(outcomes.find(({ status }) => status === 'rejected')).toMatchObject({ reason: { code: 'INSTALL_BUSY' } })
})

test.each<[what: string, spoil: () => Promise<unknown>, code: string]>([
  ['a pointer that is no JSON', () => writeFile(at('current.json'), '{'), 'INVALID_INSTALL_POINTER'],
  [
    'a pointer with more in it',
    async () => {
      const pointer = JSON.parse(await readFile(at('current.json'), 'utf8')) as object
      await writeFile(at('current.json'), JSON.stringify({ ...pointer, more: 1 }))
    },
    'INVALID_INSTALL_POINTER',
  ],
  ['no versions', () => rm(at('versions'), { recursive: true }), 'INVALID_INSTALL_POINTER'],
  [
    'a torn program',
    async () => {
      const [version] = await readdir(at('versions'))
      await writeFile(at(`versions/${version}/quillstead-agent-device`), 'torn')
    },
    'LENGTH_MISMATCH',
  ],
])('an installation with %s is neither used nor replaced', async (_, spoil, code) => {
  // The order matters: there must be a sound installation to spoil, and the different candidate
  // then gives the installer a reason to replace it. It must report the damage instead, just as
  // reading does, and still release its lock.
  await install()
  await spoil()
  await writeCandidate(packagedRoot, 1)
  await expect(install()).rejects.toMatchObject({ code })
  await expect(installed()).rejects.toMatchObject({ code })
  expect(await readdir(installRoot)).not.toContain('.install-lock')
})

test('a place that might lead elsewhere is not used', async () => {
  await expect(install({ installRoot: 'installation' })).rejects.toThrow('must be absolute')
  await expect(install({ platform: 'linux' })).rejects.toMatchObject({ code: 'UNSUPPORTED_PLATFORM' })
  // Both refusals come before the first write, so not even the parent folder has appeared.
  expect(await readdir(root)).toEqual(['package'])
  await mkdir(path.join(root, 'data'))
  // The link leads to an existing directory, so a check that follows links would accept it.
  await symlink(packagedRoot, installRoot)
  await expect(install()).rejects.toThrow('not a private directory')
  await rm(installRoot)
  await mkdir(installRoot)
  // A plain file where the lock directory belongs is an error of its own, not a sign of another
  // installation at work.
  await writeFile(at('.install-lock'), '')
  await expect(install()).rejects.toThrow('lock is unsafe')
})
