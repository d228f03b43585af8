/*
 * Builds a project with two versions and one settled publication, then adds an upload that nothing
 * names. The search runs twice with a shifted clock, and only the second run may take that upload.
 * Usage counted before it was added must match at the end, so trees, their files and the receipt
 * are all still there.
 */
import { create } from '@bufbuild/protobuf'
import { WorkspaceTreeEntrySchema } from '@quillstead/agent-protocol/hosted_workspace'
import { hostedProjectCodec as codec } from '@quillstead/project-codec/codec'
import { expect, test } from 'vitest'
import { removeLeftUploads } from './left-uploads.ts'
import { openTestProjects, TEST_PROJECT } from '../projects.fixture.ts'

const HOUR_MS = 60 * 60 * 1000

test('what was uploaded and never published goes after a day, and all that counts stays', async () => {
  const { store, projects } = openTestProjects()
  const project = projects.storeOf(TEST_PROJECT.id)
  const { contents } = project
  const add = (text: string) => contents.add(Buffer.from(text))
  async function addTree(text: string) {
    const file = { contentDigest: { value: await add(text) }, byteLength: BigInt(text.length) }
    const entry = create(WorkspaceTreeEntrySchema, { relativePath: 'a', node: { case: 'file', value: file } })
    return contents.add(codec.joinWorkspaceTree([codec.encodeWorkspaceTreeEntry(entry)]))
  }

  const principal = TEST_PROJECT.principal
  for (const revision of [1, 2]) {
    project.addVersion({ revision, tree: await addTree(`version ${revision}`), source: 0, principal })
  }
  const [candidate, receipt] = [await addTree('in a conflict'), await add('receipt')]
  const command = TEST_PROJECT.operation
  project.settlePublication({ principal, command, request_digest: receipt, outcome: 2, receipt, candidate })
  const { contents: counting } = contents.usage()
  const left = await add('never published')

  // The clock moves, not the file: at 23 hours the limit lies an hour before the upload was
  // written, at 25 hours an hour after it.
  await removeLeftUploads(store, projects, Date.now() + 23 * HOUR_MS)
  // The length of "never published" in bytes.
  expect(contents.lengthOf(left)).toBe(15)
  await removeLeftUploads(store, projects, Date.now() + 25 * HOUR_MS)
  expect(contents.lengthOf(left)).toBeUndefined()
  expect(contents.usage().contents).toBe(counting)
})
