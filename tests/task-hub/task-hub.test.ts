import path from 'node:path'
import { beforeAll, expect, it, vi } from 'vitest'
import { offerTask } from '../../platform/cloud/families/task-hub.fixture.ts'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { copyAnnsData } from '../page/anns-data.ts'
import { openWindow, startCloud } from '../page/open-window.ts'
import { temporaryFolder } from '../shell/running-application.ts'

beforeAll(prepareBuild)

it('finds the tasks of the service, and keeps and reports them', async () => {
  const folder = await temporaryFolder()
  await copyAnnsData(folder)
  const cloud = await startCloud(path.join(folder, 'data/cloud'))
  const user = await openWindow(folder, cloud.port)
  await cloud.ready
  const { store } = cloud
  /** Follows a link or presses what stands for a task. */
  const follow = (text: string) =>
    vi.waitFor(async () => {
      const isDone = await user.page.evaluate<boolean>(`(() => {
        const links = [...document.querySelectorAll('a, .task-hub-card__open')]
        const link = links.find((each) => each.checkVisibility() && each.innerText.trim() === ${JSON.stringify(text)})
        link?.click()
        return Boolean(link)
      })()`)
      expect(isDone, text).toBe(true)
    })
  const titles = () =>
    user.page.evaluate<string[]>(`[...document.querySelectorAll('.task-hub-card h2')].map((each) => each.textContent)`)
  const shows = (...expected: string[]) => vi.waitFor(async () => expect(await titles()).toEqual(expected))

  // Without a source there is no way there, but for whoever knows the address.
  await user.sees('Skill Market')
  expect(await user.page.evaluate(`document.querySelector('nav').innerText`)).not.toContain('Task Hub')
  await user.page.evaluate(`location.assign('/tasks')`)
  await user.sees('This computer has no source of tasks.')

  for (let number = 0; number < 60; number++)
    offerTask(store, String(number), { region: number < 30 ? 'Oslo' : 'Rome' })
  offerTask(store, 'ferry', { title: 'Signs for a ferry', region: 'Oslo' })
  await follow('My Tasks')
  await user.press('Discover tasks')
  await user.sees('Keep scrolling to load more tasks')
  const count = async () => (await titles()).length
  const before = await count()
  await user.page.evaluate(`document.querySelector('.task-hub-page__scroll').scrollTo({ top: 1e6 })`)
  await vi.waitFor(async () => expect(await count()).toBeGreaterThan(before))

  await user.press('Region')
  await user.press('Oslo')
  await user.sees('Region: Oslo')
  await user.fill('Search roles, projects, companies, or keywords', 'ferry')
  await user.page.evaluate(`document.querySelector('.task-hub-filters').requestSubmit()`)
  await shows('Signs for a ferry')
  await follow('Signs for a ferry')

  await user.press('Add to My Tasks')
  await user.sees('Added to My Tasks')
  await user.press('Report this task')
  await user.fill('What happened', 'They ask for money')
  await user.press('Submit report')
  await user.sees('Awaiting review')
  expect(store.all('SELECT task_id, description FROM task_reports')).toEqual([
    { task_id: 'ferry', description: 'They ask for money' },
  ])

  await user.press('Back to Task Hub')
  await shows('Signs for a ferry')
  await follow('My Tasks')
  await user.press('Archive')
  await user.sees('No saved tasks yet')
  await follow('Archived')
  await shows('Signs for a ferry')
  await user.quit()
})
