import { createPinia, setActivePinia } from 'pinia'
import { expect, test, vi } from 'vitest'
import { createApp, defineComponent, h } from 'vue'
import { useAuthStore } from '../../shell/session/auth-store.ts'
import { createFileQueryContext, useFileQueryContext } from '../../workspace-files/file-query-context.ts'
import { CONVERSATION, outputFile, scriptFilePort } from '../../workspace-files/file-port.fixture.ts'
import { DesktopFileQueries, installDesktopFileQueryAuthority } from './desktop-file-queries.ts'

test('waits for the agent, unless the reader has given up', async () => {
  const { port: files } = scriptFilePort([outputFile('a')])
  const listFiles = vi.spyOn(files, 'listFiles')
  const ready = Promise.withResolvers<void>()
  const queries = new DesktopFileQueries(async () => ({ files, ensureReady: () => ready.promise }))
  const target = { conversationId: CONVERSATION }
  const reader = new AbortController()
  const aborted = queries.listFiles(target as never, {} as never, { signal: reader.signal })
  const waiting = queries.listFiles(target as never, {} as never)
  reader.abort(new Error('gone'))
  await expect(aborted).rejects.toThrow('gone')
  expect(listFiles).not.toHaveBeenCalled()
  ready.resolve()
  await expect(waiting).resolves.toBeDefined()
  expect(listFiles).toHaveBeenCalledOnce()
})

test('forgets the files of an account when another one comes', () => {
  vi.spyOn(console, 'info').mockImplementation(() => {})
  const pinia = createPinia()
  setActivePinia(pinia)
  const signIn = useAuthStore()
  signIn.setAuth('access', { id: 'ann' }, 'refresh', '11111111-1111-4111-8111-111111111111')
  const context = createFileQueryContext(scriptFilePort().port)
  const reset = vi.spyOn(context, 'reset')
  const invalidate = vi.spyOn(context, 'invalidate')
  const ensureFresh = vi.spyOn(context, 'ensureFresh')
  let provided: unknown
  const Reader = defineComponent({ setup: () => ((provided = useFileQueryContext()), () => null) })
  const Owner = defineComponent({
    setup() {
      installDesktopFileQueryAuthority(context)
      return () => h(Reader)
    },
  })
  const app = createApp(Owner).use(pinia)
  app.mount(document.createElement('div'))
  expect(provided).toBe(context)
  const ann = '["device","ann","11111111-1111-4111-8111-111111111111"]'
  expect(context.partition.value).toBe(ann)

  signIn.token = 'renewed'
  expect(reset).toHaveBeenCalledOnce()
  signIn.clearAuth()
  expect(context.partition.value).toBeNull()
  signIn.setAuth('other', { id: 'ben' }, 'refresh')
  expect(context.partition.value).toBe('["device","ben",null]')

  window.dispatchEvent(new Event('focus'))
  window.dispatchEvent(new Event('online'))
  expect([ensureFresh.mock.calls.length, invalidate.mock.calls.length]).toEqual([1, 1])
  app.unmount()
  expect(context.partition.value).toBeNull()
  window.dispatchEvent(new Event('focus'))
  expect(ensureFresh).toHaveBeenCalledOnce()
})
