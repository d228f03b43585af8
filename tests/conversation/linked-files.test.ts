/*
 * A scripted model writes a report and a table, then the test follows the links from the answer to
 * the report and on to the table.
 */
import { call } from '@quillstead/test-model-provider/turns'
import { beforeAll, it } from 'vitest'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { temporaryFolder } from '../shell/running-application.ts'
import { click, hears, openChat, say } from './chat-window.ts'

beforeAll(prepareBuild)

it('answers and documents lead to the files that they name, beside the conversation', async () => {
  const { user, model } = await openChat(await temporaryFolder())
  const write = (path: string, content: string) => call('write_file', { path, content })

  const report = '# Report\n\nThe numbers are in [the comparison](data/comparison.csv).'
  model.play(
    [write('data/comparison.csv', 'roof,price\nslate,21200'), write('report.md', report)],
    ['Written. Read [my report](report.md).'],
  )
  await say(user, 'Compare the offers')
  await hears(user, 'Written.')
  await click(user, 'my report')
  await click(user, 'the comparison')
  // The heading line counts as a row, so the two lines of the table give 2 × 2.
  await user.sees('2 rows × 2 columns')
  // The answer must still be there while the file is open.
  await hears(user, 'Written.')
  await user.quit()
})
