import {
  createTestModelProvider,
  type TestModelProvider,
  type TestModelProviderOptions,
} from '@quillstead/test-model-provider/server'
import type { AgentRuntimeDeviceStatus } from '@quillstead/types/agent-runtime-device'
import type { ModelProviderRow } from '@quillstead/types/model-connections'
import axe from 'axe-core'
import { expect, vi } from 'vitest'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { settle } from '../kit-gallery/accessibility-faults.ts'
import { copyAnnsData } from '../page/anns-data.ts'
import { openWindow } from '../page/open-window.ts'
import { afterUse, forAllTests } from '../shell/end-of-use.ts'
import { temporaryFolder } from '../shell/running-application.ts'

export type Window = Awaited<ReturnType<typeof openWindow>>

export interface Chat {
  user: Window
  model: TestModelProvider
}

/** A window in which Ann has connected a model that plays a script. */
export async function openChat(
  folder: string,
  script: Pick<TestModelProviderOptions, 'turns' | 'pictures'> = {},
  options?: Parameters<typeof openWindow>[2],
): Promise<Chat> {
  const model = await createTestModelProvider({ format: 'openai', wantsKey: false, ...script })
  afterUse(() => model.close())
  await copyAnnsData(folder, model)
  const user = await openWindow(folder, null, options)
  await user.sees('New task')
  await vi.waitFor(async () => {
    const { ready } = await user.call<AgentRuntimeDeviceStatus>('agent_runtime_device_status', {})
    expect(ready).toBe(true)
  })
  return { user, model }
}

/**
 * One such window for all tests of a file. Each begins a task of its own there, but finds the files of those before.
 * Only the last one may quit.
 */
export function openChatForAll(
  ...[script, options]: [script?: Parameters<typeof openChat>[1], options?: Parameters<typeof openWindow>[2]]
): () => Promise<Chat & { folder: string }> {
  const chat = forAllTests(async () => {
    await prepareBuild()
    const folder = await temporaryFolder()
    const { user, model } = await openChat(folder, script, options)
    let ended: Promise<void> | undefined
    const quit = () => (ended ??= user.quit())
    afterUse(quit)
    return { folder, model, user: { ...user, quit } }
  })
  return async () => {
    await beginTask(chat().user)
    await vi.waitFor(async () => expect(await rowsOf(chat().user)).toEqual([]))
    return chat()
  }
}

export async function say(user: Window, text: string): Promise<void> {
  await user.fill('Task request', text)
  await user.press('Send')
}

/** Pastes a file into the message, which the clipboard of a window without a display can't hold. */
export async function pasteFile({ page }: Window, name: string, text: string, type = 'text/plain'): Promise<void> {
  await page.evaluate(`(() => {
    const clipboardData = new DataTransfer()
    clipboardData.items.add(new File([${JSON.stringify(text)}], ${JSON.stringify(name)}, { type: ${JSON.stringify(type)} }))
    const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true })
    document.querySelector('.conversation-composer textarea').dispatchEvent(event)
  })()`)
}

/** Waits until the agent asks something that shows this text. Rows of the conversation may show it before and after. */
export function isAsked({ page }: Window, text: string): Promise<void> {
  return vi.waitFor(async () => {
    const question = await page.evaluate<string>(`document.querySelector('.dock-frame')?.innerText ?? ''`)
    expect(question).toContain(text)
  })
}

/** What is said near where the user reads, row by row, without times and actions. Long answers are drawn in parts. */
export async function rowsOf({ page }: Window): Promise<string[]> {
  const parts = await page.evaluate<[row: string, text: string][]>(
    `[...document.querySelectorAll('[data-timeline-response-id]')]
      .map((part) => [part.dataset.timelineResponseId, part.querySelector('.timeline-entry__blocks') ?? part])
      .map(([row, words]) => {
        const actions = words.querySelector('.conversation-system-message-line__actions')?.innerText ?? ''
        return [row, words.innerText.trim().slice(0, -actions.length || undefined).trim()]
      })`,
  )
  const rows = Object.groupBy(parts, ([row]) => row)
  return Object.values(rows).map((row) => row!.map(([, text]) => text).join('\n'))
}

/** Waits until the last row says that. */
export async function hears(user: Window, text: string): Promise<void> {
  await vi.waitFor(async () => expect((await rowsOf(user)).at(-1)).toContain(text))
}

/** Comes back when nothing of the old page is left. */
export async function reload({ page }: Window): Promise<void> {
  await page.evaluate('window.isOldPage = true; location.reload()')
  await vi.waitFor(async () => expect(await page.evaluate('window.isOldPage')).toBeUndefined())
}

/** The conversations in the list that have something new. */
export function unreadTitles({ page }: Window): Promise<string[]> {
  return page.evaluate(`[...document.querySelectorAll('.conversation-row--unread > .conversation-row__title')]
    .map((title) => title.innerText)`)
}

/** What the accessibility checker finds on the conversation's sheet. */
export async function faultsOf({ page }: Window): Promise<string[]> {
  await page.evaluate(`${axe.source}; undefined`)
  await page.evaluate(`(${String(settle)})()`)
  return page.evaluate(`axe.run('main').then(({ violations }) =>
    violations.flatMap(({ id, nodes }) => nodes.map(({ html }) => id + ': ' + html)))`)
}

/** Presses the first link or button whose first line says that. */
export function click({ page }: Window, text: string): Promise<void> {
  return vi.waitFor(async () => {
    const isDone = await page.evaluate(`(() => {
      const controls = [...document.querySelectorAll('a, button')]
      const control = controls.find(({ innerText }) => innerText.split('\\n')[0].trim() === ${JSON.stringify(text)})
      control?.click()
      return Boolean(control)
    })()`)
    expect(isDone, text).toBe(true)
  })
}

/** Ends where a new conversation begins: what is written before would stay in the old one. */
export async function beginTask(user: Window): Promise<void> {
  await click(user, 'New task')
  await vi.waitFor(async () => expect(await user.page.evaluate('location.pathname')).toBe('/workbench/new'))
}

/** Presses a button of the row that says that. */
export function pressIn({ page }: Window, row: string, name: string): Promise<void> {
  return vi.waitFor(async () => {
    const isDone = await page.evaluate(`(() => {
      const rows = [...document.querySelectorAll('[data-timeline-response-id]')]
      const row = rows.find(({ innerText }) => innerText.includes(${JSON.stringify(row)}))
      const button = [...(row?.querySelectorAll('button') ?? [])]
        .find(({ ariaLabel, innerText }) => (ariaLabel ?? innerText.trim()) === ${JSON.stringify(name)})
      button?.click()
      return Boolean(button)
    })()`)
    expect(isDone, `${name}: ${row}`).toBe(true)
  })
}

/** What stands in the message field. */
export function written({ page }: Window): Promise<string> {
  return page.evaluate(`document.querySelector('.conversation-composer textarea').value`)
}

/** The provider has learned to make pictures since Ann has connected it. */
export async function findNewModels(user: Window): Promise<void> {
  const { providers } = await user.call<{ providers: ModelProviderRow[] }>('model_connection_list', {})
  const { connection_id } = providers.find(({ connection_revision: revision }) => revision > 0)!
  await user.call('model_connection_validate', { connection_id })
  await reload(user)
  await user.sees('New task')
}
