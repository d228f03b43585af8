import { beforeAll, expect, it, vi } from 'vitest'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { temporaryFolder } from '../shell/running-application.ts'
import { beginTask, click, hears, openChat, pressIn, reload, rowsOf, say, written } from './chat-window.ts'

beforeAll(prepareBuild)

it('what was said can be taken back, or gone on from, and nothing written is lost by it', async () => {
  const { user, model } = await openChat(await temporaryFolder())
  const shows = (...rows: string[]) => vi.waitFor(async () => expect(await rowsOf(user)).toEqual(rows))
  model.play(['Slate.'])
  await say(user, 'What for the roof?')
  await hears(user, 'Slate.')
  model.play(['Larch.'])
  await say(user, 'And the walls?')
  await hears(user, 'Larch.')

  await pressIn(user, 'Slate.', 'Branch conversation from here')
  await shows('What for the roof?', 'Slate.')
  model.play(['Oak.'])
  await say(user, 'And the floor?')
  await hears(user, 'Oak.')
  // The way back lasts, and so does the one to here.
  await reload(user)
  await click(user, 'You also went on with')
  await shows('What for the roof?', 'Slate.', 'And the walls?', 'Larch.')
  await user.sees('And the floor?')

  // A visit elsewhere changes nothing of all that.
  await beginTask(user)
  await shows()
  await click(user, 'What for the roof?')
  await shows('What for the roof?', 'Slate.', 'And the walls?', 'Larch.')
  await user.fill('Task request', 'In red?')
  await pressIn(user, 'And the walls?', 'Recall to composer')
  await user.press('Take back')
  await shows('What for the roof?', 'Slate.')
  await vi.waitFor(async () => expect(await written(user)).toBe('And the walls?\n\nIn red?'))
  await user.page.evaluate(`document.execCommand('undo')`)
  expect(await written(user)).toBe('In red?')
  await user.quit()
})
