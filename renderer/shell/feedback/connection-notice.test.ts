/*
 * Mounts the notice with several sets of props and checks its title, its detail and whether it
 * offers a retry button.
 */
import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { setInterfaceLocale } from '../text/i18n.ts'
import ConnectionNotice from './ConnectionNotice.vue'

// `retry: true` alone doesn't bring the button: the restored row passes it too and expects none,
// as nothing is left to retry.
test.each<[InstanceType<typeof ConnectionNotice>['$props'], string, string, boolean]>([
  [{ status: 'restored', desktop: true, retry: true }, 'Connection restored', 'Syncing the latest', false],
  [{ status: 'unavailable', scope: 'conversation', retry: true }, 'Conversation sync', 'Try reconnecting', true],
  [{ status: 'offline', scope: 'conversation' }, 'Reconnecting to this conversation', 'will sync', false],
  [{ status: 'offline', desktop: true }, 'You are offline', 'Your own conversations go on', false],
  [{ status: 'reconnecting', retry: true }, 'Temporarily unable', 'You can keep editing', true],
])('%o says "%s"', async (props, title, detail, offersRetry) => {
  // The expected words are English, so the locale has to be in place before the notice is mounted.
  await setInterfaceLocale('en-US')
  const notice = mount(ConnectionNotice, { props })
  expect(notice.get('strong').text()).toContain(title)
  expect(notice.get('p').text()).toContain(detail)
  expect(notice.find('button').exists()).toBe(offersRetry)
})
