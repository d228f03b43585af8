import { randomUUID } from 'node:crypto'
import { validateFileContentDescriptor } from '@quillstead/agent-runtime-product-client/file-content-descriptor'
import {
  decodeFileContentDescriptor,
  decodeFilePage,
  fileInspectRequest,
  fileListRequest,
} from '@quillstead/agent-runtime-product-client/file-query-wire'
import type { FileEntry, FileQueryTarget, FileReference } from '@quillstead/types/file-reference'
import { expect, test } from 'vitest'
import { createDirectoryPreviewBundle } from '../../../../../renderer/features/browser-runner/index.ts'
import { openTestHome, READER, type TestMember } from './home.fixture.ts'

const PARTY = {
  'contract.txt': 'Signed',
  'party/.secret.css': 'Key',
  'party/index.html': '<link rel="stylesheet" href="css/style.css"><img src="../photos/us.jpg">',
  'party/css/style.css': 'body { color: red }',
  'party/list.json': '[]',
  'party/way/index.html': 'Go on',
  'photos/us.jpg': 'Us',
}

test('a page comes with its site, and with the pictures that lie above it', async () => {
  const { member, target } = await openProject(PARTY)
  const { descriptor, content } = await openPage(member, target, 'party', 'index.html')
  const { entrypoint, files } = descriptor.file_tree!
  expect(entrypoint).toBe('index.html')
  expect(files.map(({ path }) => path).sort()).toEqual([
    'css/style.css',
    'index.html',
    'list.json',
    'party/css/style.css',
    'photos/us.jpg',
    'way/index.html',
  ])
  const photo = files.find(({ path }) => path === 'photos/us.jpg')!
  expect(await content(photo.file_ref, photo.content.content_id)).toBe('Us')
  expect(createDirectoryPreviewBundle({ readContent: () => expect.fail() }, descriptor).bundle.files).toHaveLength(6)

  const inner = await openPage(member, target, 'party/way', 'index.html')
  expect(inner.descriptor.file_tree?.entrypoint).toBe('way/index.html')
})

test('a page has changed when anything of its site has, and else stays the same', async () => {
  const { shared, member, target } = await openProject(PARTY)
  const revision = async () => (await find(member, target, 'party', 'index.html')).file_ref.revision
  const first = await revision()
  await shared.addFiles({ ...PARTY, 'contract.txt': 'Not signed' })
  expect(await revision()).toBe(first)
  await shared.addFiles({ ...PARTY, 'party/css/style.css': 'body { color: blue }' })
  expect(await revision()).not.toBe(first)
})

test('a page with too much beside it is shown alone', async () => {
  const many = Object.fromEntries(Array.from({ length: 1024 }, (_, at) => [`party/guests/${at}.txt`, 'Guest']))
  const { member, target } = await openProject({ 'party/index.html': 'Come', ...many })
  expect((await openPage(member, target, 'party', 'index.html')).descriptor.file_tree).toBeNull()
})

test('a page that the agent has written is named by its call, and so is all that it is shown with', async () => {
  const { shared, member, conversation } = await openProject(PARTY)
  const target = { conversation_id: conversation }
  const { journal, given } = shared.device
  const invocationId = { value: randomUUID() }
  const requestRef = journal.store('{}', 'application/json')
  const resultRef = journal.store(JSON.stringify({ path: 'party/index.html' }), 'application/json')
  const toolRef = { key: 'device.workspace.file.write@2' }
  journal.begin(given.at(-1)!)
  journal.append(given.at(-1)!, {
    case: 'toolInvocationRequested',
    value: { invocationId, toolRef, toolCallId: invocationId.value, requestRef },
  })
  journal.append(given.at(-1)!, { case: 'toolInvocationSucceeded', value: { invocationId, resultRef } })

  const request = { case: 'list', value: fileListRequest(target, { scope: 'conversation' }) } as const
  const [page] = decodeFilePage(await ask(member, request)).entries
  const { descriptor, content } = await openFile(member, target, page!.file_ref)
  const named = (path: string) => descriptor.file_tree!.files.find((file) => file.path === path)!
  const style = named('css/style.css')
  expect(await content(style.file_ref, style.content.content_id)).toBe('body { color: red }')

  const { invocation_id } = page!.file_ref.source as { invocation_id: string }
  const contract = { kind: 'native_creation', invocation_id, path: 'contract.txt' } as const
  await expect(content({ ...style.file_ref, source: contract }, '')).rejects.toThrow('not there any more')
})

async function openProject(files: Record<string, string>) {
  const shared = openTestHome()
  await shared.addFiles(files)
  const conversation = await shared.conversation(true, 'Make a page')
  shared.begin()
  return { shared, member: shared.member(READER), conversation, target: { workspace_id: shared.workspaceId } }
}

async function find(member: TestMember, target: FileQueryTarget, folder: string, name: string): Promise<FileEntry> {
  let parent: FileReference | undefined
  for (const wanted of [...folder.split('/'), name]) {
    const value = fileListRequest(target, { scope: 'project', parent })
    const { entries } = decodeFilePage(await ask(member, { case: 'list', value }))
    const entry = entries.find((each) => each.name === wanted)!
    if (wanted === name) return entry
    parent = entry.file_ref
  }
  throw new Error('Nothing was looked for')
}

async function openPage(member: TestMember, target: FileQueryTarget, folder: string, name: string) {
  return openFile(member, target, (await find(member, target, folder, name)).file_ref)
}

/** As the page of a member does it, with all that it checks. */
async function openFile(member: TestMember, target: FileQueryTarget, file_ref: FileReference) {
  const value = { ...fileInspectRequest(target, file_ref), includePreview: true }
  const descriptor = decodeFileContentDescriptor(await ask(member, { case: 'open', value }))
  return {
    descriptor: validateFileContentDescriptor(descriptor, target, file_ref),
    async content(file: FileReference, contentId: string) {
      const contentRef = { contentId: { value: contentId } }
      const request = { ...fileInspectRequest(target, file), contentRef }
      return Buffer.from(await ask(member, { case: 'content', value: request })).toString()
    },
  }
}

async function ask(member: TestMember, query: Parameters<TestMember['files']>[1]): Promise<Uint8Array> {
  const transferId = randomUUID()
  const opened = await member.files(transferId, query)
  if (opened.case !== 'opened') throw new Error(`The home answers ${JSON.stringify(opened.value)}`)
  const pieces: Uint8Array[] = []
  for (let offset = 0n; offset < opened.value.byteLength; offset += BigInt(pieces.at(-1)!.length)) {
    const { value } = await member.files(transferId, { case: 'chunkOffset', value: offset })
    pieces.push((value as { content: Uint8Array }).content)
  }
  await member.files(transferId, { case: 'close', value: true })
  return Buffer.concat(pieces)
}
