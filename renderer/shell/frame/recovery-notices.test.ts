import type { DamagedData, DamageReport } from '@quillstead/types/damage-reports'
import { enableAutoUnmount, flushPromises, mount } from '@vue/test-utils'
import { afterEach, expect, test } from 'vitest'
import { installDesktopBridge } from '../bridge/desktop-bridge.fixture.ts'
import { setInterfaceLocale } from '../text/i18n.ts'
import RecoveryNotices from './RecoveryNotices.vue'

enableAutoUnmount(afterEach)

const damaged = (of: DamagedData): DamageReport => ({ of, extent: 'some', keptPath: `/data/${of}.damaged` })

test('no notice of damage says that something is still there which another one misses', async () => {
  await setInterfaceLocale('en-US')
  let reports = [damaged('models')]
  const { emit } = installDesktopBridge(({ command }) => (command === 'damage_report_list' ? reports : null))
  mount(RecoveryNotices)
  const shown = () => document.querySelector('.recovery-notice')!
  await flushPromises()
  expect(shown().textContent).toContain('Still hereAll conversations')

  // The device finds its part later.
  reports = [...reports, damaged('conversations')]
  emit('damage-reported', null)
  await flushPromises()
  expect(shown().textContent).toContain('Your model connections were damaged')
  expect(shown().textContent).not.toContain('Still here')

  shown().querySelector<HTMLElement>('[data-autofocus]')!.click()
  await flushPromises()
  expect(shown().textContent).toContain('Some conversations were damaged')
  expect(shown().textContent).not.toContain('Still here')
})
