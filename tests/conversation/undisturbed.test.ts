/*
 * Runs a chat in a real page against a scripted model and checks that whatever the user is
 * reading, composing or keeping as a draft survives what happens meanwhile. A test takes its
 * window and model from `chat()`, queues turns with `model.play` before the message that sets them
 * off, and then waits for what the page shows. Where a moment in the middle of an answer matters,
 * a turn contains a hold that lasts until `model.release()`. Where no turns are queued, the model
 * simply answers "Done." At the end stand the slow answer and the frame-by-frame watcher that the
 * first test needs.
 */
import { mkdir, readFile, rename } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { breakOff, call, hold, pause, send, think, type Turn } from '@quillstead/test-model-provider/turns'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { expect, it, onTestFinished, vi } from 'vitest'
import { keyboardOf, sendInput } from '../page/keyboard.ts'
import { drive } from '../page/page-driver.ts'
import {
  beginTask,
  click,
  hears,
  isAsked,
  openChatForAll,
  pasteFile,
  reload,
  rowsOf,
  say,
  type Window,
  written,
} from './chat-window.ts'

const chat = openChatForAll()

/** What may go away below the text without anybody minding. */
const LINE = 26

it('while an answer comes in, what is read is only pushed up, and a table settles once', async () => {
  const { user, model } = await chat()
  // An answer takes three turns, so six are queued: three for "Before" and three for "Now".
  model.play(...longAnswer(), ...longAnswer())
  await say(user, 'Before')
  await isAsked(user, 'Which day?')
  // Declining the question lets the model go on to its third turn, which ends in "Done."
  await user.press('Don’t answer')
  await hears(user, 'Done.')
  // Watching begins once the first answer is complete, so what gets measured is the second answer
  // arriving beneath text that already stands there.
  const watched = await watchTexts(user)
  await say(user, 'Now')
  await isAsked(user, 'Which day?')
  await user.press('Don’t answer')
  await hears(user, 'Done.')
  const { drops, columns } = await watched()
  // The watcher notes falls of more than 2 pixels, but those up to 26 are let through here: a fall
  // of 20 is in the list and still passes.
  expect(drops.filter((drop) => drop > LINE)).toEqual([])
  // The count runs over the tables of both answers together.
  expect(columns).toBeLessThanOrEqual(2)
})

