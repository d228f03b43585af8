/*
 * Takes processes away from under a conversation and checks that its rows survive: the device is
 * killed, stopped or frozen, and the page engine is crashed. Each test opens its own chat in a new
 * temporary folder and queues the model's turn with play before the message that needs it. A hold
 * in a turn keeps the answer unfinished until release, which leaves time to strike in the middle
 * of it. What the user has left is then read from the rows on the screen.
 */
import path from 'node:path'
import type { AgentRuntimeDeviceStatus } from '@quillstead/types/agent-runtime-device'
import { hold } from '@quillstead/test-model-provider/turns'
import { beforeAll, expect, it, onTestFinished, vi } from 'vitest'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { enginesOf, temporaryFolder } from '../shell/running-application.ts'
import { hears, openChat, reload, rowsOf, say, type Window } from './chat-window.ts'

beforeAll(prepareBuild)

const RECONNECTING = 'Reconnecting to this conversation'

async function deviceOf(user: Window): Promise<number> {
  return (await user.call<AgentRuntimeDeviceStatus>('agent_runtime_device_status', {})).process.pid!
}

/**
 * Signal 0 delivers nothing and only asks whether the process exists. For one that is gone, kill
 * throws instead of returning false.
 */
function isAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch {
    return false
  }
}

it('a conversation outlives its device, and goes on by itself', async () => {
  const { user, model } = await openChat(await temporaryFolder())
  // This hold is never released, so the answer is surely unfinished when the device is killed.
  model.play(['Half an ', hold()])
  await say(user, 'Good morning')
  await hears(user, 'Half an')
  process.kill(await deviceOf(user), 'SIGKILL')
  await user.sees(RECONNECTING)
  expect(await rowsOf(user)).toEqual(['Good morning', 'Half an'])

  // What nobody can know the end of isn't begun anew.
  await hears(user, 'Stopped')
  expect(await rowsOf(user)).toEqual(['Good morning', 'Half an', 'Stopped'])
  model.play(['Still here.'])
  await say(user, 'And now?')
  await hears(user, 'Still here.')

  // Stopped by command this time, not killed. Nothing here starts a device again, yet the next
  // message must be answered.
  await user.call('agent_runtime_device_stop', {})
  model.play(['Here again.'])
  await say(user, 'And after a rest?')
  await hears(user, 'Here again.')
  await user.quit()
})

it('a conversation outlives the page engine, with the answer under way and what was just being written', async () => {
  const folder = await temporaryFolder()
  const { user, model } = await openChat(folder)
  model.play(['Half an ', hold(), 'answer.'])
  await say(user, 'Good morning')
  await hears(user, 'Half an')
  await user.fill('Task request', 'Not yet sent')
  // The crash has to wait for this: a draft that isn't in the database yet would die with the
  // page.
  await vi.waitFor(async () => expect(await user.page.evaluate(JOURNALED_DRAFTS)).toContain('Not yet sent'))
  process.kill(enginesOf(path.join(folder, 'data/page-engine'))[0]!, 'SIGSEGV')
  // A call that rejects while the page is coming back is tried again, just like a failed
  // expectation.
  await vi.waitFor(async () => expect(await rowsOf(user)).toEqual(['Good morning', 'Half an']))
  const composer = () => user.page.evaluate(`document.querySelector('.conversation-composer textarea').value`)
  await vi.waitFor(async () => expect(await composer()).toBe('Not yet sent'))
  model.release()
  await hears(user, 'Half an answer.')
  await user.quit()
})

it('what is said while the device sleeps stays, and reaches it once', async () => {
  const { user, model } = await openChat(await temporaryFolder())
  await say(user, 'Good morning')
  await hears(user, 'Done.')
  const device = await deviceOf(user)
  // It would sleep for ever, should the test end early.
  onTestFinished(() => void (isAlive(device) && process.kill(device, 'SIGCONT')))
  process.kill(device, 'SIGSTOP')
  await say(user, 'Are you there?')
  expect((await rowsOf(user)).at(-1)).toBe('Are you there?')
  await user.sees('Send failed')
  await reload(user)
  process.kill(device, 'SIGCONT')
  await hears(user, 'Are you there?')
  await user.press('Send failed · Retry')
  await hears(user, 'Done.')
  expect(await rowsOf(user)).toEqual(['Good morning', 'Done.', 'Are you there?', 'Done.'])
  // One request for each message: the second was sent, failed and was retried, but may reach the
  // model only once.
  expect(model.requests).toHaveLength(2)
  await user.quit()
})

/** A moment after each key press. */
const JOURNALED_DRAFTS = `new Promise((resolve, reject) => {
  const opening = indexedDB.open('quillstead-drafts')
  opening.onerror = () => reject(opening.error)
  opening.onsuccess = () => {
    const [name] = opening.result.objectStoreNames
    const reading = opening.result.transaction(name).objectStore(name).getAll()
    reading.onsuccess = () => resolve(JSON.stringify(reading.result))
    opening.result.close()
  }
})`
