/*
 * Checks on a real disk, and through the device's own program, that folders become trees and trees
 * become folders. Each test fills a fresh folder and reads it into the contents of a project, then
 * looks at the tree, at what was kept or at a copy written from it. The later ones change the
 * folder, read it again and bring the copy from the first tree to the second, two of them with
 * something put in the way. The source folder, the copies and the project's storage lie side by
 * side under `root`, so each can be inspected.
 */
import {
  chmodSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import path from 'node:path'
import { hostedProjectCodec as codec } from '@quillstead/project-codec/codec'
import { beforeEach, expect, test } from 'vitest'
import { DEVICE_PROGRAM } from '../device-program.fixture.ts'
import type { ProjectStore } from './project-store.ts'
import { openTestProjects, TEST_PROJECT } from './projects.fixture.ts'
import { createTreesOnDisk } from './tree-on-disk.ts'

const trees = createTreesOnDisk(DEVICE_PROGRAM)

let root: string
let folder: string
let project: ProjectStore
beforeEach(() => {
  const opened = openTestProjects()
  root = opened.root
  project = opened.projects.storeOf(TEST_PROJECT.id)
  folder = path.join(root, 'folder')
  mkdirSync(folder)
})

/**
 * Makes missing parent folders and overwrites files that are there, which is how a test changes
 * one. It removes nothing.
 */
function put(files: Record<string, string>): void {
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(path.dirname(path.join(folder, name)), { recursive: true })
    writeFileSync(path.join(folder, name), text)
  }
}

const pathsOf = (tree: Uint8Array) => codec.readWorkspaceTree(tree).map(({ entry }) => entry.relativePath)

test('a folder becomes a tree, and the tree the same folder', async () => {
  // "a-b" is here for the order: "-" sorts before "/", so it comes between the folder "a" and what
  // "a" holds.
  put({ 'a/b.txt': 'one', 'a-b': 'two', c: 'one', empty: '', 'run.sh': '#!/bin/sh' })
  mkdirSync(path.join(folder, 'hollow'))
  chmodSync(path.join(folder, 'run.sh'), 0o755)
  symlinkSync('../c', path.join(folder, 'a/link'))
  const { tree, leftOut } = await trees.read(folder, project.contents)
  expect(pathsOf(tree)).toEqual(['a', 'a-b', 'a/b.txt', 'a/link', 'c', 'empty', 'hollow', 'run.sh'])
  expect(leftOut).toEqual([])
  // "one" is in two files but kept once: 3 + 3 + 0 + 9 bytes make 15 in four contents. The link
  // and the folders add none.
  expect(project.contents.usage()).toEqual({ contents: 4, bytes: 15 })
  expect(await project.missingContents(tree)).toEqual([])

  const copy = path.join(root, 'copies/copy')
  await trees.write(copy, project.contents, tree)
  // Compared as sets, because the listing of a folder has its own order.
  expect(new Set<string>(readdirSync(copy, { recursive: true, encoding: 'utf8' }))).toEqual(new Set(pathsOf(tree)))
  expect(readFileSync(path.join(copy, 'a/link'), 'utf8')).toBe('one')
  expect(readlinkSync(path.join(copy, 'a/link'))).toBe('../c')
  // The file was 0o755. It stays executable, but group and others lose their access.
  expect(statSync(path.join(copy, 'run.sh')).mode & 0o777).toBe(0o700)
  // Reading the copy must give the same bytes, so links, empty folders and the executable mark
  // have survived both ways.
  expect((await trees.read(copy, project.contents, { base: tree })).tree).toEqual(tree)
})