it('whoever composes the next word while the first message goes out keeps it, and only it', async () => {
  const { user, model } = await chat()
  const { page } = user
  // Each call replaces the composition before it, as an input method does, with the caret at its
  // end. After the four steps below "ni hao" is left, not a string of all four.
  const compose = (text: string) =>
    sendInput(page, 'Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })
  model.play(['The roof comes first.'])
  await user.fill('Task request', 'What comes first?')
  // Keeps hold of the very element. A new textarea with the same text would look alike, but the
  // composition under way in the old one would be lost; the check for `composer` further down
  // tells the two apart.
  await page.evaluate(`window.composer = document.querySelector('.conversation-composer textarea')`)
  await keyboardOf(page).press('Enter')
  for (const text of ['n', 'ni', 'ni h', 'ni hao']) await compose(text)
  await vi.waitFor(() => expect(JSON.stringify(model.requests.at(-1)?.body)).toContain('What comes first?'))
  expect(await page.evaluate('composer.isConnected && composer === document.activeElement')).toBe(true)
  // While the composition is open, the sent words still stand in front of it. They go once it is
  // committed, and then just the new word may remain.
  expect(await written(user)).toBe('What comes first?ni hao')

  // Commits the composition: 你好 takes the place of "ni hao".
  await sendInput(page, 'Input.insertText', { text: '你好' })
  await hears(user, 'The roof comes first.')
  await vi.waitFor(async () => expect(await written(user)).toBe('你好'))
  expect(await rowsOf(user)).toEqual(['What comes first?', 'The roof comes first.'])
  await user.fill('Task request', '')
})

it('a note that breaks off has no card any more, and whoever reads it keeps its text', async () => {
  const { user, model } = await chat()
  const cards = () => user.page.evaluate<number>(`document.querySelectorAll('.timeline-entry__artifact-card').length`)
  // Pieces with the same index add up to one tool call, whose argument strings are joined. With
  // `finish_reason` null the call stays open.
  const piece = (part: object) =>
    send({ choices: [{ index: 0, delta: { tool_calls: [{ index: 0, ...part }] }, finish_reason: null }] })
  // Cuts off the closing quote and brace, so the arguments end within the content:
  // `{"title":"Tea","content":"Boil the water first.`. The card has to be drawn from JSON that
  // can't be parsed as it stands.
  const begun = JSON.stringify({ title: 'Tea', content: 'Boil the water first.' }).slice(0, -2)
  model.play([
    piece({ id: 'a', type: 'function', function: { name: 'artifact_note_create', arguments: '' } }),
    piece({ function: { arguments: begun } }),
    hold(),
    breakOff(),
  ])
  await say(user, 'How do I make tea?')
  // The model is still held here, so the note is opened while it is being written.
  await click(user, 'Tea')
  await user.sees('Boil the water first.')
  model.release()
  await user.sees('Unfinished')
  // The same text as before the break: the open panel must keep it although its card is gone.
  await user.sees('Boil the water first.')
  expect(await cards()).toBe(0)
  await user.press('Close')
})

it('the agent says what a command is for, in its own words', async () => {
  const { user, model } = await chat()
  // The description is what the question below has to quote, rather than the bare command.
  const command = { command: 'rm -r drafts', description: 'Makes room for the new ones' }
  model.play([call('run_terminal_command', command)], ['There is room.'])
  await say(user, 'Begin anew')
  await isAsked(user, 'In the assistant’s words: “Makes room for the new ones”')
  await user.press('Allow once')
  await hears(user, 'There is room.')
})

it('where panels lie over the conversation, the agent reads websites unseen', async () => {
  const { user, model } = await chat()
  const { page } = user
  const shop = createServer((_, response) => response.end('<title>Lamps</title><p>Two are left.'))
  // Port 0 lets the system choose a free one. `address()` knows it only once the server listens,
  // hence the wait.
  await new Promise<void>((resolve) => shop.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => void shop.close())
  const { port } = shop.address() as AddressInfo
  await sendInput(page, 'Emulation.setDeviceMetricsOverride', {
    width: 1040,
    height: 720,
    deviceScaleFactor: 1,
    mobile: false,
  })
  // The override belongs to the page, not to the test, so it is taken back even if an expectation
  // fails.
  onTestFinished(() => sendInput(page, 'Emulation.clearDeviceMetricsOverride', {}))
  model.play(
    [call('browser_act', { action: 'navigate', url: `http://127.0.0.1:${port}/` })],
    [call('browser_observe')],
    ['Two lamps are left.'],
  )
  await say(user, 'How many lamps are there?')
  await isAsked(user, `127.0.0.1:${port}`)
  await user.press(`Allow all of 127.0.0.1:${port}`)
  await hears(user, 'Two lamps are left.')
  // The closing answer is scripted and would come anyway. That the page's own text went back to
  // the model shows that the website was really read.
  expect(JSON.stringify(model.requests.at(-1)?.body)).toContain('Two are left.')
  expect(await page.evaluate(`document.querySelector('.browser-panel')`)).toBeNull()
})

it('a draft whose files were cleared says which, keeps its words, and goes out without them', async () => {
  const { user, model } = await chat()
  const kept = () => user.page.evaluate(`document.querySelectorAll('[data-attachment-status=ready]').length`)
  await user.fill('Task request', 'Compare the offers')
  await pasteFile(user, 'first offer.txt', 'Slate for 640')
  await vi.waitFor(async () => expect(await kept()).toBe(1))
  // Clearing between the two pastes takes the stored content of the first file and not of the
  // second. Both still count as ready afterwards, so the loss comes to light on sending.
  await user.call('local_attachment_clear', { category: 'all' })
  // The name has 234 characters, 45 times 5 and 9 more, which puts the width of the sent message
  // to the test further down.
  await pasteFile(user, `${'long '.repeat(45)}offer.txt`, 'Tin for 300')
  await vi.waitFor(async () => expect(await kept()).toBe(2))
  await user.press('Send')
  await user.sees('No longer kept on this computer: first offer.txt.')
  // The refused message leaves no row behind, and its words stay in the field.
  expect(await rowsOf(user)).toEqual([])
  expect(await written(user)).toBe('Compare the offers')

  await user.press('Remove attachment：first offer.txt')
  await user.press('Send')
  await hears(user, 'Done.')
  expect(JSON.stringify(model.requests.at(-1)?.body)).toContain('Tin for 300')
  // Content that sticks out makes `scrollWidth` greater than `clientWidth`, so this is false if
  // the long file name isn't wrapped or cut.
  const isInside = `(({ scrollWidth, clientWidth }) => scrollWidth <= clientWidth)(document.querySelector('.user-message'))`
  expect(await user.page.evaluate(isInside)).toBe(true)
})

it('whoever sends in one window loses nothing that they write in another, and has no sent words left there', async () => {
  const { user } = await chat()
  const isWritten = (text: string, window = user) => vi.waitFor(async () => expect(await written(window)).toBe(text))
  await user.fill('Task request', 'A long letter')
  await user.call('desktop_open_new_window', {})
  const page = await user.pageOf(2)
  // The later spread wins: what `drive` supplies acts on the second page, and the rest still comes
  // from the first window.
  const second = { ...user, ...drive(page), page }
  await isWritten('A long letter', second)
  await second.fill('Task request', 'A quick question')
  await second.press('Send')
  await hears(second, 'Done.')
  // After a reload the page's memory is gone, so the letter must have been kept elsewhere and not
  // been replaced by the question sent from the second window.
  await reload(user)
  await isWritten('A long letter')

  // A new task in the second window shows the same unsent letter again. Once the first window has
  // sent it, this copy must vanish too.
  await beginTask(second)
  await isWritten('A long letter', second)
  await user.press('Send')
  await hears(user, 'Done.')
  await isWritten('', second)
})

it('a project opens where it lies, also when its folder was removed from the sidebar', async () => {
  const { user, model, folder } = await chat()
  const garden = path.join(folder, 'Garden')
  await mkdir(garden)
  await user.call<WorkspaceRecord>('quillstead_workspace_register', { path: garden })
  const pressAt = (place: string, button: string) =>
    vi.waitFor(async () => {
      // The expression is evaluated until it is true. `click()` returns undefined, but so does the
      // optional chain when nothing was found, hence the second half. If the element is there
      // without its button, the call throws and is tried again.
      const found = `[...document.querySelectorAll('${place}')].find(({ innerText }) => innerText.includes('Garden'))`
      expect(await user.page.evaluate(`${found}?.querySelector('${button}').click() === undefined && !!${found}`)).toBe(
        true,
      )
    })
  const openProject = async () => {
    await click(user, 'Projects')
    await pressAt('.project-card', '.project-card__open')
  }
  // Removing takes the project from the sidebar, while its folder and its card under "Projects"
  // remain.
  await pressAt('.workspace-header', '[aria-haspopup=menu]')
  await user.press('Remove from sidebar')
  await vi.waitFor(async () => {
    expect(await user.page.evaluate(`document.querySelector('aside, nav').innerText`)).not.toContain('Garden')
  })

  await openProject()
  await user.sees('· GARDEN')
  model.play([call('write_file', { path: 'beds.md', content: 'Beans' })], ['Beans come first.'])
  await say(user, 'Plan the beds')
  await hears(user, 'Beans come first.')
  // The relative path `beds.md` must end up in the project's own folder.
  expect(await readFile(path.join(garden, 'beds.md'), 'utf8')).toBe('Beans')

  // Moves the folder away behind the app's back. Opening the project must then say so and stay on
  // the projects page.
  await rename(garden, `${garden} of last year`)
  await openProject()
  await user.sees('The folder of this workspace isn’t there at the moment.')
  expect(await user.page.evaluate('location.pathname')).toContain('projects')
})

/** As people read it, bit by bit: until the user is asked something, and then to the end. */
function longAnswer(): Turn[] {
  // Puts a pause behind each part: 40 thoughts become 80 entries and take at least 600
  // milliseconds at 15 each.
  const slowly = (count: number, part: (index: number) => Turn[number], milliseconds = 15) =>
    Array.from({ length: count }, (_, index) => [part(index), pause(milliseconds)]).flat()
  const thoughts = slowly(40, (index) => think(`Path number ${index} along the coast has its own tides. `))
  const words = (count: number) => slowly(count, (index) => `Word ${index} is here and says a little. `)
  // The second column grows with each row, from one "name" to eleven, and the third goes from none
  // to four notes and starts over at row 5. A table laid out anew for each row would keep shifting
  // its columns.
  const row = (index: number) => `| ${index} | ${'name '.repeat(index + 1)} | ${'a note '.repeat(index % 5)} |\n`
  const table = ['\n\n| A | B | C |\n|---|---|---|\n', ...slowly(11, row, 60), '\n\n']
  const file = (name: string) => call('write_file', { path: name, content: name })
  const question = { kind: 'single_select', title: 'Which day?', options: [{ value: 'a', label: 'Monday' }] }
  // The first turn ends in two files and the second in the question, so that steps, text, a table
  // and a card come in one after another.
  return [
    [...thoughts, ...words(12), '\n\n', file('Tides.txt'), file('Paths.txt')],
    [...thoughts, ...words(6), ...table, ...words(6), '\n\n', call('interaction_request', question)],
    [...thoughts, ...words(3), '\n\nDone.'],
  ]
}

interface WatchedTexts {
  /**
   * One entry for each frame in which a text fell by more than 2 pixels: the largest such fall,
   * rounded.
   */
  drops: number[]
  /**
   * How often the widths of a table's first row differed from the frame before.
   */
  columns: number
}

/**
 * Notes with each frame by how much a text in view has fallen, and how often a table of several rows changes its columns.
 * Answers how to end that and learn of it.
 */
async function watchTexts({ page }: Window): Promise<() => Promise<WatchedTexts>> {
  // Compares the top of each text with its last three frames. A fall counts if both newer
  // positions lie below both older ones: 100, 100, 130, 130 gives 30, while 100, 100, 130, 100
  // gives 0. A text not seen before takes its present place for the missing frames and so gives 0.
  // Tables with fewer than three rows are passed over.
  await page.evaluate(`(() => {
    const watched = { drops: [], columns: 0 }
    let next
    let frames = [new Map(), new Map(), new Map()]
    const widths = new Map()
    const look = () => {
      const now = new Map()
      for (const text of document.querySelectorAll('[data-timeline-entry-id] :is(p, td), .user-message')) {
        const { top, height } = text.getBoundingClientRect()
        if (height > 0 && top > 0 && top < innerHeight) now.set(text, top)
      }
      // What is put right before it is drawn, nobody sees: it may be found in one frame, but not in two.
      const drop = Math.max(0, ...[...now].map(([text, top]) => {
        const [first = top, second = top, third = top] = frames.map((frame) => frame.get(text))
        return Math.min(third, top) - Math.max(first, second)
      }))
      if (drop > 2) watched.drops.push(Math.round(drop))
      frames = [...frames.slice(1), now]
      for (const table of document.querySelectorAll('[data-timeline-entry-id] table')) {
        if (table.rows.length < 3) continue
        const width = [...table.rows[0].cells].map((cell) => Math.round(cell.getBoundingClientRect().width)).join()
        if (widths.has(table) && widths.get(table) !== width) watched.columns += 1
        widths.set(table, width)
      }
      next = requestAnimationFrame(look)
    }
    look()
    window.endWatch = () => (cancelAnimationFrame(next), watched)
  })()`)
  // Stops the loop and hands over the counts. They live in the page, so a reload in between would
  // lose them.
  return () => page.evaluate('endWatch()')
}
