import { createHash } from 'node:crypto'
import { link, mkdir, mkdtemp, readFile, readdir, rm, stat, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { contentOf, copyIntoPlace, moveWithoutOverwrite, replaceFile } from './durable-files.ts'
import { killWhileRunning } from './killed-process.fixture.ts'

let folder = ''
const at = (...names: string[]) => path.join(folder, ...names)

beforeEach(async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'durable-'))
})

afterEach(() => rm(folder, { recursive: true }))

test('a process killed while it replaces a file leaves one whole version', async () => {
  const writer = new URL('endless-replacing.fixture.ts', import.meta.url)
  const seen = new Set<string>()
  // A busy machine takes its time until there is a second version, so the writer gets ever more of it.
  for (let round = 0; round < 12 || seen.size < 2; round += 1) {
    expect(await killWhileRunning(writer, [at('text')], round ** 2 / 7)).toBe(true)
    const [digest, body = ''] = (await readFile(at('text'), 'utf8')).split('\n')
    expect(createHash('sha256').update(body).digest('hex')).toBe(digest)
    seen.add(body)
  }
})

test('a replacement that fails leaves the old file and nothing else', async () => {
  await writeFile(at('text'), 'old')
  async function* tearing() {
    yield Buffer.from('new')
    throw new Error('torn')
  }
  await expect(replaceFile(at('text'), tearing())).rejects.toThrow('torn')
  const missing = contentOf(at('missing'))
  await sleep(20)
  await expect(replaceFile(at('text'), missing)).rejects.toMatchObject({ code: 'ENOENT' })
  const refused = replaceFile(at('text'), 'new', {
    beforeReplace() {
      throw new Error('changed meanwhile')
    },
  })
  await expect(refused).rejects.toThrow('changed meanwhile')
  expect(await readFile(at('text'), 'utf8')).toBe('old')
  expect(await readdir(folder)).toEqual(['text'])
})

test('files with the longest possible names can be replaced', async () => {
  const name = `${'字'.repeat(84)}.md`
  await replaceFile(at(name), 'text', { mode: 0o600 })
  expect((await stat(at(name))).mode & 0o777).toBe(0o600)
})

test.each(['file', 'folder', 'link'])('moving a %s never takes the place of another entry', async (kind) => {
  if (kind === 'file') await writeFile(at('source'), 'mine')
  if (kind === 'folder') await mkdir(at('source', 'inner'), { recursive: true })
  if (kind === 'link') await symlink('nowhere', at('source'))
  await mkdir(at('empty'))
  await writeFile(at('text'), 'theirs')
  await symlink('nowhere', at('dangling'))

  for (const taken of ['empty', 'text', 'dangling']) {
    await expect(moveWithoutOverwrite(at('source'), at(taken)), taken).rejects.toMatchObject({ code: 'EEXIST' })
  }
  await expect(moveWithoutOverwrite(at('source'), at('missing', 'target'))).rejects.toMatchObject({ code: 'ENOENT' })
  await moveWithoutOverwrite(at('source'), at('target'))
  expect((await readdir(folder)).toSorted()).toEqual(['dangling', 'empty', 'target', 'text'])
  expect(await readFile(at('text'), 'utf8')).toBe('theirs')
})

test('a copy keeps permissions and times, and never takes the place of another entry', async () => {
  await writeFile(at('source'), 'text', { mode: 0o440 })
  await copyIntoPlace(at('source'), at('target'))
  const [source, target] = [await stat(at('source')), await stat(at('target'))]
  expect(target.mode).toBe(source.mode)
  expect(target.mtimeMs).toBeCloseTo(source.mtimeMs, 1)
  await link(at('source'), at('other'))
  await expect(copyIntoPlace(at('source'), at('other'))).rejects.toMatchObject({ code: 'EEXIST' })
  expect((await readdir(folder)).toSorted()).toEqual(['other', 'source', 'target'])
})
