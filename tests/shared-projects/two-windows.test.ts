import { hold } from '@quillstead/test-model-provider/turns'
import { beforeAll, expect, test, vi } from 'vitest'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { reload, say, type Window } from '../conversation/chat-window.ts'
import { openSharedWindows, shows } from './shared-windows.ts'

beforeAll(prepareBuild)

const hasDraft = ({ page }: Window, text: string) =>
  vi.waitFor(async () =>
    expect(await page.evaluate(`document.querySelector('.shared-composer textarea')?.value`)).toBe(text),
  )

test('two people work on a folder, each in a window of their own', async () => {
  const { ann, bea, model } = await openSharedWindows({ 'rooms.txt': 'Kitchen' })
  model.play(['Mind ', hold(), 'the step.'])
  await say(bea, 'May I go in?')
  for (const user of [ann, bea]) await shows(user, 'Mind')
  model.release()
  for (const user of [ann, bea]) await shows(user, 'Mind the step.')

  await bea.fill('Task request', 'Is somebody there?')
  await reload(bea)
  await hasDraft(bea, 'Is somebody there?')
  model.play(['Let me ', hold(), 'see.'])
  await bea.press('Send')
  await shows(ann, 'Let me')
  await ann.press('Stop')
  for (const user of [ann, bea]) await user.sees('Cancelled')
  await reload(bea)
  await hasDraft(bea, '')

  await bea.quit()
  await ann.quit()
})
