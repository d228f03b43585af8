import { afterEach, expect, test, vi } from 'vitest'
import { sha256Hex } from '@quillstead/types/digests'
import {
  fileContent,
  fileEntry,
  reference,
  TARGET,
} from '../../../packages/agent-runtime-product-client/src/files.fixture.ts'
import type { ProductCommands } from './command-transport.ts'
import { uploadContentBytes } from './content-upload.ts'
import { verifyContentResponse } from './content-verification.ts'
import { readWithIdleDeadline } from './idle-deadline.ts'
import { createProductFilePort } from './product-file-port.ts'
import { fetchWorkspaceFileVersionContent, normalizeResourcePage } from './workspace-files.ts'

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

const PART_BYTES = 512 * 1024

/** A service that refuses parts with these statuses, one after the other, before it takes any. */
function anUpload(...refusals: number[]) {
  const sent: { path: string; length?: number; body?: unknown }[] = []
  const commands = {
    get: vi.fn<ProductCommands['get']>(),
    async post(path: string, body: object) {
      sent.push({ path, body })
      const { media_type, byte_length, sha256 } = body as Record<string, string>
      return { content_ref: { content_id: 'whole', media_type, byte_length: String(byte_length), sha256 } }
    },
    async postBinary(path: string, bytes: Uint8Array<ArrayBuffer>) {
      sent.push({ path, length: bytes.length })
      const status = refusals.shift()
      if (status !== undefined) throw Object.assign(new Error(`Refused with ${status}`), { status })
      const part = { content_id: path, media_type: 'application/octet-stream', byte_length: String(bytes.length) }
      return { content_ref: { ...part, sha256: await sha256Hex(bytes) } }
    },
  } as unknown as ProductCommands
  return { commands, sent }
}

const upload = (commands: ProductCommands, bytes: Uint8Array) =>
  uploadContentBytes(commands, bytes, 'text/plain', 'key')

test('content goes in parts, under the same name each time', async () => {
  const { commands, sent } = anUpload()
  const { uploadId } = await upload(commands, new Uint8Array(PART_BYTES + 1))
  expect(uploadId).toMatch(/^[0-9a-f]{64}$/)
  const parts = `/v1/chat/content/uploads/${uploadId}/parts`
  expect(sent.slice(0, 2)).toEqual([
    { path: `${parts}/0`, length: PART_BYTES },
    { path: `${parts}/1`, length: 1 },
  ])
  expect((await upload(commands, new Uint8Array(PART_BYTES + 1))).uploadId).toBe(uploadId)
  const empty = await upload(commands, new Uint8Array())
  expect(sent.at(-1)).toMatchObject({ body: { parts: [], upload_id: empty.uploadId, byte_length: 0 } })
})

test.each([
  [[503, 0, 429], [500, 1000, 2000], undefined],
  [[503, 503, 503, 503], [500, 1000, 2000], 'Refused with 503'],
  [[409], [], 'Refused with 409'],
])('a part that is refused with %j is sent again after %j ms', async (refusals, expected, failure) => {
  const pauses: (number | undefined)[] = []
  vi.spyOn(globalThis, 'setTimeout').mockImplementation(((end: () => void, pause?: number) => {
    pauses.push(pause)
    end()
  }) as typeof setTimeout)
  const { commands, sent } = anUpload(...refusals)
  const done = upload(commands, new Uint8Array(1))
  if (failure) await expect(done).rejects.toThrow(failure)
  else await done
  expect(pauses).toEqual(expected)
  expect(sent.filter(({ length }) => length === 1)).toHaveLength(expected.length + 1)
})

test('a reply may take as long as it likes, as long as it goes on', async () => {
  vi.useFakeTimers()
  const read = (pauses: number[]) => {
    const body = new ReadableStream<Uint8Array>({
      async pull(controller) {
        const pause = pauses.shift()
        if (pause === undefined) return controller.close()
        await new Promise((resolve) => setTimeout(resolve, pause))
        controller.enqueue(new Uint8Array([pauses.length]))
      },
    })
    const result = readWithIdleDeadline(
      async () => ({ response: new Response(body), access: 'ticket' }),
      async () => {},
    )
    result.catch(() => {})
    return result
  }
  const slow = read([20_000, 20_000, 20_000])
  const stalled = read([20_000, 31_000])
  await vi.advanceTimersByTimeAsync(90_000)
  expect(await slow).toEqual({ bytes: new Uint8Array([2, 1, 0]), access: 'ticket' })
  await expect(stalled).rejects.toMatchObject({ code: 'DEADLINE_EXCEEDED', retryable: true })
})

