/*
 * Checks that the conversation list and the project addresses follow the login: they empty as soon
 * as the user changes or signs out, and then fill for the new one. Each test signs in through the
 * auth store, answers the desktop commands it cares about, and waits for the state to settle. The
 * conversation catalog is imported as one object for all tests, so the login is cleared after each
 * of them.
 */
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { installDesktopBridge, type DesktopCall } from '../../shell/bridge/desktop-bridge.fixture.ts'
import { useAuthStore } from '../../shell/session/auth-store.ts'
import { desktopConversationCatalog } from './app-catalog.ts'
import { catalogPage, catalogRow, idOf } from './catalog.fixture.ts'
import { useLocalProjectAddresses } from '../../features/shared-projects/stores/project-address-store.ts'

const READY = { ready: true, process: { ready: true, pid: 1, runtimeInstanceId: 'one' } }

beforeEach(() => {
  for (const level of ['info', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {})
  vi.stubEnv('QUILLSTEAD_API_ORIGIN', 'https://api.test')
  setActivePinia(createPinia())
})
afterEach(() => {
  useAuthStore().clearAuth()
  vi.restoreAllMocks()
  vi.unstubAllEnvs()
})

/**
 * The random last argument differs with each call, so no two logins share it.
 */
const signIn = (id: string) => useAuthStore().setAuth(`token of ${id}`, { id }, 'refresh', crypto.randomUUID())

/** The answers of a shell with a running device. */
function play(answers: Record<string, (call: DesktopCall) => unknown>) {
  return installDesktopBridge((call) => {
    if (/_device_(start|status)$/.test(call.command)) return READY
    const name = Object.keys(answers).find((ending) => call.command.endsWith(ending))
    // A command without an answer stays pending for good, so it neither fails nor changes anything
    // in the test.
    return name ? answers[name]!(call) : new Promise(() => {})
  })
}

test('the list of conversations is that of whoever is signed in', async () => {
  const titles = () => desktopConversationCatalog.getSnapshot().rows.map(({ title }) => title)
  // The title is the id of whoever is signed in when the command arrives, so each row tells for
  // whom it was read.
  play({ _list_conversation_catalog_v2: () => catalogPage(1, [catalogRow(1, { title: useAuthStore().user?.id })]) })
  signIn('ann')
  const leave = desktopConversationCatalog.subscribe(() => {})
  await vi.waitFor(() => expect(titles()).toEqual(['ann']))
  signIn('bea')
  // Checked without waiting: the rows of ann must be gone before those of bea have arrived.
  expect(titles()).toEqual([])
  await vi.waitFor(() => expect(titles()).toEqual(['bea']))
  useAuthStore().clearAuth()
  expect(desktopConversationCatalog.getSnapshot()).toMatchObject({ rows: [], connection: 'offline', loading: false })
  leave()
})

test('the addresses of a login stay while they are read anew, and go with it', async () => {
  const address = {
    ref: { kind: 'local', tenantId: idOf(1), workspaceId: idOf(3), deviceId: idOf(2) },
    name: 'House',
    selectionId: 'house',
  }
  const answer = vi.fn<() => Promise<unknown>>(async () => ({ items: [address], nextAfter: null }))
  play({ _project_directory: answer })
  signIn('ann')
  const addresses = useLocalProjectAddresses()
  await vi.waitFor(() => expect(addresses.entries).toEqual([address]))

  // Holds the second reading open. While it is pending the old addresses stay, and its failure
  // then removes them.
  const slow = Promise.withResolvers()
  answer.mockReturnValueOnce(slow.promise)
  window.dispatchEvent(new Event('focus'))
  await vi.waitFor(() => expect(answer).toHaveBeenCalledTimes(2))
  expect(addresses.entries).toEqual([address])
  slow.reject(new Error('Broken'))
  await vi.waitFor(() => expect(addresses.entries).toEqual([]))

  // The slow answer counted for one call, so this one gets the usual address again.
  await addresses.refresh()
  expect(addresses.entries).toEqual([address])
  signIn('bea')
  // Both users get the same address, so the empty list in between is what proves the change.
  expect(addresses.entries).toEqual([])
  await vi.waitFor(() => expect(addresses.entries).toEqual([address]))
  useAuthStore().clearAuth()
  expect(addresses.entries).toEqual([])
})
