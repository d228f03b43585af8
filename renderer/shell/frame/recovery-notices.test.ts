/*
 * Mounts the notices of damaged data against a fake desktop bridge and compares the terms and
 * values of their description list, in page order. The bridge answers from a variable, so a test
 * can change what is reported and then emit the event that has the list read anew. The facts are
 * looked up in the whole document, which is why mounted components have to go after each test.
 */
import type { DamageReport } from '@quillstead/types/damage-reports'
import { enableAutoUnmount, flushPromises, mount } from '@vue/test-utils'
import { afterEach, expect, test } from 'vitest'
import { installDesktopBridge } from '../bridge/desktop-bridge.fixture.ts'
import { setInterfaceLocale } from '../text/i18n.ts'
import RecoveryNotices from './RecoveryNotices.vue'

enableAutoUnmount(afterEach)

const facts = () => [...document.querySelectorAll('.recovery-notice dl > *')].map(({ textContent }) => textContent)

test('a notice of damage tells what was seen to be missing, and of nothing else that it is still there', async () => {
  await setInterfaceLocale('en-US')
  const settings: DamageReport = { of: 'settings', extent: 'some', keptPath: '/a/state.db', parts: ['settings'] }
  let reports = [settings]
  const { emit } = installDesktopBridge(({ command }) => (command === 'damage_report_list' ? reports : null))
  mount(RecoveryNotices)
  await flushPromises()
  expect(facts()).toEqual(['Missing', 'Some of your settings', 'Damaged file', 'state.db'])

  // The device finds its part later.
  const ledger: DamageReport = { of: 'conversations', extent: 'some', keptPath: '/a/ledger.db' }
  // The settings report stays first and one notice shows at a time, so the ledger's facts appear
  // only once `goOn` has dismissed it.
  reports = [settings, { ...ledger, conversations: ['Tea'], parts: ['skills', 'goals'] }]
  emit('damage-reported', null)
  await flushPromises()
  await goOn()
  const missing = ['Missing', 'Messages in “Tea”', 'Some of your skills and goals']
  expect(facts()).toEqual([...missing, 'Still here', 'All other conversations', 'Damaged file', 'ledger.db'])
})

test('after the loss of all conversations nothing says that some are still there', async () => {
  await setInterfaceLocale('en-US')
  const report: DamageReport = { of: 'conversations', extent: 'all', keptPath: '/a/ledger.db' }
  installDesktopBridge(({ command }) => (command === 'damage_report_list' ? [report] : null))
  mount(RecoveryNotices)
  await flushPromises()
  expect(facts()).toEqual(['Missing', 'All conversations', 'Damaged file', 'ledger.db'])
})

async function goOn(): Promise<void> {
  // Without a notice on the page the lookup gives null and the test fails here.
  document.querySelector<HTMLElement>('.recovery-notice [data-autofocus]')!.click()
  await flushPromises()
}
