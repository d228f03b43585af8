/*
 * Mounts the whole market and checks when its runtime is replaced. A runtime has to stop working
 * as soon as the sign-in changes and has to survive a mere renewal of the token. The last test
 * compares the runtime for a loopback service with that for a service elsewhere.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { useAuthStore } from '../../../shell/session/auth-store.ts'
import { setInterfaceLocale } from '../../../shell/text/i18n.ts'
import type { SkillMarketRuntime } from '../owner/market-runtime.ts'
import SkillMarketPage from '../screens/SkillMarketPage.vue'
import SkillMarket from './SkillMarket.vue'

beforeAll(() => setInterfaceLocale('en-US'))
// Each test starts signed out, with a fresh store and a service on this computer.
beforeEach(() => {
  localStorage.clear()
  setActivePinia(createPinia())
  vi.stubEnv('QUILLSTEAD_API_ORIGIN', 'http://127.0.0.1:8011')
})
afterEach(() => void vi.unstubAllEnvs())

/**
 * The digit fills the first group, so '1' and '2' give two session ids that differ only there.
 */
const [MONDAY, TUESDAY] = ['1', '2'].map((digit) => `${digit.repeat(8)}-1111-4111-8111-111111111111`)

function signIn(id: string, session?: string) {
  useAuthStore().setAuth('token', { id, email: `${id}@mail.test`, has_password: true }, 'refresh', session)
}

function open() {
  const page = mount(SkillMarket)
  onTestFinished(() => page.unmount())
  // Reads the props at each call, so it gives the new runtime after a change, while `old` keeps
  // the earlier one.
  const runtime = () => (page.findComponent(SkillMarketPage).props() as { runtime: SkillMarketRuntime }).runtime
  return { page, runtime }
}

const RETIRED = { code: 'MARKET_OWNER_RETIRED' }

// The last value says whether a market is shown afterwards; only signing out leaves none.
// Confirming the same user and session counts as a new sign-in too.
test.for<[string, () => void, boolean]>([
  ['the user signs out', () => useAuthStore().clearAuth(), false],
  ['somebody else signs in', () => signIn('ann', MONDAY), true],
  ['the user signs in anew', () => signIn('mara', TUESDAY), true],
  ['the same sign-in is confirmed anew', () => signIn('mara', MONDAY), true],
])('when %s, nothing of the old market works on, and the next begins anew', async ([, change, hasNext]) => {
  signIn('mara', MONDAY)
  const { page, runtime } = open()
  const old = runtime()
  change()
  // At once, before anything is drawn.
  await expect(old.capabilityMarket.listMcp()).rejects.toMatchObject(RETIRED)
  await flushPromises()
  expect(page.text().includes('Skill Market')).toBe(hasNext)
  // The old runtime must be dead, but the new one has to be usable.
  if (hasNext)
    expect(() => runtime().client.confirmDelete({ title: '', description: '', onConfirm() {} })).not.toThrow()
})

test('a renewed access token changes nothing, and a sign-in may have no id', async () => {
  signIn('mara')
  const { runtime } = open()
  const old = runtime()
  // Set directly and not through `setAuth`, so only the token differs.
  useAuthStore().token = 'another'
  await flushPromises()
  // Compared by identity: an equal but rebuilt runtime would fail.
  expect(runtime()).toBe(old)
})

test('only a service elsewhere has a marketplace', () => {
  signIn('mara')
  expect(open().runtime()).not.toHaveProperty('extensionMarket')
  vi.stubEnv('QUILLSTEAD_API_ORIGIN', 'https://cloud.test')
  // Never settles, so the mounted page waits for its catalogue and no request leaves the test.
  vi.stubGlobal('fetch', () => new Promise(() => {}))
  const { page, runtime } = open()
  expect(runtime().extensionMarket).toMatchObject({ product: 'quillstead', surface: 'desktop' })
  expect(page.find('input[type="search"]').attributes('placeholder')).toBe('Search applications')
})
