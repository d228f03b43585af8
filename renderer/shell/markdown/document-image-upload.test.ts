import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { setClientFeedbackAdapter } from '../feedback/client-feedback.ts'
import { setInterfaceLocale } from '../text/i18n.ts'
import { uploadDocumentImage } from './document-image-upload.ts'

const MIB = 1024 * 1024
const toasts: string[] = []

beforeAll(() => setInterfaceLocale('zh-CN'))
beforeEach(() => {
  toasts.length = 0
  vi.useFakeTimers({ now: Date.now() + 60_000 })
  setClientFeedbackAdapter({
    toast({ level, content }) {
      toasts.push(`${level}: ${String(content)}`)
      return () => toasts.push(`closed: ${String(content)}`)
    },
    confirm() {},
    destroy() {},
  })
  vi.spyOn(console, 'error').mockImplementation(() => {})
})

function image(size: number, type = 'image/png'): File {
  return Object.defineProperty(new File([], 'roof.png', { type }), 'size', { value: size })
}

const loading = '图片上传中...'
const failed = ['error: 图片上传失败，请重试', `closed: ${loading}`]

test('an image of exactly ten megabytes is stored', async () => {
  const url = 'https://files.example/roof.png'
  await expect(uploadDocumentImage(image(10 * MIB), async () => url)).resolves.toBe(url)
  expect(toasts).toEqual([`loading: ${loading}`, 'success: 图片上传成功', `closed: ${loading}`])
})

test.each([
  ['one byte more', image(10 * MIB + 1), async () => 'url', '图片不能超过 10 MB', ['warning: 图片不能超过 10 MB']],
  ['no type', image(1, ''), async () => 'url', '不支持的图片格式: unknown', ['warning: 不支持的图片格式: unknown']],
  ['a screen that stores no images', image(1), undefined, '当前宿主不支持文档图片上传', []],
  ['no address in return', image(1), async () => '', '图片服务未返回持久 URL', [`loading: ${loading}`, ...failed]],
  ['a failing service', image(1), () => Promise.reject(new Error('full')), 'full', [`loading: ${loading}`, ...failed]],
])('the upload fails with %s', async (_why, file, uploader, message, told) => {
  await expect(uploadDocumentImage(file, uploader)).rejects.toThrow(message)
  expect(toasts).toEqual(told)
})
