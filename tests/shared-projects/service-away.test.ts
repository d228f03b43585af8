import { once } from 'node:events'
import { createServer } from 'node:net'
import path from 'node:path'
import { createTestModelProvider, type TestModelProvider } from '@quillstead/test-model-provider/server'
import { beforeAll, expect, onTestFinished, test } from 'vitest'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { beginTask, click, hears, openChat, reload, say, type Window } from '../conversation/chat-window.ts'
import { copyAnnsData } from '../page/anns-data.ts'
import { openWindow, signInByCode, startCloud } from '../page/open-window.ts'
import { quietPort } from '../shell/quiet-port.ts'
import { temporaryFolder } from '../shell/running-application.ts'
import { beginInHouse } from './shared-windows.ts'

beforeAll(prepareBuild)

test('whoever has worked alone finds everything on a shared service, and alone again', async () => {
  const folder = await temporaryFolder()
  const { user: alone, model } = await openChat(folder)
  model.play(['Good morning, Ann.'])
  await say(alone, 'Good morning')
  await hears(alone, 'Good morning, Ann.')
  await alone.quit()

  const { port } = await startCloud(await temporaryFolder())
  const together = await openWindow(folder, port)
  await signInByCode(together)
  await click(together, 'Good morning')
  await hears(together, 'Good morning, Ann.')
  model.play(['With others.'])
  await say(together, 'And now?')
  await hears(together, 'With others.')
  await share(together, model, path.join(folder, 'House'))
  await together.quit()

  const again = await openWindow(folder)
  await signInByCode(again)
  await click(again, 'Good morning')
  await hears(again, 'With others.')
  model.play(['Alone again.'])
  await say(again, 'And now?')
  await hears(again, 'Alone again.')
  await again.quit()
})

test('while the service is away people work on, also after a new start, and owners end their sharing', async () => {
  const folder = await temporaryFolder()
  const model = await createTestModelProvider({ format: 'openai', wantsKey: false })
  onTestFinished(() => model.close())
  await copyAnnsData(folder, model)
  const cloud = await startCloud(path.join(folder, 'data/cloud'), quietPort())
  const before = await openWindow(folder, cloud.port)
  await before.sees('New task')
  await answers(before, model, 'Good morning')
  await share(before, model, path.join(folder, 'House'))

  await cloud.close()
  await click(before, 'Good morning')
  await hears(before, 'You asked: Good morning')
  await answers(before, model, 'And now?')
  await reload(before)
  await hears(before, 'And now?')
  await beginTask(before)
  await answers(before, model, 'Something else')
  await before.quit()

  const after = await openWindow(folder, cloud.port)
  await click(after, 'Good morning')
  await hears(after, 'You asked: And now?')
  await answers(after, model, 'Still there?')
  await click(after, 'Where is the key?')
  await hears(after, 'You asked: Where is the key?')
  await after.press('Collaboration')
  await after.press('Stop sharing')
  await after.sees('Members lose their access at once.')
  await after.press('Stop sharing')
  await after.press('Show the kept files')
  await after.sees('rooms.txt')
  await after.press('Close')
  await answers(after, model, 'Mine again?')
  await after.quit()
})

test('a service that accepts and never answers holds up nobody who works alone', async () => {
  const folder = await temporaryFolder()
  const model = await createTestModelProvider({ format: 'openai', wantsKey: false })
  onTestFinished(() => model.close())
  await copyAnnsData(folder, model)
  const cloud = await startCloud(path.join(folder, 'data/cloud'), quietPort())
  const before = await openWindow(folder, cloud.port)
  await before.sees('New task')
  await answers(before, model, 'Good morning')
  await before.quit()
  await cloud.close()

  const timeToRead = async (open: () => Promise<Window>): Promise<[Window, number]> => {
    const startedAt = performance.now()
    const user = await open()
    await click(user, 'Good morning')
    await hears(user, 'You asked: Good morning')
    return [user, performance.now() - startedAt]
  }
  const timeToHear = async (user: Window, question: string) => {
    const startedAt = performance.now()
    await answers(user, model, question)
    return performance.now() - startedAt
  }
  const [away, usual] = await timeToRead(() => openWindow(folder, cloud.port))
  await beginTask(away)
  const usualAnswer = await timeToHear(away, 'How are you?')
  await away.quit()

  const silent = createServer(() => {}).listen(cloud.port, '127.0.0.1')
  onTestFinished(() => void silent.close())
  await once(silent, 'listening')
  const [user, atStart] = await timeToRead(() => openWindow(folder, cloud.port))
  await beginTask(user)
  const answerTimes = [await timeToHear(user, 'Something else'), await timeToHear(user, 'And then?')]
  for (const time of answerTimes) expect(time - usualAnswer).toBeLessThan(5000)
  const [, afterReload] = await timeToRead(async () => {
    await reload(user)
    return user
  })
  for (const time of [atStart, afterReload]) expect(time - usual).toBeLessThan(5000)
  await user.quit()
})

async function answers(user: Window, model: TestModelProvider, question: string): Promise<void> {
  model.play([`You asked: ${question}`])
  await say(user, question)
  await hears(user, `You asked: ${question}`)
}

async function share(user: Window, model: TestModelProvider, house: string): Promise<void> {
  await beginInHouse(user, house, { 'rooms.txt': 'Kitchen' })
  await answers(user, model, 'Where is the key?')
  await user.press('Collaboration')
  await user.press('Prepare sharing')
  await user.press('Show what will be shared')
  await user.press('Share this')
  await user.sees('This workspace is shared.')
  await user.press('Close')
}
