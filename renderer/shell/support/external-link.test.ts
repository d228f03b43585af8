import { expect, test, vi } from 'vitest'
import { installDesktopBridge } from '../bridge/desktop-bridge.fixture.ts'
import { openExternalLink } from './external-link.ts'

test('the shell opens web links only', async () => {
  const { calls } = installDesktopBridge()
  await openExternalLink(' HTTPS://quillstead.test/a ')
  expect(calls).toEqual([{ command: 'workspace_open_external_url', payload: { url: 'HTTPS://quillstead.test/a' } }])
  for (const link of ['mailto:a@b.test', '/etc/passwd', 'javascript:alert(1)//https://', 'file:///etc/passwd']) {
    await expect(openExternalLink(link)).rejects.toThrow('仅支持 http 或 https 链接')
  }
  expect(calls).toHaveLength(1)
})

test('a refusal of the shell or of the browser is no success', async () => {
  vi.spyOn(window, 'open').mockReturnValue(null)
  await expect(openExternalLink('https://quillstead.test')).rejects.toThrow('浏览器拦截了链接打开请求')
  installDesktopBridge(() => ({ error: { code: 'INVALID_COMMAND_PAYLOAD', message: 'url is required' } }))
  await expect(openExternalLink('https://quillstead.test')).rejects.toThrow('url is required')
})
