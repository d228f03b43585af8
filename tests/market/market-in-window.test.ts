/*
 * Drives the built application in a visible window through a whole story: one user adds two MCP
 * servers and two skills, a scripted model uses them in conversation, and then another user signs
 * in and must find none of them. The steps build on each other, so their order matters. A marked
 * key is put into both server configurations at the start, and at the end everything written to
 * disk and every request to the model is searched for it.
 */
import { writeFile } from 'node:fs/promises'
import path from 'node:path'
import { packSkill } from '@quillstead/skill-package/skill-archive'
import { call, type ReceivedRequest, type Turn } from '@quillstead/test-model-provider/turns'
import { beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { everythingWritten } from '../agent-device/everything-written.ts'
import { beginTask, click, hears, openChat, say, type Window } from '../conversation/chat-window.ts'
import { chooseFileIn } from '../page/file-chooser.ts'
import { keyboardOf } from '../page/keyboard.ts'
import { signInByCode, signOut } from '../page/open-window.ts'
import { temporaryFolder } from '../shell/running-application.ts'
import { openVirtualDisplay } from '../window-host/virtual-display.ts'
import { skillText } from './device-skills.ts'
import { EXAMPLE_SERVER, startExampleServer } from './example-server.ts'

beforeAll(prepareBuild)

/**
 * It goes in once as a program argument and once in an address, the two places where a user might
 * put a key.
 */
const KEY = 'sk-marked-0123456789'

test('the agent is given tools and skills by one user, and the next one sees nothing of them', async ({ skip }) => {
  // Without one nobody can choose a file.
  const display = await openVirtualDisplay(onTestFinished, '1440x960')
  if (!display) return skip('Xvfb is missing')
  // Set before the application starts, so that it draws on the virtual display. The Wayland name
  // is emptied so that the desktop of whoever runs the test isn't used instead.
  vi.stubEnv('DISPLAY', display)
  vi.stubEnv('WAYLAND_DISPLAY', '')
  onTestFinished(() => void vi.unstubAllEnvs())
  const folder = await temporaryFolder()
  const { user, model } = await openChat(folder, { turns: follower() }, { headless: false })
  const { press } = keyboardOf(user.page)

  await click(user, 'Skill Market')
  await user.press('MCP Services')
  await addServer(
    user,
    'By program',
    async () => {
      await user.press('Transport')
      await user.press('stdio')
      await user.fill('Launch command', process.execPath)
      // One argument per line: the program's path, its transport and the marked key.
      await user.fill('Command arguments', `${EXAMPLE_SERVER}\nstdio\n${KEY}`)
    },
    ['echo', 'get-tiny-image'],
  )
  const address = await startExampleServer(onTestFinished)
  await addServer(user, 'By address', () => user.fill('Server URL', `${address}?key=${KEY}`))

  await user.press('Skills')
  await user.press('Import local skill')
  // The file is named before the button that asks for it is pressed.
  await chooseFileIn(user.page, await packedSkill(folder))
  await user.press('Choose skill archive')
  await user.sees('tides.zip')
  await user.press('Category (optional)')
  await user.press('Everyday work')
  await user.press('Import')
  await user.sees('Knows all about tides')
  // The skill was imported under "Everyday work", so another category must be empty and its own
  // must show it again.
  await click(user, 'Money')
  await user.sees('No skills')
  await click(user, 'Everyday work')
  await user.sees('Knows all about tides')
  await user.press('Add to current teammate')
  await user.press('Public skills')
  await user.fill('Search skills', 'contract')
  await press('Enter')
  await click(user, 'Read a contract')
  await user.press('Add to current teammate')
  await user.sees('Added')

  await beginTask(user)
  await click(user, 'Permission')
  await click(user, 'Request approval')
  // The space in each service name has become a hyphen in the name by which the model calls it:
  // "By program" is reached as mcp__By-program__echo.
  for (const server of ['By-program', 'By-address']) {
    await say(user, `Use the echo of ${server}`)
    // Under "Request approval" the tool's call waits for this press, and the echo can only be
    // heard afterwards.
    await user.press('Allow once')
    await hears(user, `It says: Echo: Ahoy ${server}`)
  }
  await say(user, 'Use the picture of By-program')
  await user.press('Allow once')
  // naturalWidth is above 0 only once the picture has been decoded. While there is no such element
  // the comparison is with undefined and gives false, so the wait goes on.
  const isDrawn = `document.querySelector('.timeline-entry__artifact-images img')?.naturalWidth > 0`
  await vi.waitFor(async () => expect(await user.page.evaluate(isDrawn)).toBe(true))

  await beginTask(user)
  // Part of the name is enough to find the skill, and Enter takes it into the question.
  await user.fill('Task request', '@tid')
  await user.sees('Knows all about tides')
  await press('Enter')
  await say(user, 'When is high water?')
  // This allows the skill's script, which the model starts in the terminal. Its output comes back
  // as the tool's result, and the model repeats it.
  await user.press('Allow once')
  await hears(user, 'It says: High at noon')
  // For a moment after a question has given way to the field, Enter is refused: nobody can mean it so soon.
  await user.fill('Task request', '@contract')
  await click(user, 'Read a contract')
  await say(user, 'Can I sign this?')
  await hears(user, 'Done.')
  // The model's "Done." would also come without the skill, so the request itself has to show that
  // the skill was named.
  expect(JSON.stringify(model.requests.at(-1)!.body)).toContain('follow the skill read-contract@1')

  await signOut(user)
  await signInByCode(user, 'bob@mail.test')
  await click(user, 'Skill Market')
  await user.press('MCP Services')
  await user.sees('No MCP services yet')
  await user.press('Skills')
  await user.press('My skills')
  // Waits until the list is drawn. Otherwise the next check could pass on a page that is still
  // empty.
  await user.sees('Built-in skill')
  expect(await user.page.evaluate('document.body.innerText')).not.toMatch(/tides|Read a contract/)

  const everything = [...(await everythingWritten(folder)), JSON.stringify(model.requests)]
  // Proves that the search reads the conversation at all. Without it, an empty collection would
  // pass the check for the key.
  expect(everything.some((text) => text.includes('Ahoy'))).toBe(true)
  for (const text of everything) expect(text).not.toContain(KEY)
  await user.quit()
})

/** A model that does what it is told, by the tools and skills that it is given. */
function follower() {
  // Keeps no state: the last message alone decides the next turn. For the tides skill that makes
  // three steps: the question leads to skills_view, the folder in its result leads to the terminal
  // command, and the command's output is said aloud.
  return ({ body: { messages } }: ReceivedRequest): Turn => {
    const { role, content } = messages.at(-1)!
    const told = typeof content === 'string' ? content : JSON.stringify(content)
    const skillFolder = /"folder":\s*"([^"]+)"/.exec(told)?.[1]
    if (role === 'tool' && skillFolder) {
      // Both paths are quoted, as either may contain spaces.
      const command = `"${process.execPath}" "${skillFolder}/scripts/tide.mjs"`
      return [call('run_terminal_command', { command, description: '' })]
    }
    // Comes before the orders below, so a tool's result that repeats an order isn't carried out as
    // a new one.
    if (role === 'tool') return [`It says: ${told}`]
    // Matches a line of its own, so the order is also found when the message carries more text
    // around it.
    const server = /^Use the echo of (.+)$/m.exec(told)?.[1]
    if (server) return [call(`mcp__${server}__echo`, { message: `Ahoy ${server}` })]
    if (told.includes('Use the picture')) return [call('mcp__By-program__get-tiny-image')]
    // Asks for both the reference and the last sentence of SKILL.md, so the skill is used only if
    // its text has reached the model too.
    const isSkilled = told.includes('follow the skill tides@1') && told.includes('Read everything first.')
    return isSkilled ? [call('skills_view', { skill_ref: 'tides@1' })] : ['Done.']
  }
}

