/*
 * Exercises what is kept of a shared project against a real store and folder: contents, trees,
 * versions, publications, members, and the life of the project itself. Each test opens its own
 * projects, in which `TEST_PROJECT` has already begun, and works through `storeOf`. Where files
 * matter, the project's folder is listed as well, because rows and files have to agree after a
 * failure, a removal or a tidy.
 */
import { createHash, randomBytes } from 'node:crypto'
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { HostedSharingPhase } from '@quillstead/agent-protocol/local_hosted_sharing'
import { hostedProjectCodec as codec } from '@quillstead/project-codec/codec'
import { id } from '@quillstead/project-codec/records.fixture'
import { expect, test } from 'vitest'
import type { ProjectStore } from './project-store.ts'
import { openTestProjects, TEST_PROJECT } from './projects.fixture.ts'

/**
 * Keeps the principal of `TEST_PROJECT` but has its own id, operation and workspace, so both can
 * exist side by side.
 */
const OTHER = { ...TEST_PROJECT, id: id(30).value, operation: id(31).value, workspace: id(32).value }
const sha256 = (bytes: Uint8Array) => new Uint8Array(createHash('sha256').update(bytes).digest())

/**
 * Sends the bytes in two halves, the second without waiting for the first, so the receiver has to
 * cope with writes that are still under way. A different `announced` makes digest or length wrong
 * on purpose.
 */
async function upload({ contents }: ProjectStore, bytes: Uint8Array, announced = bytes): Promise<void> {
  const receiver = await contents.receive(sha256(announced), announced.length)
  // Rounded up, so a single byte goes whole into the first write and the second one is empty, at
  // offset 1.
  const half = Math.ceil(bytes.length / 2)
  await Promise.all([receiver.write(0, bytes.subarray(0, half)), receiver.write(half, bytes.subarray(half))])
  await receiver.finish()
}

test('whoever knows a digest gets nothing of another project', async () => {
  const { projects } = openTestProjects()
  projects.begin(OTHER)
  const [own, other] = [projects.storeOf(TEST_PROJECT.id), projects.storeOf(OTHER.id)]
  const bytes = randomBytes(100_000)
  await upload(own, bytes)
  // Asking beyond the end is no error: of the 32,768 bytes wanted, the 10 that remain after 99,990
  // come back.
  expect(await own.contents.read(sha256(bytes), 99_990, 32_768)).toEqual(new Uint8Array(bytes.subarray(99_990)))
  expect(other.contents.lengthOf(sha256(bytes))).toBeUndefined()
  await expect(other.contents.read(sha256(bytes), 0, 1)).rejects.toThrow()
})

test('a content that is not what was announced leaves nothing', async () => {
  const { projects, root } = openTestProjects()
  const project = projects.storeOf(TEST_PROJECT.id)
  // The first upload has the right length but another digest, the second is one byte short.
  await expect(upload(project, Buffer.from('aa'), Buffer.from('ab'))).rejects.toThrow('announced')
  await expect(upload(project, Buffer.from('a'), Buffer.from('ab'))).rejects.toThrow('announced')
  const receiver = await project.contents.receive(sha256(Buffer.from('ab')), 2)
  // Nothing has been written yet, so offset 1 would leave a gap. The next write starts rightly at
  // 0, but its three bytes exceed the two announced.
  await expect(receiver.write(1, Buffer.from('b'))).rejects.toThrow('follow')
  await expect(receiver.write(0, Buffer.from('abc'))).rejects.toThrow('follow')
  await receiver.discard()
  expect(readdirSync(path.join(root, 'projects', TEST_PROJECT.id))).toEqual([])
})

test('a tree may name only what is there, in its length', async () => {
  const { projects } = openTestProjects()
  const project = projects.storeOf(TEST_PROJECT.id)
  const known = await project.contents.add(Buffer.from('known'))
  const file = (relativePath: string, value: Uint8Array, byteLength: bigint) =>
    codec.encodeWorkspaceTreeEntry({
      $typeName: 'quillstead.agent.v1.WorkspaceTreeEntry',
      relativePath,
      node: {
        case: 'file',
        value: {
          $typeName: 'quillstead.agent.v1.WorkspaceTreeEntry.File',
          contentDigest: { $typeName: 'quillstead.agent.v1.Sha256', value },
          byteLength,
          executable: false,
        },
      },
    })
  // Only `a` is right. `b` names the same content with 4 bytes instead of 5, and `c` names one
  // that was never added.
  const tree = codec.joinWorkspaceTree([
    file('a', known, 5n),
    file('b', known, 4n),
    file('c', sha256(Buffer.from('unknown')), 7n),
  ])
  const missing = await project.missingContents(tree)
  expect(missing.map(({ relativePath }) => relativePath)).toEqual(['b', 'c'])
  // Files are compared by digest and length together. Every file of the known tree is skipped
  // without a look at the contents, so even `b` and `c` count as there.
  expect(await project.missingContents(tree, tree)).toEqual([])
})

