/*
 * Checks the avatar, the account card and the sign-out question through the DOM that users would
 * meet. The card tests run on fake timers, so that delays in opening and closing pass at once, and
 * they mount into the document, because only attached elements take the focus. The sign-out test
 * uses a real router and store with spies on `logout` and on the toast, and takes one open
 * question through refusal, failure and success in that order.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { createPinia } from 'pinia'
import { afterEach, expect, test, vi } from 'vitest'
import { createMemoryHistory, createRouter } from 'vue-router'
import { clientFeedback } from '../feedback/client-feedback.ts'
import { useAuthStore } from '../session/auth-store.ts'
import AccountAvatar from './AccountAvatar.vue'
import DesktopAccountSummary from './DesktopAccountSummary.vue'
import SidebarAccountCard from './SidebarAccountCard.vue'

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  // What tests attached to the body would otherwise be found by the next test's `querySelector`.
  document.body.replaceChildren()
})

test('the initial stands for the picture until that has loaded, whatever an older picture tells', async () => {
  const avatar = mount(AccountAvatar, { props: { src: '/first.png', initial: 'A' } })
  // Held before the source changes, so that a late error can come from the picture that was
  // replaced.
  const old = avatar.get('img').element
  await avatar.setProps({ src: ' /second.png ' })
  old.dispatchEvent(new Event('error'))
  await avatar.vm.$nextTick()
  expect([avatar.text(), avatar.get('img').attributes('src')]).toEqual(['A', '/second.png'])

  await avatar.get('img').trigger('load')
  expect(avatar.text()).toBe('')
  // A new source brings the initial back, although the picture before it had loaded.
  await avatar.setProps({ src: '/third.png' })
  expect(avatar.text()).toBe('A')
  await avatar.get('img').trigger('error')
  expect([avatar.text(), avatar.find('img').exists()]).toEqual(['A', false])
  // A source of blanks counts as none, so no image is even tried.
  await avatar.setProps({ src: ' ' })
  expect(avatar.html()).not.toContain('img')
})

function mountCard() {
  // Comes before mounting, so that timers the card starts are already the fake ones.
  vi.useFakeTimers()
  const labels = { menu: 'menu', open: 'open', settings: 'settings', logout: 'logout' }
  const props = { classPrefix: 'desktop', displayName: 'Ann', contact: '', accountMeta: '', initial: 'A', labels }
  return mount(SidebarAccountCard, { props, attachTo: document.body })
}

test('the card doesn’t fetch back who has left it, also where the focus is nowhere for a moment', async () => {
  const trigger = mountCard().get('button').element
  const closesAfter = async (leave: () => void) => {
    trigger.focus()
    // Opening may take a timer and a render; advancing by zero lets both happen without real time
    // passing.
    await vi.advanceTimersByTimeAsync(0)
    expect(document.querySelector('.account-card')).not.toBeNull()
    leave()
    // Long enough for a belated reopening to show itself as well.
    await vi.advanceTimersByTimeAsync(5000)
    expect(document.querySelector('.account-card')).toBeNull()
    return document.activeElement
  }
  expect(await closesAfter(() => trigger.blur())).toBe(document.body)
  const escape = new KeyboardEvent('keydown', { key: 'Escape', bubbles: true })
  const inside = () => document.querySelector<HTMLElement>('.account-card button')!
  // Escape gives the focus back to the trigger, and this focus must not open the card again as the
  // one at the start did.
  expect(await closesAfter(() => (inside().focus(), inside().dispatchEvent(escape)))).toBe(trigger)
})

test('the card stays while the pointer is on its way into it', async () => {
  const account = mountCard()
  const isOpen = () => document.querySelector('.account-card') !== null
  await account.trigger('pointerenter')
  await account.trigger('pointerleave')
  await vi.advanceTimersByTimeAsync(100)
  // `pointerenter` doesn't bubble, so it goes to the card itself, which must still exist 100 ms
  // after the pointer left.
  document.querySelector('.account-card')!.dispatchEvent(new Event('pointerenter'))
  await vi.advanceTimersByTimeAsync(5000)
  expect(isOpen()).toBe(true)
  document.querySelector('.account-card')!.dispatchEvent(new Event('pointerleave'))
  await vi.advanceTimersByTimeAsync(5000)
  expect(isOpen()).toBe(false)
})

test('the question stays open until the user is signed out', async () => {
  const router = createRouter({
    history: createMemoryHistory(),
    routes: [{ path: '/:page*', component: { render: () => null } }],
  })
  await router.push('/workbench/new')
  const summary = mount(DesktopAccountSummary, {
    global: { plugins: [createPinia(), router] },
    attachTo: document.body,
  })
  const auth = useAuthStore()
  const toast = vi.spyOn(clientFeedback, 'toast').mockReturnValue(undefined)
  const question = () => document.querySelector('.quillstead-confirm-dialog')
  const confirm = async () => {
    question()!.dispatchEvent(new Event('submit', { cancelable: true }))
    await flushPromises()
  }
  summary.getComponent(SidebarAccountCard).vm.$emit('logout')
  await flushPromises()

  const answer = Promise.withResolvers<boolean>()
  const logout = vi.spyOn(auth, 'logout').mockReturnValueOnce(answer.promise)
  await confirm()
  // The first answer is still pending, so this second submit must not sign out twice.
  await confirm()
  expect(logout).toHaveBeenCalledOnce()
  // An answer of false keeps the question open without a toast; a rejection below keeps it open
  // with one.
  answer.resolve(false)
  await flushPromises()
  expect([question() !== null, toast.mock.calls.length]).toEqual([true, 0])

  logout.mockRejectedValueOnce(new Error('unreachable'))
  await confirm()
  expect(toast).toHaveBeenCalledWith(expect.objectContaining({ level: 'error', source: 'DesktopAccountSummary' }))
  expect([question() !== null, router.currentRoute.value.path]).toEqual([true, '/workbench/new'])

  logout.mockResolvedValueOnce(true)
  await confirm()
  expect(router.currentRoute.value.path).toBe('/auth')
})
