import { hold } from '@quillstead/test-model-provider/turns'
import { beforeAll, test } from 'vitest'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { say } from '../conversation/chat-window.ts'
import { openSharedWindows, shows } from './shared-windows.ts'

beforeAll(prepareBuild)

test('two people work on a folder, each in a window of their own', async () => {
  const { ann, bea, model } = await openSharedWindows({ 'rooms.txt': 'Kitchen' })
  model.play(['Mind ', hold(), 'the step.'])
  await say(bea, 'May I go in?')
  for (const user of [ann, bea]) await shows(user, 'Mind')
  model.release()
  for (const user of [ann, bea]) await shows(user, 'Mind the step.')

  model.play(['Let me ', hold(), 'see.'])
  await say(bea, 'Is somebody there?')
  await shows(ann, 'Let me')
  await ann.press('Stop')
  for (const user of [ann, bea]) await user.sees('Cancelled')

  await bea.quit()
  await ann.quit()
})