test('versions follow one another, and what became of a publication stays', () => {
  const { projects } = openTestProjects()
  const project = projects.storeOf(TEST_PROJECT.id)
  // `addVersion` checks only the revision, so the digest of a tree that isn't kept will do here.
  const version = (revision: number) => ({
    revision,
    tree: sha256(Buffer.of(revision)),
    source: 1,
    principal: id(6).value,
  })
  for (const revision of [1, 2, 3]) project.addVersion(version(revision))
  // The head is 3, so only 4 would be accepted.
  expect(() => project.addVersion(version(5))).toThrow('follow')
  expect(project.head()).toMatchObject({ revision: 3 })
  // The lower bound is exclusive: after 1 come 2 and 3.
  expect(project.versions(1, 10).map(({ revision }) => revision)).toEqual([2, 3])

  const publication = { principal: id(6).value, command: id(7).value, request_digest: sha256(Buffer.of(1)) }
  const stopped = { ...publication, outcome: 0, receipt: null, candidate: null }
  project.settlePublication(stopped)
  // The second insertion is ignored because that command already has a row, and the answer is read
  // back from the store. The caller thus learns the outcome that counts, 0, and not the one it
  // passed.
  expect(project.settlePublication({ ...stopped, outcome: 1 })).toMatchObject({ outcome: 0 })
})

test('somebody who has left keeps their name and nothing else', () => {
  const { projects } = openTestProjects()
  const project = projects.storeOf(TEST_PROJECT.id)
  const ada = { principalId: id(6).value, name: 'Ada', canRead: true, canEditFiles: true, canStartRun: false }
  project.setMembers([ada])
  expect(project.members()).toEqual([ada])
  // An empty list deletes no row. It only sets the three rights to 0, which is why the name can
  // still be read.
  project.setMembers([])
  expect(project.members()).toEqual([{ ...ada, canRead: false, canEditFiles: false }])
})

test('a workspace belongs to its sharing until that has ended, and the next one is another project', async () => {
  const { projects, root } = openTestProjects()
  const { workspace, principal } = TEST_PROJECT
  expect(projects.holding(workspace)).toMatchObject({ id: TEST_PROJECT.id })
  expect(projects.activeOf(principal)).toHaveLength(1)
  // Ending the sharing frees the workspace, though the row and files of the project stay until
  // `remove`.
  projects.change(TEST_PROJECT.id, { phase: HostedSharingPhase.CLOSED, ended_at: 1 })
  expect(projects.holding(workspace)).toBeUndefined()
  expect(projects.activeOf(principal)).toEqual([])

  projects.begin({ ...OTHER, workspace })
  expect(projects.latestOf(workspace)).toMatchObject({ id: OTHER.id })
  const old = projects.storeOf(TEST_PROJECT.id)
  // Gives the old project a file and a version, so that `remove` has both to clear away.
  await old.contents.add(Buffer.from('a'))
  old.addVersion({ revision: 1, tree: sha256(Buffer.of(1)), source: 0, principal })
  await projects.remove(TEST_PROJECT.id)
  expect(projects.find(TEST_PROJECT.id)).toBeUndefined()
  // The second project has begun but stored nothing, so it has no folder here either.
  expect(readdirSync(path.join(root, 'projects'))).toEqual([])
})

test('what a killed process was writing is removed, and what counts stays', async () => {
  const { projects, root } = openTestProjects()
  const { contents } = projects.storeOf(TEST_PROJECT.id)
  const digest = await contents.add(Buffer.from('kept'))
  // Two leftovers: a file that no recorded content accounts for, and a folder of a project that
  // never began.
  writeFileSync(path.join(root, 'projects', TEST_PROJECT.id, 'half'), 'half')
  mkdirSync(path.join(root, 'projects', OTHER.id))
  await projects.tidy()
  expect(readdirSync(path.join(root, 'projects'))).toEqual([TEST_PROJECT.id])
  expect(readdirSync(path.join(root, 'projects', TEST_PROJECT.id))).toHaveLength(1)
  // The content survives although no version names it: `tidy` goes by what is recorded, not by
  // what is in use.
  expect(Buffer.from(await contents.read(digest, 0, 9)).toString()).toBe('kept')
  // Dropping contents that nothing needs is a separate step. With an empty list everything goes,
  // and the answer counts what was removed: one content of 4 bytes.
  expect(await contents.keepOnly([])).toEqual({ contents: 1, bytes: 4 })
  expect(readdirSync(path.join(root, 'projects', TEST_PROJECT.id))).toEqual([])
})
