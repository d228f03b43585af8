/*
 * Mounts the sign-in form once against a local origin and once against a cloud one, and checks
 * which offers and hints its text shows.
 */
import { mount } from '@vue/test-utils'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { setInterfaceLocale } from '../text/i18n.ts'
import AuthFlowForm from './AuthFlowForm.vue'

// Each row stubs the origin anew, so none may leak into the next test.
afterEach(() => void vi.unstubAllEnvs())

test.each([
  ['http://127.0.0.1:8011', false],
  ['https://cloud.test', true],
])('a sign-in at %s offers Google: %s', async (origin, hasGoogle) => {
  vi.stubEnv('QUILLSTEAD_API_ORIGIN', origin)
  await setInterfaceLocale('en-US')
  const form = mount(AuthFlowForm, {
    props: {
      clientApp: 'quillstead',
      redirectUri: '',
      authenticate: async () => {},
      passwordLogin: async () => {},
      openAuthorization: () => ({ navigate: async () => {}, close() {} }),
    },
  })
  // Registered before the expectations, so the form is unmounted even when one of them fails.
  onTestFinished(() => form.unmount())
  expect(form.text()).toContain('Send sign-in code')
  expect(form.text().includes('Continue with Google')).toBe(hasGoogle)
  // Nobody sends mails from this computer.
  expect(form.text().includes('marketing emails')).toBe(hasGoogle)
  expect(form.text().includes('Any address will do')).toBe(!hasGoogle)
})
