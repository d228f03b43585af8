import { expect, test, vi } from 'vitest'
import { readFileSourceUrl } from './file-source-url.ts'

const reauthorize = vi.fn(async () => {})
const read = (reply: Response, address = 'https://files.test/a', maximumBytes = 10) =>
  readFileSourceUrl(address, {
    signal: new AbortController().signal,
    reauthorize,
    maximumBytes,
    fetch: async () => reply,
  })

test('a file is read once its reader may still see it, before and after', async () => {
  reauthorize.mockClear()
  expect(new TextDecoder().decode(await read(new Response('hello')))).toBe('hello')
  expect(reauthorize).toHaveBeenCalledTimes(2)
  reauthorize.mockResolvedValueOnce().mockRejectedValueOnce(new Error('removed'))
  await expect(read(new Response('hello'))).rejects.toThrow('removed')
  // Its length is that of what is packed.
  const packed = { 'content-length': '3', 'content-encoding': 'gzip' }
  expect(await read(new Response('hello', { headers: packed }))).toHaveLength(5)
})

test.each([
  ['链接无效', 'https://me:secret@files.test/a', new Response('')],
  ['链接无效', 'file:///etc/passwd', new Response('')],
  ['暂时不可读取（404）', undefined, new Response('', { status: 404 })],
  ['大小上限', undefined, new Response('', { headers: { 'content-length': '11' } })],
  ['大小上限', undefined, new Response('', { headers: { 'content-length': '1e1' } })],
  ['大小上限', undefined, new Response('x'.repeat(11))],
  ['不完整内容', undefined, new Response('hello', { headers: { 'content-length': '6' } })],
  ['未返回内容流', undefined, new Response(null)],
])('%s: %s', async (defect, address, reply) => {
  await expect(read(reply, address)).rejects.toThrow(defect)
})