/**
 * `describe` fills in what differs between the transports. The form must be open by then, and it
 * is saved afterwards.
 */
async function addServer(user: Window, name: string, describe: () => Promise<void>, tools = ['echo']): Promise<void> {
  await user.press('+ Custom connection')
  await user.fill('Service name', name)
  await describe()
  await user.press('Save and connect')
  // A new service starts with no tool allowed.
  await user.sees('Enabled 0 / ')
  for (const [index, tool] of tools.entries()) {
    await user.press(`Allow ${tool}`)
    // Waits for the count after each press, so the next tool is switched only once this one
    // counts: 1 after the first, 2 after the second.
    await user.sees(`Enabled ${index + 1} / `)
  }
  await user.press('Back to Skill Market')
}

/**
 * The script prints the sentence that the test later hears from the model, so hearing it shows
 * that the file was unpacked and run.
 */
async function packedSkill(folder: string): Promise<string> {
  const files = { 'SKILL.md': skillText('tides'), 'scripts/tide.mjs': 'console.log("High at noon")' }
  const entries = Object.entries(files).map(([file, text]) => [file, new Uint8Array(Buffer.from(text))] as const)
  const archive = path.join(folder, 'tides.zip')
  await writeFile(archive, packSkill(new Map(entries)))
  return archive
}
