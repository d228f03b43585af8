/*
 * Follows one application folder through a life alone, with a shared service, with that service
 * gone, with a silent one in its place, and alone again. The same folder is opened by each window
 * in turn, so later windows must find the conversations of earlier ones. The model repeats every
 * question in its answer, which lets a step recognise the newest answer of a conversation. Times
 * measured while the service is gone serve as the measure for the silent one, so the order of the
 * two parts matters.
 */
import { once } from 'node:events'
import { createServer } from 'node:net'
import path from 'node:path'
import type { TestModelProvider } from '@quillstead/test-model-provider/server'
import { beforeAll, expect, onTestFinished, test } from 'vitest'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { beginTask, click, hears, openChat, reload, say, type Window } from '../conversation/chat-window.ts'
import { openWindow, signInByCode, startCloud } from '../page/open-window.ts'
import { quietPort } from '../shell/quiet-port.ts'
import { temporaryFolder } from '../shell/running-application.ts'
import { beginInHouse } from './shared-windows.ts'

beforeAll(prepareBuild)

/** By which a service that never answers may hold up what is usual without one. */
const MAX_DELAY_MS = 5000

test('whoever has worked alone works on a shared service, without it, and alone again', async () => {
  const folder = await temporaryFolder()
  const { user: alone, model } = await openChat(folder)
  await answers(alone, model, 'Good morning')
  await alone.quit()

  // The port is kept for the later windows, which look for the service there after it has closed.
  const cloud = await startCloud(await temporaryFolder(), quietPort())
  const together = await openWindow(folder, cloud.port)
  await signInByCode(together)
  await click(together, 'Good morning')
  await hears(together, 'You asked: Good morning')
  await answers(together, model, 'With others?')
  await share(together, model, path.join(folder, 'House'), 'Where is the key?')
  await share(together, model, path.join(folder, 'Shed'), 'Where is the spade?')

  // The window stays open while the service goes, so reading, asking, reloading and beginning a
  // task are tried without a new start.
  await cloud.close()
  await click(together, 'Good morning')
  await hears(together, 'You asked: With others?')
  await answers(together, model, 'And now?')
  await reload(together)
  await hears(together, 'And now?')
  await beginTask(together)
  await answers(together, model, 'Something else')
  await together.quit()

  // Has to come first, as its times are what the next part is compared with.
  const usual = await workAway(folder, cloud.port, model)
  await workBesideSilence(folder, cloud.port, model, usual)

  // Opened without a port, unlike the three windows before.
  const again = await openWindow(folder)
  await signInByCode(again)
  await click(again, 'Good morning')
  // This question was asked while the service was away, and its answer must have been kept.
  await hears(again, 'You asked: Still there?')
  await answers(again, model, 'Alone again?')
  await again.quit()
})

interface Times {
  toRead: number
  toHear: number
}

/** Without the service people work on after a new start, and owners end their sharing. */
async function workAway(folder: string, port: number, model: TestModelProvider): Promise<Times> {
  // Reading the old conversation is timed from the start of the window, so the start counts as
  // well.
  const [user, toRead] = await timeToRead(() => openWindow(folder, port), 'And now?')
  await answers(user, model, 'Still there?')
  await beginTask(user)
  const toHear = await timeToHear(user, model, 'How are you?')

  await click(user, 'Where is the key?')
  await hears(user, 'You asked: Where is the key?')
  await user.press('Collaboration')
  await user.press('Stop sharing')
  await user.sees('Members lose their access at once.')
  // The first press asks for a confirmation, and this one gives it.
  await user.press('Stop sharing')
  await user.press('Show the kept files')
  // The file was put into the folder when it was shared, and has to be among those kept after the
  // end.
  await user.sees('rooms.txt')
  await user.press('Close')
  await answers(user, model, 'Mine again?')
  await user.quit()
  return { toRead, toHear }
}

/** A service that accepts and never answers holds up nobody. */
async function workBesideSilence(folder: string, port: number, model: TestModelProvider, usual: Times): Promise<void> {
  // Takes the port that the closed service had. Connections are accepted, but the handler does
  // nothing with them.
  const silent = createServer(() => {}).listen(port, '127.0.0.1')
  onTestFinished(() => void silent.close())
  // Without this wait the window could try the port before anybody listens, and meet a refusal
  // instead of silence.
  await once(silent, 'listening')
  const [user, atStart] = await timeToRead(() => openWindow(folder, port), 'Still there?')
  await beginTask(user)
  for (const question of ['Does it hang?', 'And then?']) {
    // Compares with the usual time, not with zero: if an answer usually takes 1200 ms, it may take
    // just under 6200 ms here.
    expect((await timeToHear(user, model, question)) - usual.toHear).toBeLessThan(MAX_DELAY_MS)
  }
  // Returns the window, so that a reload can be timed in the same way as a new start.
  const reloaded = async () => {
    await reload(user)
    return user
  }
  const [, afterReload] = await timeToRead(reloaded, 'Still there?')
  // The reload is held against the time of a whole start too, since that is the one measured
  // without a service.
  for (const time of [atStart, afterReload]) expect(time - usual.toRead).toBeLessThan(MAX_DELAY_MS)
  await user.quit()
}

/** Until the conversation of the first day shows the answer to that. */
async function timeToRead(open: () => Promise<Window>, question: string): Promise<[Window, number]> {
  const startedAt = performance.now()
  const user = await open()
  await click(user, 'Good morning')
  await hears(user, `You asked: ${question}`)
  return [user, performance.now() - startedAt]
}

async function timeToHear(user: Window, model: TestModelProvider, question: string): Promise<number> {
  const startedAt = performance.now()
  await answers(user, model, question)
  return performance.now() - startedAt
}

async function answers(user: Window, model: TestModelProvider, question: string): Promise<void> {
  // The answer is laid ready before the question is sent, so that the model has it when asked.
  model.play([`You asked: ${question}`])
  await say(user, question)
  await hears(user, `You asked: ${question}`)
}

/** A new folder, in which the agent was asked that. */
async function share(user: Window, model: TestModelProvider, folder: string, question: string): Promise<void> {
  await beginInHouse(user, folder, { 'rooms.txt': 'Kitchen' })
  // The question also names the conversation, by which later steps find it again.
  await answers(user, model, question)
  await user.press('Collaboration')
  await user.press('Prepare sharing')
  await user.press('Show what will be shared')
  await user.press('Share this')
  await user.sees('This workspace is shared.')
  await user.press('Close')
}
