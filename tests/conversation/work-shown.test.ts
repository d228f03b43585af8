/*
 * Checks in a real page how the agent's steps, changes, notes and pictures are shown, and that the
 * user's own reading and typing isn't disturbed by them. The tests script the model's turns first,
 * then send a message and wait for the page to catch up. Holds and pauses within a turn create the
 * moments at which something is unfolded, opened or typed. The helpers at the end read the page
 * through selectors and mostly poll, since the page changes on its own while the agent works.
 */
import { readFile, rm, writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { call, hold, pause, send, think, type Turn } from '@quillstead/test-model-provider/turns'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { expect, it, onTestFinished, vi } from 'vitest'
import { keyboardOf } from '../page/keyboard.ts'
import {
  beginTask,
  click,
  faultsOf,
  findNewModels,
  hears,
  isAsked,
  openChatForAll,
  reload,
  rowsOf,
  say,
  type Window,
  written,
} from './chat-window.ts'

const chat = openChatForAll({ pictures: 'whole' })

// Before the others: whoever has once called tools as they should means what they write.
it('a model that writes its thoughts and calls into the text looks like any other', async () => {
  const { user, model } = await chat()
  const args = { path: 'party.md', content: '# Summer party\n' }

  // Each run gets a task of its own and returns its rows, so that the two can be compared as a
  // whole.
  async function work(message: string, ...turns: Turn[]): Promise<string[]> {
    await beginTask(user)
    model.play(...turns)
    await say(user, message)
    await hears(user, 'It’s written.')
    return rowsOf(user)
  }

  // The call as plain text: a JSON object with name and arguments between two tags, where the
  // second run uses a real tool call.
  const written = `<tool_call>\n${JSON.stringify({ name: 'write_file', arguments: args })}\n</tool_call>`
  // Pieces of at most six characters tear the tags apart: the first two are `<tool_` and `call>`
  // with its line break. The `s` flag lets the dot match line breaks as well; without it they
  // would be missing from the pieces.
  const inText = await work(
    'Plan a party',
    ['<think>A list is', ' best.</think>\n\nI begin.\n\n', ...written.match(/.{1,6}/gs)!],
    ['<think>Done.</think>It’s written.'],
  )
  // Whoever hasn't read a file may not replace it.
  await rm(path.join((await user.call<WorkspaceRecord>('quillstead_workspace_default', {})).path, args.path))
  const usual = await work(
    'Plan a party',
    [think('A list is best.'), 'I begin.\n\n', call('write_file', args)],
    [think('Done.'), 'It’s written.'],
  )
  expect(inText).toEqual(usual)
})

it('whoever wonders what the agent has done reads it step by step, and its changes in a panel', async () => {
  const { user, model } = await chat()
  const folder = await user.call<WorkspaceRecord>('quillstead_workspace_default', {})
  // Three lines, of which the second is replaced. The search finds one match, reading gives L1–3
  // and the edit +1−1.
  await writeFile(path.join(folder.path, 'Roof plan.txt'), 'Battens\nSlate\nRidge\n')
  // `String.raw` leaves `\033` and `\n` to printf. The shell works out the 42, so that number can
  // come only from the output and not from the command shown above it.
  const command = String.raw`printf '\033[32m%s 木\n' "$((40 + 2))"`
  model.play(
    [call('search_files', { pattern: 'Slate' })],
    [call('read_file', { path: 'Roof plan.txt' })],
    [call('edit_file', { path: 'Roof plan.txt', old_text: 'Slate', new_text: 'Larch' })],
    [call('run_terminal_command', { command, description: 'Count' })],
    [call('read_file', { path: 'Walls.txt' })],
    ['All done.'],
  )
  await say(user, 'Rather larch')
  await user.press('Allow once')
  await hears(user, 'All done.')

  // One failure among the five, the missing Walls.txt, is enough for the label to speak of errors.
  await user.press('5 tool calls, Completed with errors')
  // Drops the first line of each step and joins the others with spaces, so the list compares what
  // was done and to what.
  expect((await textOf(user, '.qs-tool-item')).map((line) => line.split('\n').slice(1).join(' '))).toEqual([
    'Search files Slate · 1 match',
    'Read file Roof plan.txt · L1–3',
    'Edit file Roof plan.txt +1−1',
    `Run command ${command}`,
    'Couldn’t read file Walls.txt',
  ])
  await unfold(user)
  // Line numbers and text stand in separate places. With white space collapsed they read as one,
  // as in "2 Slate".
  const shown = (await rowsOf(user)).at(-1)!.replaceAll(/\s+/g, ' ')
  for (const part of [
    '2 Slate',
    '1 Battens 2 Slate 3 Ridge',
    '2 -Slate 2 +Larch',
    ' 42 木',
    'There is no such file or folder',
  ])
    expect(shown).toContain(part)

  // The changes open from the file's name and must still be there after a reload.
  await user.press('Roof plan.txt')
  await showsChanges(user, '- Slate', '+ Larch')
  expect(await faultsOf(user)).toEqual([])
  await reload(user)
  await showsChanges(user, '- Slate', '+ Larch')
  // Has to be queued before the press, because asking for the revert sends the model a request.
  model.play(['Slate again.'])
  await user.press('Request revert for this change set')
  await hears(user, 'Slate again.')
  expect(JSON.stringify(model.requests.at(-1))).toContain('Affected files: Roof plan.txt')
})

it('what people unfold stays so while the agent works on, and nothing moves when it ends', async () => {
  const { user, model } = await chat()
  const look = (path: string) => call('list_directory', { path })
  // The paragraphs count from 0 to 98, so "98 green bottles" is the last, and the answer is much
  // taller than the view.
  const answer = Array.from({ length: 99 }, (_, line) => `${line} green bottles`).join('\n\n')
  // The model may have had requests already, so the test counts from here.
  const before = model.requests.length
  model.play([look('.'), look('./')], [hold(), look('attic')], [answer, hold()])
  await say(user, 'What is there?')

  await user.press('2 file reading calls, Completed')
  await click(user, '01')
  await unfolded(user, '2 file reading calls', 'View folder')
  // The second request has arrived, so the model stands at the hold before its third look when it
  // is released.
  await vi.waitFor(() => expect(model.requests).toHaveLength(before + 2))
  model.release()
  await hears(user, '98 green bottles')
  // Whoever follows the answer is far from the steps.
  await unfolded(user)
  // Measured while the last turn is still held open. Once it has ended and the mark of writing is
  // gone, the lines must stand exactly where they were.
  const places = await placesOf(user)
  model.release()
  await vi.waitFor(async () => expect(await user.page.evaluate(`document.querySelector('.entry-writing')`)).toBeNull())
  expect(await placesOf(user)).toEqual(places)

  // Back at the top the group has grown from two calls to three, and both it and the step within
  // are still unfolded.
  await user.page.evaluate(`document.querySelector('.conversation-timeline__viewport').scrollTo(0, 0)`)
  await unfolded(user, '3 file reading calls', 'View folder')
})

/**
 * Sends a piece of one tool call. The pieces share index 0, so their argument strings join up; the
 * last one passes `tool_calls` as the reason to finish.
 */
const part = (piece: object, finish_reason: string | null = null) =>
  send({ id: 'answer', choices: [{ index: 0, delta: { tool_calls: [{ index: 0, ...piece }] }, finish_reason }] })

/** A note, of which the second half waits until the test has looked. */
const NOTE: Turn = [
  'Here it comes.',
  part({
    id: 'note',
    type: 'function',
    function: { name: 'artifact_note_create', arguments: '{"title": "Colours", "content": "Slate is grey.' },
  }),
  hold(),
  part({ function: { arguments: ' Moss is green."}' } }, 'tool_calls'),
]

it('whoever opens the card of a note reads along while the agent writes it', async () => {
  const { user, model } = await chat()
  model.play(NOTE, ['Done.'])
  await say(user, 'Write a note')
  await click(user, 'Colours')
  // The arguments break off inside the content here, so the panel shows a note whose JSON isn't
  // complete.
  await panelShows(user, 'Slate is grey.')
  model.release()
  await hears(user, 'Done.')
  await panelShows(user, 'Slate is grey. Moss is green.')
})

/**
 * The same name serves as the label by which the tests find the picture again.
 */
const picture = (name: string) => call('image_generation_tool', { prompt: 'A hill', name })
const file = (name: string) => call('write_file', { path: name, content: name })
const question = call('interaction_request', {
  kind: 'single_select',
  title: 'Which day?',
  options: [{ value: 'a', label: 'Monday' }],
})

/** As somebody who types fast. */
const betweenLetters = () => delay(40)

it('whoever types into a file beside the conversation loses no letter while the agent works', async () => {
  const site = await startSite()
  const { user, model } = await chat()
  const { path: folder } = await user.call<WorkspaceRecord>('quillstead_workspace_default', {})
  model.play([file('Notes.txt'), file('Plan.txt')])
  await say(user, 'Write files')
  await hears(user, 'Done.')
  // Leaves both files open in tabs. Plan.txt is then chosen again, so the editor comes back from
  // behind another tab before the typing starts.
  for (const name of ['Plan.txt', 'Notes.txt']) {
    await click(user, name)
    await panelShows(user, name, '[role=tab][aria-selected=true]')
  }
  await click(user, 'Plan.txt')
  await panelShows(user, 'Plan.txt', '[role=tab][aria-selected=true]')
  // Letters typed before the editor accepts input would be lost through the test's own haste.
  await panelShows(user, 'Plan.txt', '.cm-content[contenteditable=true]')
  // A helper, a website, a picture and a question come one after another while the typing goes on:
  // each is an occasion for the page to move the focus.
  model.play(
    [pause(500), call('delegate_wait', { name: 'Ada', objective: 'Count' })],
    ['Three.'],
    [call('browser_act', { action: 'navigate', url: site })],
    [pause(500), picture('one.png')],
    [pause(500), question],
  )
  await say(user, 'Do everything')
  // The test doesn't focus the editor again after this, so the letters arrive only as long as the
  // focus stays.
  await user.page.evaluate(`document.querySelector('.cm-content').focus()`)

  const keyboard = keyboardOf(user.page)
  let typed = ''
  let isOver = false
  // Runs beside the steps below and isn't awaited at once. A letter is added to `typed` after it
  // was pressed, and `isOver` is looked at between letters, so the last one is counted too.
  const typing = (async () => {
    for (; !isOver; typed += 'x') {
      await keyboard.type('x')
      await betweenLetters()
    }
  })()
  await user.press(`Allow all of ${new URL(site).host}`)
  await isAsked(user, 'Which day?')
  await user.press('Don’t answer')
  await hears(user, 'Done.')
  isOver = true
  // Without this wait `typed` could still lack the letter just pressed.
  await typing
  // Keeps the comparison below from passing on next to nothing.
  expect(typed.length).toBeGreaterThan(10)
  // Saving may lag behind the typing, so the file is read until it matches. The first "Plan.txt"
  // in it is the original content; what is left must be the typed letters.
  await vi.waitFor(async () => {
    const text = await readFile(path.join(folder, 'Plan.txt'), 'utf8')
    expect(text.replace('Plan.txt', '')).toBe(typed)
  })
})

it('a question waits until whoever writes the next message has paused', async () => {
  const { user, model } = await chat()
  model.play([pause(1000), question])
  await say(user, 'Ask me')
  await user.page.evaluate(`document.querySelector('.conversation-composer textarea').focus()`)
  const keyboard = keyboardOf(user.page)
  // 71 letters at 40 milliseconds take over 2.8 seconds, while the question comes after about one.
  // It therefore arrives in the middle of the sentence.
  const text = 'The next one is about the roof and its slates, and who is to bring them'
  for (const letter of text) {
    await keyboard.type(letter)
    await betweenLetters()
  }
  await isAsked(user, 'Which day?')
  await user.press('Don’t answer')
  await hears(user, 'Done.')
  // A letter that had gone to the question instead would be missing here.
  expect(await written(user)).toBe(text)
})

it('the picture that the user looks at stays when the agent makes another', async () => {
  const { user, model } = await chat()
  await findNewModels(user)
  model.play([picture('one.png'), picture('two.png')])
  await say(user, 'Two pictures')
  await hears(user, 'Done.')
  await user.press('one.png · Preview')
  await user.press('Next image')
  await panelShows(user, 'two.png', '.conversation-image-preview-panel')
  model.play([picture('three.png')])
  await say(user, 'Another picture')
  await hears(user, 'Done.')
  // Makes sure that the third picture has reached the page; otherwise the next check could pass
  // too early.
  await user.sees('three.png')
  await panelShows(user, 'two.png', '.conversation-image-preview-panel')
})

async function startSite(): Promise<string> {
  const server = createServer((_, response) => {
    response.writeHead(200, { 'content-type': 'text/html' }).end('<title>Shop</title>Hello')
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  // `close()` by itself waits for open connections, and a browser likes to keep one alive, so
  // these are ended as well.
  onTestFinished(() => {
    server.close()
    server.closeAllConnections()
  })
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/`
}

/** Waits until the panel shows that text, or what the selector finds there. */
function panelShows({ page }: Window, text: string, selector = ''): Promise<void> {
  // An empty selector leaves the panel's surface itself. If nothing is found, the text is
  // undefined, the expectation fails and the wait goes on.
  const found = `document.querySelector('.workbench-layout__surface ${selector}')`
  return vi.waitFor(async () => expect(await page.evaluate(`${found}?.innerText`)).toContain(text))
}

function showsChanges(user: Window, ...lines: string[]): Promise<void> {
  // One selector for both kinds gives the lines in the order of the page. They are compared as a
  // whole, so a further changed line would fail.
  const changed = ['added', 'removed'].map((kind) => `.diff-surface [data-line-kind=${kind}] > code`).join()
  return vi.waitFor(async () => expect(await textOf(user, changed)).toEqual(lines))
}

function textOf({ page }: Window, selector: string): Promise<string[]> {
  // `JSON.stringify` puts quotes around the selector and escapes those inside it, so it can stand
  // in the script.
  return page.evaluate(`[...document.querySelectorAll(${JSON.stringify(selector)})].map(({ innerText }) => innerText)`)
}

/** Opens every step, and the steps in those. */
function unfold({ page }: Window): Promise<void> {
  return vi.waitFor(async () => {
    // Counts the folded steps before clicking them. A round that finds none ends the wait, so
    // steps that appear inside others are opened in a later round.
    const left = await page.evaluate(`(() => {
      const folded = [...document.querySelectorAll(".conversation-timeline .step-line > button[aria-expanded='false']")]
      folded.forEach((step) => step.click())
      return folded.length
    })()`)
    expect(left).toBe(0)
  })
}

function unfolded({ page }: Window, ...names: string[]): Promise<void> {
  return vi.waitFor(async () => {
    const steps = await page.evaluate<string[]>(
      `[...document.querySelectorAll('.step-line > [aria-expanded=true]')].map(({ innerText }) => innerText)`,
    )
    // Takes off the number in front: "01" and a line break before "View folder" leave "View
    // folder". Without names this waits until no step is unfolded.
    expect(steps.map((text) => text.replace(/^\d+\n/, ''))).toEqual(names)
  })
}

/** Where the lines in view stand, once the view has followed them to the end. */
function placesOf({ page }: Window): Promise<number[]> {
  return vi.waitFor(async () => {
    // `left` is the distance to the end of the conversation. Up to 1 pixel is allowed, since
    // scroll positions may be fractions.
    const [left, places] = await page.evaluate<[number, number[]]>(`(() => {
      const { scrollHeight, scrollTop, clientHeight } = document.querySelector('.conversation-timeline__viewport')
      const lines = [...document.querySelectorAll('.timeline-entry__body p')].slice(-9)
      return [scrollHeight - scrollTop - clientHeight, lines.map((line) => line.getBoundingClientRect().top)]
    })()`)
    expect(left).toBeLessThanOrEqual(1)
    return places
  })
}
