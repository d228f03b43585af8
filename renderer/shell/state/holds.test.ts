import { expect, test } from 'vitest'
import { acquireClientBlockingOverlay, clientBlockingOverlayActive, clientBlockingOverlays } from './client-blocking.ts'

test('something is held until everybody has let go, whoever lets go twice', () => {
  const letGo = acquireClientBlockingOverlay({ source: 'a', reason: 'auth_verification' })
  const letGoToo = acquireClientBlockingOverlay({ source: 'a', reason: 'runtime_reconnect' })
  expect(clientBlockingOverlays.value.map(({ id }) => id)).toEqual(['a:1', 'a:2'])
  letGoToo()
  letGoToo()
  expect(clientBlockingOverlays.value.at(-1)?.reason).toBe('auth_verification')
  expect(clientBlockingOverlayActive.value).toBe(true)
  letGo()
  expect(clientBlockingOverlayActive.value).toBe(false)
})
