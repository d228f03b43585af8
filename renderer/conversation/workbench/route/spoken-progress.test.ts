/*
 * Mounts the component that speaks the agent's progress and follows its text through changes of
 * state and conversation. One mounted instance serves the whole test, because what it says depends
 * on the state before.
 */
import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { setInterfaceLocale } from '../../../shell/text/i18n.ts'
import SpokenProgress from './SpokenProgress.vue'

test('an answer is announced when there is one, and only in its own conversation', async () => {
  await setInterfaceLocale('en-US')
  const progress = mount(SpokenProgress, { props: { conversationId: 'a', state: 'unanswered' } })
  const after = async (props: Partial<InstanceType<typeof SpokenProgress>['$props']>) => {
    await progress.setProps(props)
    return progress.text()
  }
  expect(await after({ state: 'working' })).toBe('AI Assistant is working')
  expect(await after({ state: 'unanswered' })).toBe('')
  // Work has to come first again, since the announcement belongs to the step from working to idle.
  await after({ state: 'working' })
  expect(await after({ state: 'idle' })).toBe('AI Assistant has answered')
  expect(await after({ conversationId: 'b', state: 'unanswered' })).toBe('')
  // Idle alone isn't news: here the conversation changed along with the state, so nothing is
  // announced.
  expect(await after({ conversationId: 'c', state: 'idle' })).toBe('')
})