const bytes = new TextEncoder().encode('hello')

async function helloReference() {
  return { content_id: 'c', media_type: 'text/plain', byte_length: '5', sha256: await sha256Hex(bytes) }
}

test('content is refused when it is another than the reference says', async () => {
  const content = await helloReference()
  const verify = (text: string, status = 200) => verifyContentResponse(new Response(text, { status }), content)
  expect(await verify('hello')).toEqual(bytes)
  await expect(verify('hell')).rejects.toMatchObject({ reason: 'length_mismatch', actualByteLength: 4 })
  await expect(verify('hallo')).rejects.toMatchObject({ reason: 'hash_mismatch' })
  await expect(verify('{"detail":{"message":"Gone"}}', 404)).rejects.toMatchObject({ message: 'Gone', status: 404 })
  await expect(verify('', 502)).rejects.toThrow('Agent Runtime 内容读取失败: 502')
})

test('a file is read by its target, and its content tested while it comes', async () => {
  const replies: Response[] = []
  const post = vi.fn<(path: string, body: unknown) => Promise<never>>(async () => fileEntry() as never)
  const fetch = vi.fn<(address: string, init: RequestInit) => Promise<Response>>(async () => replies.shift()!)
  const files = createProductFilePort({ post }, fetch)
  await files.inspectFile(TARGET, reference, { refreshReference: true })
  expect(post.mock.lastCall).toMatchObject([
    `/v1/chat/conversations/${TARGET.conversation_id}/files/inspect`,
    { file_ref: reference, refresh_reference: true },
    {},
  ])
  await expect(files.prepareFile(TARGET, reference)).rejects.toThrow('Only original archived uploads')

  const content = { ...fileContent(3), ...(await helloReference()), content_id: fileContent(3).content_id }
  const read = (text: string, init?: ResponseInit) => {
    replies.push(new Response(text, init))
    return files.readContent(TARGET, reference, content)
  }
  expect(await read('hello')).toEqual(bytes)
  for (const wrong of ['hell', 'hallo', 'hello!']) {
    await expect(read(wrong)).rejects.toMatchObject({ name: 'FileQueryProtocolError' })
  }
  await expect(read('hello', { headers: { 'Content-Length': '4' } })).rejects.toThrow()
  await expect(read('', { status: 409 })).rejects.toMatchObject({ code: 'file_query_changed', status: 409 })
})

test('the content of a workspace file needs a ticket for that very version', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  vi.setSystemTime('2030-01-01T00:00:00Z')
  const ticket = {
    schema_version: 'quillstead.product.agent.v1',
    tenant_id: 't',
    workspace_id: 'w',
    artifact_id: 'a/b',
    artifact_version_id: 'v',
    access_ticket: 'secret',
    data_edge_url: 'https://edge.test',
    expires_at: '2030-01-01T00:00:01Z',
  }
  const version = { workspaceId: 'w', artifactId: 'a/b', versionId: 'v', content: await helloReference() }
  const dataFetch = vi.fn<(address: string, init: RequestInit) => Promise<Response>>(async () => new Response())
  const read = (part: object) => {
    const post = async () => ({ ...ticket, ...part }) as never
    return fetchWorkspaceFileVersionContent({ post }, dataFetch, (url) => url, version)
  }
  await read({})
  const [address, init] = dataFetch.mock.lastCall!
  expect(address).toMatch('https://edge.test/workspaces/w/files/a%2Fb/versions/v/content/c?media_type=text%2Fplain&')
  expect(init.headers).toMatchObject({ Authorization: 'Bearer secret' })
  for (const part of [{ artifact_version_id: 'x' }, { expires_at: '2030-01-01T00:00:00Z' }, { access_ticket: '' }]) {
    await expect(read(part)).rejects.toMatchObject({ details: { field: 'Workspace File ticket authority' } })
  }
})

test('a page of resources loses what it has no value for', () => {
  const page = { nodes: [{ node_id: 'n', parent_node_id: null, name: null }], next_offset: null, project_id: 'p' }
  expect(normalizeResourcePage(page)).toStrictEqual({ nodes: [{ node_id: 'n', name: null }], project_id: 'p' })
  expect(() => normalizeResourcePage({ nodes: [], next_offset: -1 })).toThrow('Resource page next_offset')
  expect(() => normalizeResourcePage({})).toThrow('Resource page nodes')
})
