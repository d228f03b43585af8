/*
 * Puts two windows, ann's and bea's, on one shared project and checks what each sees of the
 * other's drafts, publications and conversation. A single pair of windows serves all the tests, so
 * version numbers and file texts carry over from step to step, and the test that stops the sharing
 * has to come last. Text travels from the editor to a draft, and from there to a numbered version
 * that the other window can read. The model's answers are scripted, and hold() stops one halfway
 * so that something can happen meanwhile. Whatever arrives late is polled for.
 */
import { readdir, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { hold } from '@quillstead/test-model-provider/turns'
import type { AgentRuntimeDeviceStatus } from '@quillstead/types/agent-runtime-device'
import { expect, test, vi } from 'vitest'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { click, reload, say, type Window } from '../conversation/chat-window.ts'
import { keyboardOf } from '../page/keyboard.ts'
import { afterUse, forAllTests } from '../shell/end-of-use.ts'
import { messagesOf, openSharedWindows, shows } from './shared-windows.ts'

/** Each test begins in the conversation that both have open. */
const windows = forAllTests(async () => {
  await prepareBuild()
  const opened = await openSharedWindows({
    'garden.txt': 'Roses',
    'rooms.txt': 'Kitchen',
    'plans.txt': 'None',
  })
  // This runs while forAllTests is still starting, so afterUse defers both to the end of the file
  // and not of one test. The stack unwinds backwards: bea quits before ann.
  for (const { quit } of [opened.ann, opened.bea]) afterUse(quit)
  return opened
})

/**
 * An earlier test may have left a window at the project files, so both are led back first.
 */
async function inProject() {
  const { ann, bea } = windows()
  for (const user of [ann, bea]) await click(user, 'Conversations and execution history')
  return windows()
}

test('two people edit files side by side, and no text is lost, whatever happens to the home', async () => {
  const { ann, bea, beasFolder, model } = await inProject()
  for (const user of [ann, bea]) await openDraft(user)

  // Different files: the next version has both changes.
  await write(ann, 'garden.txt', 'Roses', 'Tulips')
  await ann.press('Save to draft')
  await write(bea, 'rooms.txt', 'Kitchen', 'Hall')
  await bea.press('Save to draft')
  // The project starts at version 1, so this makes 2, while ann's draft still rests on 1.
  await publish(bea, 2)
  await ann.sees('The published project has advanced to version 2.')
  await publish(ann, 3)
  await click(bea, 'garden.txt')
  // Bea changed only rooms.txt. Finding ann's text here shows that version 3 was joined with
  // version 2 and did not replace it.
  await reads(bea, 'garden.txt', 'Tulips')

  // The same file: who comes second sees both texts, and goes on from there.
  await write(ann, 'rooms.txt', 'Hall', 'Cellar')
  await ann.press('Save to draft')
  await write(bea, 'rooms.txt', 'Hall', 'Attic')
  await bea.press('Save to draft')
  await publish(bea, 4)
  // Pressed directly, because publish would wait for a new version, and here a conflict has to
  // come instead: bea's version 4 has changed the same file.
  await ann.press('Publish 1 change')
  await ann.sees('Others have changed the same files meanwhile')
  await ann.sees('Attic')
  await ann.press('Create new draft')
  // The new draft carries ann's own text, not the Attic that was published before it.
  await reads(ann, 'rooms.txt', 'Cellar')
  await publish(ann, 5)
  // Bea still has rooms.txt open from her last write, so no click is needed.
  await reads(bea, 'rooms.txt', 'Cellar')

  // With a program of one's own.
  await bea.press('Authorize this device')
  await bea.press('Review consent')
  await bea.press('Confirm consent')
  await bea.sees('Revoke consent')
  await bea.press('Close')
  await bea.page.evaluate(`document.querySelector('.draft-panel summary').click()`)
  await bea.press('Create editing directory')
  await bea.sees('Local directory ready')
  const known = await readdir(beasFolder, { recursive: true })
  // The dots stand for either path separator, and one folder of unknown name lies between, as in
  // projects/edits/x/rooms.txt. Names are relative to beasFolder, hence the join below.
  const copy = known.find((name) => /projects.edits.[^/\\]+.rooms\.txt$/.test(name))!
  // Written past the page, as another program would do it. The text gets into a version only by
  // being captured and reviewed.
  await writeFile(path.join(beasFolder, copy), 'Studio')
  await confirmFirst(bea)
  await bea.press('Capture candidate')
  await bea.press('Review candidate changes')
  await bea.sees('Frozen candidate loaded.')
  await publish(bea, 6)
  await reads(ann, 'rooms.txt', 'Studio')

  // The home dies while it answers and takes a publication.
  await write(ann, 'garden.txt', 'Tulips', 'Half a sen')
  await click(bea, 'Conversations and execution history')
  model.play(['Let me ', hold()])
  await say(bea, 'Is it large?')
  // Once this shows, the answer is surely under way. Nothing releases the hold, so the kill
  // strikes in the middle of it.
  await shows(bea, 'Let me')
  await openDraft(bea)
  await write(bea, 'rooms.txt', 'Studio', 'Loft')
  await bea.press('Save to draft')
  // Asked before publishing, so that nothing stands between the press and the kill.
  const { pid } = (await ann.call<AgentRuntimeDeviceStatus>('agent_runtime_device_status', {})).process
  await bea.press('Publish 1 change')
  process.kill(pid!, 'SIGKILL')
  await bea.sees('Reconnecting and verifying project access.')
  for (const user of [ann, bea]) await comesBack(user)
  // The kill may come before or after the version is made, so both endings count. The lookbehind
  // takes "version 7" only from the report of a result. While neither text is there, told is
  // undefined, the expectation fails and the wait goes on.
  const outcome = await vi.waitFor(async () => {
    const text = await bea.page.evaluate<string>('document.body.innerText')
    const [told] = /(?<=result at )version 7|This publication was stopped/.exec(text) ?? []
    expect(told).toBeDefined()
    return told
  })
  // A stopped publication must not have used up a number: the second try has to give 7 as well.
  if (outcome !== 'version 7') await publish(bea, 7)
  await reads(bea, 'rooms.txt', 'Loft')
  // Ann never pressed "Save to draft" for this text, so it has to outlast the loss of the home
  // without that.
  await reads(ann, 'garden.txt', 'Half a sen')
  await click(bea, 'Conversations and execution history')
  await shows(bea, 'This message did not finish.')
  // Coming back must neither lose the question nor send it a second time.
  expect((await messagesOf(bea)).filter((message) => message.includes('Is it large?'))).toHaveLength(1)
})

test('two people work on a folder, each in a window of their own', async () => {
  const { ann, bea, model } = await inProject()
  model.play(['Mind ', hold(), 'the step.'])
  await say(bea, 'May I go in?')
  // Both have to see the first half before the release, which shows that the answer reaches them
  // piece by piece.
  for (const user of [ann, bea]) await shows(user, 'Mind')
  model.release()
  for (const user of [ann, bea]) await shows(user, 'Mind the step.')

  await bea.fill('Task request', 'Is somebody there?')
  await reload(bea)
  await hasDraft(bea, 'Is somebody there?')
  model.play(['Let me ', hold(), 'see.'])
  await bea.press('Send')
  await shows(ann, 'Let me')
  // Bea asked, but ann may stop the answer, and both are told.
  await ann.press('Stop')
  for (const user of [ann, bea]) await user.sees('Cancelled')
  await reload(bea)
  // What was sent must not return as a draft after a reload.
  await hasDraft(bea, '')
})

test('whoever hasn’t published when a sharing ends keeps their text, word for word', async () => {
  const { ann, bea } = await inProject()
  await openDraft(bea)
  await write(bea, 'plans.txt', 'None', 'A hall with two doors')
  await ann.press('Work directory actions')
  await ann.press('Collaboration')
  await ann.press('Stop sharing')
  await ann.sees('Members lose their access at once.')
  // The first press only brings up the warning, the second one confirms it.
  await ann.press('Stop sharing')
  await bea.sees('This project isn’t shared any more.')
  await bea.sees('A hall with two doors')
  await bea.sees('Save to my computer')
})

async function openDraft(user: Window) {
  await click(user, 'Project files')
  await user.press('Edit project files')
}

/** The file that is open in the draft. */
const fileOf = ({ page }: Window) =>
  page.evaluate<string[]>(`['header strong', '.cm-content'].map((part) =>
    document.querySelector('.draft-text ' + part)?.innerText.trim())`)

/**
 * Name and text are compared together, so the text of the file that was open before cannot pass
 * for the new one.
 */
const reads = (user: Window, name: string, text: string) =>
  vi.waitFor(async () => expect(await fileOf(user)).toEqual([name, text]))

/**
 * Waits for the old text first, since otherwise the keys could reach the file that was open
 * before. Control+A selects everything, so what is typed replaces the whole text.
 */
async function write(user: Window, name: string, before: string, text: string) {
  await click(user, name)
  await reads(user, name, before)
  await user.page.evaluate(`document.querySelector('.draft-text .cm-content').focus()`)
  const keyboard = keyboardOf(user.page)
  await keyboard.press('a', { control: true })
  await keyboard.type(text)
}

/**
 * Needs exactly one changed file, as the button names the count. The full stop after the number
 * keeps version 2 from matching version 20.
 */
async function publish(user: Window, version: number) {
  await user.press('Publish 1 change')
  await user.sees(`result at version ${version}.`)
}

/** Ticks the first box below a summary. */
const confirmFirst = ({ page }: Window) =>
  page.evaluate(`document.querySelector('details[open] [type=checkbox]').click()`)

/** On a busy machine the home may be away for longer than a page tries by itself. */
const comesBack = ({ page }: Window) =>
  vi.waitFor(async () => {
    // Each attempt presses "Reconnect" if it is there. The capital matters: "Reconnecting" does
    // not contain "Connected".
    const isBack = await page.evaluate(`(() => {
      [...document.querySelectorAll('button')].find(({ innerText }) => innerText === 'Reconnect')?.click()
      return document.body.innerText.includes('Connected')
    })()`)
    expect(isBack).toBe(true)
  })

/**
 * Without a composer the value is undefined, so a page that is still loading does not pass for an
 * empty draft.
 */
const hasDraft = ({ page }: Window, text: string) =>
  vi.waitFor(async () =>
    expect(await page.evaluate(`document.querySelector('.shared-composer textarea')?.value`)).toBe(text),
  )
