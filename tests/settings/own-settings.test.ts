/*
 * Walks the built application through one long journey: a profile and its looks are set in one
 * window and seen in another, survive a restart, and stay while diagnostics are read, local data
 * is cleared and the account's deletion is requested. The steps lean on one another, so their
 * order can't be changed. One temporary folder carries what was stored from the first start to the
 * second, and the same `model` answers in both. After the restart the labels to press are Chinese,
 * because the language was switched before quitting.
 */
import { homedir } from 'node:os'
import { strFromU8, unzipSync } from 'fflate'
import { beforeAll, expect, it, onTestFinished, vi } from 'vitest'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import type { HostPage } from '../../shell/host/desktop-host.ts'
import { hears, openChat, reload, rowsOf, say, type Window } from '../conversation/chat-window.ts'
import { ACCOUNT, openWindow } from '../page/open-window.ts'
import { drive } from '../page/page-driver.ts'
import { temporaryFolder } from '../shell/running-application.ts'

beforeAll(prepareBuild)

/** How a window looks: its language, its colours and its navigation. */
function looksOf(page: HostPage): Promise<string[]> {
  // Evaluated as text inside the page; the order of the three values is the one that `chosen` is
  // compared with.
  return page.evaluate(`[
    document.documentElement.lang,
    document.documentElement.dataset.theme,
    document.querySelector('[data-navigation-mode]')?.dataset.navigationMode,
  ]`)
}

/** Draws one in the page and hands it over as if it had been chosen. */
const CHOOSE_PICTURE = `(async () => {
  const canvas = document.createElement('canvas')
  canvas.getContext('2d').fillRect(0, 0, 90, 40)
  const blob = await new Promise((resolve) => canvas.toBlob(resolve))
  const files = new DataTransfer()
  files.items.add(new File([blob], 'me.png', { type: 'image/png' }))
  const chooser = document.querySelector('input[type="file"][accept="image/*"]')
  chooser.files = files.files
  chooser.dispatchEvent(new Event('change', { bubbles: true }))
})()`

/** What the report of the last day says, read as the page reads it. */
async function readReport({ call }: Window): Promise<string> {
  const ask = <Reply>(request: object) => call<Reply>('desktop_diagnostic_report', request)
  const { report } = await ask<{ report: { id: string; size_bytes: number } }>({ op: 'collect', windowHours: 24 })
  const pieces: Buffer[] = []
  // The archive arrives in pieces. Each answer says how many bytes it covered, and the offset
  // moves on by that number, not by the length of the base64 text, which is longer.
  for (let offset = 0; offset < report.size_bytes;) {
    const { data, bytes } = await ask<{ data: string; bytes: number }>({ op: 'read', id: report.id, offset })
    pieces.push(Buffer.from(data, 'base64'))
    offset += bytes
  }
  // A zip can be unpacked only once all its pieces are joined. The names of the files inside are
  // dropped and their texts become one string, so a single search covers the whole report.
  return Object.values(unzipSync(Buffer.concat(pieces)))
    .map((file) => strFromU8(file))
    .join('\n')
}

it('is as the user has set it up, in every window and after a restart, until they delete their account', async () => {
  const folder = await temporaryFolder()
  const { user, model } = await openChat(folder)
  await say(user, 'Remember the marked-words')
  await hears(user, 'Done.')
  await user.call('desktop_open_new_window', {})
  const other = await user.pageOf(2)
  await drive(other).sees('New task')

  await user.press(ACCOUNT)
  await user.press('Account settings')
  await user.press('Manage')
  await user.fill('Full name', 'Ann Lee')
  await user.page.evaluate(CHOOSE_PICTURE)
  await user.sees('Save your profile to apply it.')
  await user.press('Save profile')
  for (const window of [user, drive(other)]) await window.sees('Ann Lee')
  // Ten characters are just enough for "data:image", which tells that the picture is kept in the
  // address itself.
  const picture = `document.querySelector('.account img')?.src.slice(0, 10)`
  for (const page of [user.page, other])
    await vi.waitFor(async () => expect(await page.evaluate(picture)).toBe('data:image'))

  await user.press('General')
  await user.press('Night')
  await user.press('Sidebar mode')
  await user.press('Compact')
  await user.press('Open on startup')
  await user.press('Recent session')
  await user.press('Interface language')
  await user.press('简体中文 / Chinese (Simplified)\nWhole interface')
  const chosen = ['zh-CN', 'night', 'rail']
  // Nothing was pressed in the other window, so it has to take on the looks by itself, and that
  // may need a moment.
  for (const page of [user.page, other]) await vi.waitFor(async () => expect(await looksOf(page)).toEqual(chosen))
  await user.hasStored()
  await user.quit()

  // The real function is taken out before the spy replaces it; otherwise the mock would call
  // itself without end. While `passedMs` is 0 the clock runs as usual.
  const { now } = Date
  let passedMs = 0
  const clock = vi.spyOn(Date, 'now').mockImplementation(() => now() + passedMs)
  onTestFinished(() => clock.mockRestore())
  const again = await openWindow(folder)
  await again.sees('Remember the marked-words')
  expect(await looksOf(again.page)).toEqual(chosen)

  // Whoever reloads the window with the diagnostics open goes on with their agent.
  await again.page.evaluate(`history.replaceState({}, '', location.pathname + '?settings=diagnostics')`)
  await reload(again)
  await again.press('导出到本地')
  await again.press('返回应用')
  await again.fill('任务需求', 'Another one')
  // The answer is laid ready before the message is sent, so that it is there when the model is
  // asked.
  model.play(['Still here.'])
  await again.press('发送')
  await hears(again, 'Still here.')
  // Fails on purpose, and before the report is collected: the report must name the failed command
  // but not the id it was called with.
  await expect(again.call('agent_runtime_product_get_conversation', { conversationId: '/marked/id' })).rejects.toThrow()
  const report = await readReport(again)
  expect(report).toContain('"stage":"agent_runtime_product_get_conversation","phase":"failed"')
  // The word "marked" is in both the first message and the id of the failed call, so one search
  // covers both.
  for (const marked of ['marked', homedir(), folder, 'ann@mail.test']) expect(report).not.toContain(marked)

  // What is cleared is neither theirs nor their agent's.
  await again.fill('任务需求', 'A draft that waits')
  await again.page.evaluate(`history.replaceState({}, '', location.pathname + '?settings=privacy')`)
  await reload(again)
  await again.press('清除数据')
  await again.fill('输入 DELETE 以确认清除本机数据', 'DELETE')
  await again.press('清除数据')
  await again.sees('本地数据已清除')
  await reload(again)
  await again.press('返回应用')
  await hears(again, 'Still here.')
  model.play(['Even now.'])
  // Nothing is typed before this: what gets sent is the draft from before the clearing, which then
  // shows up among the rows.
  await again.press('发送')
  await hears(again, 'Even now.')
  expect(await rowsOf(again)).toContain('A draft that waits')

  await again.page.evaluate(`history.replaceState({}, '', location.pathname + '?settings=account')`)
  await reload(again)
  await again.press('删除账号')
  await again.sees(folder)
  await again.fill('输入 DELETE 确认', 'DELETE')
  // The window has been open for a day, and its token is too old.
  passedMs = 24 * 60 * 60 * 1000
  await again.press('申请删除账号')
  await again.sees('已申请删除账号')
  await again.sees('发送验证码')
  await again.quit()
})
