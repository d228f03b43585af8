/*
 * Checks that an agent at work does not disturb the user: letters typed into a file, a
 * half-written message and an opened picture all have to survive. The tests share one chat setup,
 * whose model answers come from work. It picks a job by the words of the latest user message and
 * goes one step further with each assistant message since then. So the text a test passes to say
 * decides what the agent does.
 */
import { readFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { call, pause, type ReceivedRequest, type Turn } from '@quillstead/test-model-provider/turns'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { expect, onTestFinished, test, vi } from 'vitest'
import { keyboardOf } from '../page/keyboard.ts'
import { click, hears, isAsked, openChatForAll, reload, say, type Window, written } from './chat-window.ts'

/**
 * Empty until the first test starts its server. The jobs are functions for this reason: the
 * address is read when a step is needed, not when the table is built.
 */
let site = ''
const picture = (name: string) => call('image_generation_tool', { prompt: 'A hill', name })
const file = (name: string) => call('write_file', { path: name, content: name })
const question = { kind: 'single_select', title: 'Which day?', options: [{ value: 'a', label: 'Monday' }] }

/** What the agent does, one call after another, by what it was asked for. */
const JOBS: Record<string, () => Turn[]> = {
  'Write files': () => [[file('Notes.txt'), file('Plan.txt')]],
  'Do everything': () => [
    [pause(500), call('delegate_wait', { name: 'Ada', objective: 'Count' })],
    [call('browser_act', { action: 'navigate', url: site })],
    [pause(500), picture('one.png')],
    [pause(500), call('interaction_request', question)],
  ],
  'Ask me': () => [[pause(1000), call('interaction_request', question)]],
  'Two pictures': () => [[picture('one.png'), picture('two.png')]],
  'Another picture': () => [[picture('three.png')]],
}

function work({ body: { messages } }: ReceivedRequest): Turn {
  // Expects at least one user message. The content is turned into JSON so that the search for a
  // job name works on plain text and on structured parts alike.
  const last = messages.findLastIndex(({ role }) => role === 'user')
  const task = JSON.stringify(messages[last]!.content)
  const steps = Object.entries(JOBS).find(([name]) => task.includes(name))?.[1]() ?? []
  // For "Do everything", no assistant message since the request gives step 0, one gives the
  // browser call, and three give the question. With four the index is past the end, so the answer
  // is "Done." and the turn finishes. A request that matches no job gets "Done." at once.
  return steps[messages.slice(last).filter(({ role }) => role === 'assistant').length] ?? ['Done.']
}

const chat = openChatForAll({ turns: work, pictures: 'whole' })

test('whoever types into a file beside the conversation loses no letter while the agent works', async () => {
  site = await startSite()
  const { user } = await chat()
  const { path: folder } = await user.call<WorkspaceRecord>('quillstead_workspace_default', {})
  await say(user, 'Write files')
  await hears(user, 'Done.')
  for (const name of ['Plan.txt', 'Notes.txt']) {
    await click(user, name)
    await shows(user, '[role=tab][aria-selected=true]', name)
  }
  // Both files have been opened by now, with Notes.txt in front, so this goes back to a tab that
  // already exists.
  await click(user, 'Plan.txt')
  await shows(user, '[role=tab][aria-selected=true]', 'Plan.txt')
  // Each file contains its own name, so this text shows that the editor has loaded the right file
  // before any typing.
  await shows(user, '.cm-content[contenteditable=true]', 'Plan.txt')
  await say(user, 'Do everything')
  // Focus is set after the message is sent, since the letters must go to the file from here on.
  await user.page.evaluate(`document.querySelector('.cm-content').focus()`)

  const keyboard = keyboardOf(user.page)
  let typed = ''
  let isOver = false
  const typing = (async () => {
    // A letter is added to typed only once its key press has resolved. The update also runs after
    // the last press, so awaiting typing leaves typed equal to what was sent.
    for (; !isOver; typed += 'x') await keyboard.type('x')
  })()
  await user.press(`Allow all of ${new URL(site).host}`)
  await isAsked(user, 'Which day?')
  await user.press('Don’t answer')
  await hears(user, 'Done.')
  isOver = true
  await typing
  // Guards against a run in which hardly anything was typed and the comparison would prove little.
  expect(typed.length).toBeGreaterThan(10)
  await vi.waitFor(async () => {
    const text = await readFile(path.join(folder, 'Plan.txt'), 'utf8')
    // Saving may lag behind the typing, hence the polling. Taking out the original content leaves
    // just the typed letters, whether they went before or after it.
    expect(text.replace('Plan.txt', '')).toBe(typed)
  })
})

test('a question waits until whoever writes the next message has paused', async () => {
  const { user } = await chat()
  await say(user, 'Ask me')
  await user.page.evaluate(`document.querySelector('.conversation-composer textarea').focus()`)
  const keyboard = keyboardOf(user.page)
  const text = 'The next one is about the roof and its slates, and who is to bring them'
  // 71 characters with 40 ms after each make about 2.8 seconds of typing. If the question took the
  // focus in that time, letters would be missing from the draft compared at the end.
  for (const letter of text) {
    await keyboard.type(letter)
    await new Promise((resolve) => setTimeout(resolve, 40))
  }
  await isAsked(user, 'Which day?')
  await user.press('Don’t answer')
  await hears(user, 'Done.')
  expect(await written(user)).toBe(text)
})

test('the picture that the user looks at stays when the agent makes another', async () => {
  const { user } = await chat()
  await validateConnection(user)
  await say(user, 'Two pictures')
  await hears(user, 'Done.')
  await user.press('one.png · Preview')
  await user.press('Next image')
  await shows(user, '.conversation-image-preview-panel', 'two.png')
  await say(user, 'Another picture')
  await hears(user, 'Done.')
  // The new picture has to be there first; otherwise the next check could pass before anything had
  // a chance to replace two.png.
  await user.sees('three.png')
  await shows(user, '.conversation-image-preview-panel', 'two.png')
})

async function startSite(): Promise<string> {
  const server = createServer((_, response) => {
    response.writeHead(200, { 'content-type': 'text/html' }).end('<title>Shop</title>Hello')
  })
  // Port 0 lets the system choose a free port, which is known only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => {
    server.close()
    // Closing the server only stops new connections; the browser may hold some open, and these are
    // ended here.
    server.closeAllConnections()
  })
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/`
}

/** Waits until the panel shows that text there. */
function shows({ page }: Window, selector: string, text: string): Promise<void> {
  // The selector is placed between single quotes, so it may contain none itself. A missing element
  // gives undefined, which fails the expectation and is tried again.
  const found = `document.querySelector('.workbench-layout__surface ${selector}')`
  return vi.waitFor(async () => expect(await page.evaluate(`${found}?.innerText`)).toContain(text))
}

/** Then its models make pictures, too. */
async function validateConnection(user: Window): Promise<void> {
  const { providers } = await user.call<{ providers: { connection_id: string; connection_revision: number }[] }>(
    'model_connection_list',
    {},
  )
  const { connection_id } = providers.find(({ connection_revision: revision }) => revision > 0)!
  await user.call('model_connection_validate', { connection_id })
  await reload(user)
  await user.sees('New task')
}
