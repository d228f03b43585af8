import { expect, test } from 'vitest'
import { createMemoryHost } from '../../platform/memory-host/memory-host.ts'
import { createProtocolInstaller } from './install-protocols.ts'

test('URLs of earlier releases reach the same handlers, and a second installation changes nothing', async () => {
  const host = createMemoryHost()
  const answer = (text: string) => async () => new Response(text)
  const { registerWindowProtocolsForStartup } = createProtocolInstaller({
    app: host.app,
    appName: 'Quillstead Dev',
    schemes: host.schemes,
    handlers: {
      application: answer('page'),
      preview: answer('preview'),
      avatar: answer('avatar'),
      attachment: answer('attachment'),
    },
  })
  expect(registerWindowProtocolsForStartup()).toEqual({ registered: true })
  host.app.setName('renamed since')
  expect(registerWindowProtocolsForStartup()).toEqual({ registered: false })
  expect(host.record.name).toBe('renamed since')

  for (const product of ['quillstead', 'tavel']) {
    for (const kind of ['preview', 'avatar', 'attachment']) {
      expect(await (await host.fetchFromScheme(`${product}-${kind}://x/`)).text()).toBe(kind)
    }
    expect(await (await host.fetchFromScheme(`${product}://app/`)).text()).toBe('page')
  }
  await expect(host.fetchFromScheme('quillstead-presentation://x/')).rejects.toThrow()
})
