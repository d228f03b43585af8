import { call, hold } from '@quillstead/test-model-provider/turns'
import { beforeAll, expect, it, vi } from 'vitest'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { temporaryFolder } from '../shell/running-application.ts'
import { click, hears, openChat, say, type Window } from './chat-window.ts'

beforeAll(prepareBuild)

it('what people unfold stays so while the agent works on, and nothing moves when it ends', async () => {
  const { user, model } = await openChat(await temporaryFolder())
  const look = (path: string) => call('list_directory', { path })
  const answer = Array.from({ length: 99 }, (_, line) => `${line} green bottles`).join('\n\n')
  model.play([look('.'), look('./')], [hold(), look('attic')], [answer, hold()])
  await say(user, 'What is there?')

  await user.press('2 file reading calls, Completed')
  await click(user, '01')
  await unfolded(user, '2 file reading calls', 'View folder')
  model.release()
  await hears(user, '98 green bottles')
  // Whoever follows the answer is far from the steps.
  await unfolded(user)
  const before = await placesOf(user)
  model.release()
  await vi.waitFor(async () => expect(await user.page.evaluate(`document.querySelector('.entry-writing')`)).toBeNull())
  expect(await placesOf(user)).toEqual(before)

  await user.page.evaluate(`document.querySelector('.conversation-timeline__viewport').scrollTo(0, 0)`)
  await unfolded(user, '3 file reading calls', 'View folder')
  await user.quit()
})

function unfolded({ page }: Window, ...names: string[]): Promise<void> {
  return vi.waitFor(async () => {
    const steps = await page.evaluate<string[]>(
      `[...document.querySelectorAll('.step-line > [aria-expanded=true]')].map(({ innerText }) => innerText)`,
    )
    expect(steps.map((text) => text.replace(/^\d+\n/, ''))).toEqual(names)
  })
}

/** Where the lines in view stand. */
function placesOf({ page }: Window): Promise<number[]> {
  return page.evaluate(
    `[...document.querySelectorAll('.timeline-entry__body p')].slice(-9).map((line) => line.getBoundingClientRect().top)`,
  )
}
