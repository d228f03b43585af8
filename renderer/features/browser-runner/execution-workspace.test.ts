/*
 * Checks which workspace trees the validator refuses, and where a program may write in a tree that
 * it accepts. Each case in the table spoils a sound manifest in one way, and the expected piece of
 * the message tells which rule refused it. The last test asks about paths that have no entry of
 * their own.
 */
import { expect, test } from 'vitest'
import { isWritableInWorkspace, validateExecutionWorkspaceManifest } from './execution-workspace.ts'

const folder = (path: string, readOnly = false) => ({ path, identity: null, kind: 'directory', readOnly })
const file = (path: string, changes = {}) => ({
  ...folder(path),
  kind: 'file',
  sha256: '0'.repeat(64),
  byteLength: 1,
  mediaType: 'text/plain; charset=utf-8',
  ...changes,
})
/**
 * The writable work folder is in the tree from the start, because validation refuses a manifest
 * without it, whatever else a case adds.
 */
const manifest = (...entries: object[]) => ({
  schemaVersion: 'quillstead.execution-workspace/1',
  revision: '0',
  cwd: 'work',
  entries: [folder('work'), ...entries],
})

const inputs = folder('inputs', true)

test.each([
  ['an unknown field', { ...manifest(), more: 1 }, 'unknown field'],
  ['a revision with a leading zero', { ...manifest(), revision: '01' }, 'revision is invalid'],
  ['a folder to work in that is missing', { ...manifest(), cwd: 'work/a' }, 'not materialized'],
  ['a place outside its mounts', manifest(folder('home')), 'outside its selected mounts'],
  ['a way out', manifest(file('work/../a')), 'outside its selected mounts'],
  ['a control sign', manifest(file('work/a\u007f')), 'outside its selected mounts'],
  ['a path that is written in another way', manifest(file('work/e\u0301')), 'outside its selected mounts'],
  ['no object', manifest(...([null] as unknown as object[])), 'must contain objects'],
  ['a name with a slash', manifest(file('work/a', { identity: '/work' })), 'identity or access mode'],
  ['a writable input', manifest(inputs, file('inputs/a')), 'Inputs must be read-only'],
  ['paths that differ only in case', manifest(file('work/a'), file('work/A')), 'ambiguous paths'],
  ['one identity twice', manifest(...['work/a', 'work/b'].map((path) => file(path, { identity: 'a' }))), 'ambiguous'],
  ['a file without a digest', manifest(file('work/a', { sha256: undefined })), 'file descriptor'],
  ['a folder with content', manifest({ ...folder('work/a'), byteLength: 0 }), 'directory descriptor'],
  ['a file in place of a mount', manifest(file('project')), 'mount must be a directory'],
  ['a file in a file', manifest(file('work/a'), file('work/a/b')), 'missing ancestor'],
  [
    'a writable file in a folder that is none',
    manifest(folder('work/a', true), file('work/a/b')),
    'writable descendant',
  ],
])('refuses %s', (_case, tree, message) => {
  expect(() => validateExecutionWorkspaceManifest(tree)).toThrow(message)
})

test('new files are as writable as the nearest folder that is there', () => {
  // The file name ends in U+0085, a control character that paths may hold, whereas the table above
  // has U+007F refused.
  const tree = validateExecutionWorkspaceManifest(manifest(inputs, folder('work/done', true), file('work/a\u0085')))
  const isWritable = (path: string) => isWritableInWorkspace(tree, path)
  // The first path climbs past the absent work/new to work, which is writable. The second stops at
  // the read-only work/done, the third at inputs. The last finds no entry even for its mount,
  // which counts as not writable.
  expect(['work/new/deep.txt', 'work/done/new.txt', 'inputs/new.txt', 'project/a'].map(isWritable)).toEqual([
    true,
    false,
    false,
    false,
  ])
  expect(() => isWritable('home/a')).toThrow('outside its selected mounts')
})
