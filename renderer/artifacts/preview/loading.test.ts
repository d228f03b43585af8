import { afterEach, expect, test, vi } from 'vitest'
import { createApp, type App } from 'vue'
import { sha256Hex } from '@quillstead/types/digests'
import { networkStatusMonitor } from '../../shell/http/network-status.ts'
import type { ArtifactReadResult } from '../model/artifact-repository.ts'
import type { PreviewArtifact } from '../model/preview-artifact.ts'
import { useArtifactLoad } from './use-artifact-load.ts'
import { findReadOnlyReason, findText } from './whole-text.ts'

let app: App
afterEach(() => app?.unmount())

const textOf = (textContent: string) => ({ textContent, isBinary: false }) as ArtifactReadResult

function openFile(read: () => Promise<ArtifactReadResult>, initialRead?: ArtifactReadResult, isWriting = () => false) {
  let reading!: ReturnType<typeof useArtifactLoad>
  app = createApp({
    setup() {
      reading = useArtifactLoad({
        file: () => ({
          artifact: { id: 'a', path: '' } as PreviewArtifact,
          workspace: { id: 'w' } as never,
          repository: { read },
        }),
        initialRead,
        isWanted: () => true,
        isNews: async () => true,
        onRead: async () => {},
        onFailed: () => {},
        isWriting,
      })
      return () => null
    },
  })
  app.mount(document.createElement('div'))
  return reading
}

test('without a connection the file stays, and is read again when that is back', async () => {
  let answer: () => Promise<ArtifactReadResult> = async () => textOf('new')
  const reading = openFile(() => answer(), textOf('given'))
  await reading.load()
  expect(reading.result.value?.textContent).toBe('given')

  answer = () => Promise.reject(new TypeError('Failed to fetch'))
  await reading.load()
  expect([reading.result.value?.textContent, reading.isOffline.value]).toEqual(['given', true])

  answer = async () => textOf('newer')
  networkStatusMonitor.retry()
  await vi.waitFor(() => expect(reading.result.value?.textContent).toBe('newer'))
  expect([reading.isOffline.value, reading.failure.value]).toEqual([false, ''])
})

test('whoever is writing when the folder is moved stays in the text, and reads why it isn’t saved', async () => {
  let isWriting = true
  let answer: () => Promise<ArtifactReadResult> = async () => textOf('old')
  const reading = openFile(
    () => answer(),
    undefined,
    () => isWriting,
  )
  await reading.load()
  answer = () => Promise.reject(new Error("ENOENT: no such file or directory, realpath '/home/ann/House'"))
  await reading.load()
  const { result, isMissing, failure } = reading
  expect([result.value?.textContent, isMissing.value, failure.value]).toEqual(['old', true, '文件夹已不存在。'])
  isWriting = false
  await reading.load()
  expect(result.value).toBeNull()
})

test('only the latest read counts', async () => {
  const reads: PromiseWithResolvers<ArtifactReadResult>[] = []
  const reading = openFile(() => {
    const read = Promise.withResolvers<ArtifactReadResult>()
    reads.push(read)
    return read.promise
  })
  const loads = [reading.load(), reading.load()]
  await vi.waitFor(() => expect(reads).toHaveLength(1))
  reads[0]!.resolve(textOf('latest'))
  await Promise.all(loads)
  expect(reading.result.value?.textContent).toBe('latest')

  const late = reading.load()
  await vi.waitFor(() => expect(reads).toHaveLength(2))
  const newest = reading.load()
  await vi.waitFor(() => expect(reads).toHaveLength(3))
  reads[2]!.resolve({ ...textOf(''), missing: true })
  reads[1]!.resolve(textOf('late'))
  await Promise.all([late, newest])
  expect([reading.result.value, reading.isMissing.value]).toEqual([null, true])
})

test.each([
  ['whole', '\uFEFF会议\r\n', {}, undefined],
  ['cut off', '会', { truncated: true }, 'partial'],
  ['in another encoding', '\uFFFD\uFFFD', {}, 'encoding'],
])('a text that is %s', async (_, textContent, more, reason) => {
  const file = reason === 'encoding' ? new Uint8Array([0xbb, 0xe1]) : new TextEncoder().encode(textContent)
  const contentSha256 = await sha256Hex(file)
  expect(await findReadOnlyReason({ ...textOf(textContent), contentSha256, ...more })).toBe(reason)
})

test.each([
  ['of an old Chinese program', [0xc4, 0xe3, 0xba, 0xc3], '你好'],
  ['in two bytes for each sign', [0xff, 0xfe, 0x60, 0x4f, 0x21, 0], '\uFEFF你!'],
  ['that is none', [1, 0, 0, 2], undefined],
])('a text %s', (_, bytes, text) => {
  const file = { isBinary: true, base64Content: btoa(String.fromCharCode(...bytes)) } as ArtifactReadResult
  expect(findText(file)).toBe(text)
})