test('what is private, made by programs or leads elsewhere is left out, and named', async () => {
  put({ '.env.local': 'KEY=1', '.git/config': '', 'node_modules/a/id_rsa': 'x', 'node_modules/a/b.js': 'x' })
  put({ 'src/server.key': 'x', 'src/main.ts': 'x', 'drafts/a': 'x' })
  symlinkSync('/etc', path.join(folder, 'etc'))
  symlinkSync('..', path.join(folder, 'up'))
  // Including "node_modules" opens a folder that is left out by default, but the key file inside
  // it still stays out.
  const choice = { excluded: ['drafts'], included: ['node_modules'] }
  const { tree, leftOut } = await trees.read(folder, project.contents, { choice })
  expect(pathsOf(tree)).toEqual(['node_modules', 'node_modules/a', 'node_modules/a/b.js', 'src', 'src/main.ts'])
  // A folder left out as a whole is named once, without its files. "drafts" is missing because the
  // owner excluded it and needn't be told.
  expect(leftOut).toEqual(['.env.local', '.git', 'etc', 'node_modules/a/id_rsa', 'src/server.key', 'up'])
})

test('a file that no project can hold is named, and nothing of the folder stays', async () => {
  put({ a: 'x', 'b\\c': 'x' })
  await expect(trees.read(folder, project.contents)).rejects.toMatchObject({ defect: 'name', path: 'b\\c' })
  // "a" could have been kept, yet the failure leaves no contents, and no half-written file in the
  // project's folder either.
  expect(project.contents.usage()).toEqual({ contents: 0, bytes: 0 })
  expect(readdirSync(path.join(root, 'projects', TEST_PROJECT.id))).toEqual([])
})

test('a folder takes on another tree by what differs', async () => {
  put({ 'same/a': '1', 'gone/b': '2', changed: '3', 'was-file': '4' })
  const { tree: before } = await trees.read(folder, project.contents)
  const copy = path.join(root, 'copy')
  await trees.write(copy, project.contents, before)
  // The inode number shows later whether this file was left alone or written anew with equal text.
  const untouched = statSync(path.join(copy, 'same/a')).ino

  // Together with the files put below, this covers a folder that is gone, a changed file, a file
  // that became a folder of the same name, and a new file in an old folder.
  rmSync(path.join(folder, 'gone'), { recursive: true })
  rmSync(path.join(folder, 'was-file'))
  put({ changed: '5', 'was-file/now-folder': '6', 'same/new': '7' })
  const { tree: after } = await trees.read(folder, project.contents, { base: before })
  await trees.update(copy, project.contents, before, after)
  expect((await trees.read(copy, project.contents, { base: after })).tree).toEqual(after)
  expect(statSync(path.join(copy, 'same/a')).ino).toBe(untouched)
})

test('nothing is written through a link that somebody has put into the folder', async () => {
  put({ 'a/b': '1' })
  const { tree: before } = await trees.read(folder, project.contents)
  put({ 'a/c': '2' })
  const { tree: after } = await trees.read(folder, project.contents)
  const copy = path.join(root, 'copy')
  await trees.write(copy, project.contents, before)
  // The copy no longer matches the tree it was written from: where the update expects the folder
  // "a", it meets a link that leads out of the copy.
  rmSync(path.join(copy, 'a'), { recursive: true })
  mkdirSync(path.join(root, 'elsewhere'))
  symlinkSync('../elsewhere', path.join(copy, 'a'))
  await expect(trees.update(copy, project.contents, before, after)).rejects.toMatchObject({ path: 'a' })
  // The refusal alone would not be enough: "c" must not have reached the link's target before it.
  expect(readdirSync(path.join(root, 'elsewhere'))).toEqual([])
})

test('a name that the disk takes for another one is refused', async () => {
  put({ a: '1' })
  const { tree: before } = await trees.read(folder, project.contents)
  put({ B: '2' })
  const { tree: after } = await trees.read(folder, project.contents)
  const copy = path.join(root, 'copy')
  await trees.write(copy, project.contents, before)
  // What a disk that ignores case has when "b" came first.
  writeFileSync(path.join(copy, 'B'), 'b')
  // The first tree knows no "B", so the file found there belongs to somebody else. The update has
  // to fail and leave its text as it was.
  await expect(trees.update(copy, project.contents, before, after)).rejects.toMatchObject({ defect: 'same_name' })
  expect(readFileSync(path.join(copy, 'B'), 'utf8')).toBe('b')
})
