/*
 * Follows the sidebar of a real window through one long story with the agent's device behind it.
 * Conversations are started over the window's own connection, the device is killed and replaced, a
 * conversation is renamed and another view of the list is checked after each step. At the end a
 * second account signs in over the same folder. Each step builds on the list that the one before
 * has left, so the expected names can't be reordered freely.
 */
import { mkdir } from 'node:fs/promises'
import path from 'node:path'
import type { AgentRuntimeDeviceStatus } from '@quillstead/types/agent-runtime-device'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { beforeAll, expect, it, vi } from 'vitest'
import { startConversation } from '../../platform/agent-device/src/conversations.fixture.ts'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { portOver } from '../agent-device/product-port.ts'
import { ACCOUNT, openWindow, signInByCode } from '../page/open-window.ts'
import { temporaryFolder } from '../shell/running-application.ts'

// Done in a hook, so the build doesn't count towards the test's own time limit.
beforeAll(prepareBuild)

/** The next press on the way from the latest conversation to the question, which is there at last. */
const ASK_TO_ARCHIVE = `(() => {
  const button = (name) => [...document.querySelectorAll('button')].findLast(
    (one) => [one.ariaLabel, one.innerText.trim()].includes(name) && one.checkVisibility(),
  )
  if (button('Archive session')) return true
  const next = button('Archive') ?? button('Session actions')
  next.click()
  return false
})()`

it('the list follows the agent’s device, also after its death, and is another one for everybody', async () => {
  const folder = await temporaryFolder()
  const user = await openWindow(folder)
  // The port's command names lack the prefix that the window's commands have, so it is added here.
  const port = portOver({ agent: (command, payload = {}) => user.call(`agent_runtime_${command}`, payload) })
  // Compares the names of folders and conversations from top to bottom, and tries again until the
  // whole list matches. Called without names, it waits for an empty list.
  const shows = (...texts: string[]) =>
    vi.waitFor(async () => {
      const names = '.workspace-header__name, .conversation-row__title'
      const shown = `[...document.querySelectorAll('${names}')].map(({ innerText }) => innerText)`
      expect(await user.page.evaluate(shown)).toEqual(texts)
    })

  await signInByCode(user)
  await user.sees('Appears after you send your first request')
  await mkdir(path.join(folder, 'House'))
  const house = await user.call<WorkspaceRecord>('quillstead_workspace_register', { path: path.join(folder, 'House') })
  await shows('House')
  await startConversation(port, { title: 'Letter' })
  // The folder is named by its runtimeScopeId. "Letter" above names none and therefore appears
  // under the default workspace, which shows up in the list with it.
  await startConversation(port, { title: 'Roof', workspace_id: house.runtimeScopeId })
  await shows('House', 'Roof', 'Default workspace', 'Letter')

  // Renamed while unpacking, because the global "process" is needed below to send the signal.
  const { process: device } = await user.call<AgentRuntimeDeviceStatus>('agent_runtime_device_status', {})
  // The marks go as soon as there is another device.
  const isMarked = user.page.evaluate(`(async () => {
    const marks = () => document.querySelectorAll('[data-connectivity=degraded]').length
    while (marks() < 2) await new Promise((resolve) => setTimeout(resolve, 20))
  })()`)
  // The page is already watching for the marks at this point; asking after the kill could miss
  // them.
  process.kill(device.pid!, 'SIGKILL')
  await isMarked
  // Repeated because starting a conversation can fail until another device is running. The two
  // older conversations must then still be there, with the new one on top of its folder.
  await vi.waitFor(() => startConversation(port, { title: 'Later' }))
  await shows('House', 'Roof', 'Default workspace', 'Later', 'Letter')

  await user.press('Session actions')
  await user.press('Rename')
  await user.fill('Session name', 'Long letter')
  await user.press('Save')
  await shows('House', 'Roof', 'Default workspace', 'Later', 'Long letter')
  // On its way out the dialog still gives the focus back, which closes a menu.
  await vi.waitFor(async () => expect(await user.page.evaluate(`document.querySelector('[role=dialog]')`)).toBeNull())
  // So does whatever else takes the focus, on a busy machine at any time.
  await vi.waitFor(async () => expect(await user.page.evaluate(ASK_TO_ARCHIVE)).toBe(true), { interval: 500 })
  // The question is known to be open now, so this press confirms it.
  await user.press('Archive session')
  await shows('House', 'Roof', 'Default workspace', 'Later')

  await user.press(ACCOUNT)
  // The first press asks, the second one answers the question that has come up.
  await user.press('Log out')
  await user.sees('Log out now?')
  await user.press('Log out')
  await user.sees('Send sign-in code')
  await signInByCode(user, 'bea@mail.test')
  await user.sees('Appears after you send your first request')
  // Nothing of the first account may remain, neither its conversations nor the registered folder.
  await shows()
  await user.quit()
})
