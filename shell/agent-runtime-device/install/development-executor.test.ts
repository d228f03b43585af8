/*
 * Runs installDevelopmentExecutor on a small but complete installation built in a temporary
 * folder. Each file contains its own relative name, so a copy can be recognised by its content.
 * The cases cover a first copy, a second run that needs none, and spoiled sources that must leave
 * nothing in the destination. File modes matter throughout, because the code under test demands
 * exact ones.
 */
import { chmod, mkdir, mkdtemp, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { installDevelopmentExecutor } from './development-executor.ts'

const INSTALLATION = 'a'.repeat(64)
const POINTER = { schema_version: 1, installation: INSTALLATION, environment_digest: 'b'.repeat(64) }
let folder = ''
let sourceRoot = ''
let source = ''
let destination = ''

beforeEach(async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'executor-'))
  sourceRoot = path.join(folder, 'source')
  source = path.join(sourceRoot, INSTALLATION)
  destination = path.join(folder, 'runtime/state/hosted-executor')
  // The mode goes to each folder created on the way, so the installation and its images folder are
  // already as private as the copy demands.
  await mkdir(path.join(source, 'images/arm64'), { recursive: true, mode: 0o700 })
  await writeFile(path.join(sourceRoot, 'current.json'), JSON.stringify(POINTER))
  const files = ['installation.json', 'environment.pb', 'image.pb', 'network.pb', 'helper', `${'c'.repeat(64)}.pb`]
  for (const name of [...files, ...['kernel', 'initramfs', 'rootfs'].map((image) => `images/arm64/${image}`)]) {
    await writeFile(path.join(source, name), name)
  }
  // Closed last, because no file could be created in the folder after this.
  await chmod(path.join(source, 'images/arm64'), 0o500)
})

// Closed folders have to be opened again, or their files could not be deleted. The catch covers
// those that a test removed or that were never copied.
afterEach(async () => {
  for (const root of [sourceRoot, destination]) {
    await chmod(path.join(root, INSTALLATION, 'images/arm64'), 0o700).catch(() => {})
  }
  await rm(folder, { recursive: true })
})

const install = () => installDevelopmentExecutor({ sourceRoot, runtimeRoot: path.join(folder, 'runtime') })

test('an installation is copied once, and the pointer follows the source', async () => {
  const installation = path.join(destination, INSTALLATION)
  expect(await install()).toEqual({ environmentDigest: POINTER.environment_digest, installation })
  expect(await readFile(path.join(installation, 'images/arm64/kernel'), 'utf8')).toBe('images/arm64/kernel')
  const mode = async (name: string) => ((await stat(path.join(installation, name))).mode & 0o777).toString(8)
  // The source files were written with default modes, so these values show that the copy sets its
  // own.
  expect(await Promise.all(['helper', 'image.pb', 'images', 'images/arm64'].map(mode))).toEqual([
    '500',
    '400',
    '700',
    '500',
  ])

  // With the source installation gone, the second run can succeed only by keeping the copy it has.
  // Only the environment digest in the pointer differs, and it must still arrive.
  await chmod(path.join(source, 'images/arm64'), 0o700)
  await rm(source, { recursive: true })
  await writeFile(
    path.join(sourceRoot, 'current.json'),
    JSON.stringify({ ...POINTER, environment_digest: 'd'.repeat(64) }),
  )
  expect(await install()).toMatchObject({ environmentDigest: 'd'.repeat(64) })
  expect(await readFile(path.join(destination, 'current.json'), 'utf8')).toContain('d'.repeat(64))
  // The full listing also shows that no temporary folder is left.
  expect((await readdir(destination)).toSorted()).toEqual([INSTALLATION, 'current.json'])
})

// Each row names the end of the expected message and one way to spoil the source. FILE_INVALID is
// tried at both ends: a pointer of 4097 bytes is one over the limit, and an empty image.pb is
// below the minimum of one.
test.each<[string, () => Promise<unknown>]>([
  ['FILE_INVALID', () => writeFile(path.join(sourceRoot, 'current.json'), ' '.repeat(4097))],
  ['POINTER_INVALID', () => writeFile(path.join(sourceRoot, 'current.json'), JSON.stringify({ ...POINTER, more: 1 }))],
  ['DIRECTORY_INVALID', () => chmod(source, 0o755)],
  ['INCOMPLETE', () => rm(path.join(source, 'helper'))],
  ['ENTRY_INVALID', () => writeFile(path.join(source, 'notes.txt'), 'x')],
  ['FILE_INVALID', () => writeFile(path.join(source, 'image.pb'), '')],
  ['ARCHITECTURE_INVALID', () => mkdir(path.join(source, 'images/riscv'))],
  ['IMAGE_INVALID', () => chmod(path.join(source, 'images/arm64'), 0o755)],
])('%s: nothing of a bad installation stays behind', async (what, spoil) => {
  await spoil()
  await expect(install()).rejects.toThrow(`DEV_EXECUTOR_INSTALLATION_${what}`)
  // A bad pointer is refused before the destination is made, so a folder that can't be listed
  // counts as empty here.
  expect(await readdir(destination).catch(() => [])).toEqual([])
})

test('a copy that fails after its first closed folder can still be removed', async () => {
  // The second architecture has the right mode but no files. Once arm64 is copied and closed, this
  // one fails, and the cleanup must cope with the closed folder.
  await mkdir(path.join(source, 'images/x86_64'), { mode: 0o500 })
  await expect(install()).rejects.toThrow('IMAGE_INVALID')
  expect(await readdir(destination)).toEqual([])
})
