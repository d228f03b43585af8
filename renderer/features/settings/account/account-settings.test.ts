/*
 * Pins down how an account is deleted, at two levels, and the checks behind the profile form. The
 * flow runs first with bare mock operations, which shows the order of its steps without a page.
 * Then the mounted section is clicked through with the real store and router, while the HTTP post,
 * the token refresh and the logout are replaced. The profile checks answer a message key or
 * undefined, so their tables compare the last part of the key.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { nextTick } from 'vue'
import { createMemoryHistory, createRouter } from 'vue-router'
import { installDesktopBridge } from '../../../shell/bridge/desktop-bridge.fixture.ts'
import { httpClient } from '../../../shell/http/http-client.ts'
import { useAuthStore } from '../../../shell/session/auth-store.ts'
import { setInterfaceLocale } from '../../../shell/text/i18n.ts'
import { createAccountDeletionFlow, parseErasureReceipt } from './account-deletion-flow.ts'
import { checkAvatar, checkPasswordChange, checkProfileName, MAX_AVATAR_BYTES } from './profile-rules.ts'
import SettingsAccountSection from './SettingsAccountSection.vue'

const receipt = { request_id: '0a1b2c3d-0000-4000-8000-0123456789ab', status: 'queued', eta: '30 days' }
const SESSION = '11111111-2222-4333-8444-555555555555'

beforeEach(async () => {
  setActivePinia(createPinia())
  await setInterfaceLocale('en-US')
})
afterEach(() => {
  vi.restoreAllMocks()
  localStorage.clear()
})

// Each row spoils one field of a good receipt: upper-case hex, the all-zero id, another status,
// then wording that is blank, holds a control character, holds a lone surrogate, or is one
// character over the limit of 128.
test.each([
  { request_id: receipt.request_id.toUpperCase() },
  { request_id: '00000000-0000-0000-0000-000000000000' },
  { status: 'done' },
  { eta: ' ' },
  { eta: 'a day\nor two' },
  { eta: '\ud800' },
  { eta: 'x'.repeat(129) },
])('a receipt with %j is none', (changes) => {
  expect(() => parseErasureReceipt({ ...receipt, ...changes })).toThrow('Invalid erasure receipt')
})

test('a receipt says no more than it has to', () => {
  // Exactly at the limit, so still accepted. The extra account field is dropped, because the
  // parser builds a new object from the three known fields.
  const eta = 'x'.repeat(128)
  expect(parseErasureReceipt({ ...receipt, eta, account: 'ann' })).toEqual({ ...receipt, eta })
  expect(() => parseErasureReceipt([receipt])).toThrow('Invalid erasure receipt')
})

test('a deletion is asked for once, also when it fails, and never for another account', async () => {
  let isCurrent = true
  // The account changes while the request is under way: the check before it passes, the one after
  // it fails. The receipt is still answered, but signOut must not run, as it would hit the
  // newcomer.
  const request = vi.fn().mockImplementation(async () => {
    isCurrent = false
    return receipt
  })
  const signOut = vi.fn()
  const flow = createAccountDeletionFlow({ isCurrent: () => isCurrent, request, signOut })
  expect(flow.request()).toBe(flow.request())
  expect(await flow.request()).toEqual({ receipt, signedOut: false })
  expect([request.mock.calls.length, signOut.mock.calls.length]).toEqual([1, 0])

  // The flow keeps its promise even when that rejects, so the second call meets the same error and
  // the mock is still called once.
  const failing = vi.fn().mockRejectedValue(new Error('offline'))
  const uncertain = createAccountDeletionFlow({ isCurrent: () => true, request: failing, signOut })
  for (let time = 0; time < 2; time++) await expect(uncertain.request()).rejects.toThrow('offline')
  expect(failing).toHaveBeenCalledTimes(1)
  // This flow stops at its first check, before the request, which is why the count stays at 1.
  const foreign = createAccountDeletionFlow({ isCurrent: () => false, request: failing, signOut })
  await expect(foreign.request()).rejects.toThrow('Account changed')
  expect(failing).toHaveBeenCalledTimes(1)
})

test('the whole account goes after the exact word, with a fresh token, and the question names what stays', async () => {
  installDesktopBridge(({ command }) =>
    command === 'desktop_get_system_information' ? { dataFolder: '/data/of/ann' } : null,
  )
  const post = vi.spyOn(httpClient, 'post').mockResolvedValue(receipt)
  const auth = useAuthStore()
  auth.setAuth('old', { id: 'ann', username: 'ann' }, 'refresh', SESSION)
  // The real refresh is replaced by one that swaps the token in the store. The post must therefore
  // carry 'new'; 'old' would mean that the token was read before the refresh.
  vi.spyOn(auth, 'refreshAccessToken').mockImplementation(async () => {
    auth.token = 'new'
    return true
  })
  // A logout that answers false makes the flow report signedOut as false, which the section has to
  // tell along with the request id.
  const signOut = vi.spyOn(auth, 'logout').mockResolvedValue(false)
  const router = createRouter({ history: createMemoryHistory(), routes: [{ path: '/:path(.*)*', component: {} }] })
  // Focus works only for elements that are part of the document, and the focus on the input is
  // checked below.
  const section = mount(SettingsAccountSection, { global: { plugins: [router] }, attachTo: document.body })
  await flushPromises()

  const press = (name: string) =>
    section
      .findAll('button')
      .find((button) => button.text() === name)!
      .trigger('click')
  await press('Delete account')
  expect(section.text()).toContain('/data/of/ann')
  expect(document.activeElement).toBe(section.get('form input').element)
  const submit = section.get('.account-deletion__submit')
  // Lower case and a trailing blank both leave the button disabled: the word is compared as typed,
  // without trimming.
  for (const typed of ['delete', 'DELETE ', 'DELETE']) {
    await section.get('form input').setValue(typed)
    expect((submit.element as HTMLButtonElement).disabled).toBe(typed !== 'DELETE')
  }
  // Submitted twice in a row to prove that one post and one logout come of it.
  await section.get('form').trigger('submit')
  await section.get('form').trigger('submit')
  await flushPromises()

  const authorized = { headers: { Authorization: 'Bearer new' } }
  expect(post.mock.calls).toMatchObject([['/v1/me/erasure', { scope: 'account_full' }, authorized]])
  expect(signOut).toHaveBeenCalledTimes(1)
  expect(section.text()).toContain('sign-out could not be confirmed')
  expect(section.text()).toContain(receipt.request_id)

  // Another user id gives another flow, and the open question about the former account must vanish
  // with it.
  auth.setAuth('other', { id: 'bea', username: 'bea' }, 'refresh-2')
  await nextTick()
  expect(section.find('.account-deletion__question').exists()).toBe(false)
})

test.each([
  [{ type: 'image/png', size: MAX_AVATAR_BYTES }, undefined],
  [{ type: 'image/png', size: MAX_AVATAR_BYTES + 1 }, 'imageTooLarge'],
  [{ type: 'application/pdf', size: 1 }, 'imageOnly'],
])('an avatar of %j: %s', (file, fault) => {
  expect(checkAvatar(file)?.split('.').at(-1)).toBe(fault)
})

test.each([
  ['王二', 'usernameLength'],
  ['a'.repeat(50), undefined],
  ['a'.repeat(51), 'usernameLength'],
  ['王小二_7', undefined],
  ['ann-lee', 'usernameCharacters'],
])('the username %s: %s', (username, fault) => {
  expect(checkProfileName(username)?.split('.').at(-1)).toBe(fault)
})

test.each([
  ['abc123', 'abc123', undefined],
  ['abcdef', 'abcdef', 'passwordInvalid'],
  ['123456', '123456', 'passwordInvalid'],
  ['abc12', 'abc12', 'passwordInvalid'],
  ['abc123', 'Abc123', 'passwordMismatch'],
])('the new password %s, repeated as %s: %s', (new_password, new_password_confirm, fault) => {
  // The old password is left empty, so for an account that has one, its absence is reported before
  // any fault in the new password.
  const draft = { old_password: '', new_password, new_password_confirm }
  expect(checkPasswordChange(draft, false)?.split('.').at(-1)).toBe(fault)
  expect(checkPasswordChange(draft, true)?.split('.').at(-1)).toBe('currentPasswordRequired')
})
