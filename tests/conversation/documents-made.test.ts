import type { ModelProviderRow } from '@quillstead/types/model-connections'
import { call } from '@quillstead/test-model-provider/turns'
import { beforeAll, expect, it, vi } from 'vitest'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { temporaryFolder } from '../shell/running-application.ts'
import { click, hears, openChat, reload, say, type Window } from './chat-window.ts'
import { widthOf } from './drawn-pictures.ts'

beforeAll(prepareBuild)

const LETTER = `Dear Mr Nordlund,

this is the house, seen from the hill:

![The house](hill.png)
`

const COSTS = `# Costs

| Room | Paid on | Amount |
|---|---|---|
| Roof | 2026-01-31 | 1200.50 |
| Hall | 2026-02-14 | 300 |

# Sums

| What | Amount |
|---|---|
| All rooms | =SUM(Costs!C2:C3) |
| With taxes | =B2*1.2 |
`

it('a picture, a letter that shows it and a workbook that calculates open with one click each', async () => {
  const { user, model } = await openChat(await temporaryFolder(), { pictures: 'whole' })
  const showsHill = (selector: string) =>
    vi.waitFor(async () => expect(await widthOf(user, selector), selector).toBe(120))
  await findNewModels(user)
  model.play(
    [call('image_generation_tool', { prompt: 'A hill', name: 'hill.png' })],
    [
      call('write_file', { path: 'Letter.docx', content: LETTER }),
      call('write_file', { path: 'Costs.xlsx', content: COSTS }),
    ],
    ['All is there.'],
  )
  await say(user, 'A letter with a picture, and the costs')
  await hears(user, 'All is there.')
  await showsHill('.timeline-entry img[alt="hill.png"]')

  await user.press('hill.png · Preview')
  await showsHill('.conversation-image-preview-panel img')
  await click(user, 'Letter.docx')
  await user.sees('Dear Mr Nordlund,')
  await showsHill('.word-view__page img[alt="The house"]')

  await click(user, 'Costs.xlsx')
  await user.sees('1200.5')
  await click(user, 'Sums')
  await user.sees('1500.5')
  await user.sees('1800.6')
  await user.quit()
})

/** The provider has learned to make pictures since Ann has connected it. */
async function findNewModels(user: Window): Promise<void> {
  const { providers } = await user.call<{ providers: ModelProviderRow[] }>('model_connection_list', {})
  const { connection_id } = providers.find(({ connection_revision: revision }) => revision > 0)!
  await user.call('model_connection_validate', { connection_id })
  await reload(user)
  await user.sees('New task')
}
