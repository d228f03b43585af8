/*
 * Three tests drive one application window as its users would, from a start without any model to
 * two accounts taking turns. They share the window and the keyless provider that firstUse sets up,
 * and they depend on their order: the first signs in and adds the unnamed connection, which the
 * later ones pick in the model menu. The second adds a connection of its own that refuses, answers
 * and is then deleted. The helpers at the end walk through settings and menu, while the tests
 * compare what the page shows.
 */
import { createTestModelProvider } from '@quillstead/test-model-provider/server'
import { refuse } from '@quillstead/test-model-provider/turns'
import type { ModelProviderRow } from '@quillstead/types/model-connections'
import { expect, it, onTestFinished, vi } from 'vitest'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { openWindow, signInByCode, signOut } from '../page/open-window.ts'
import { afterUse, forAllTests } from '../shell/end-of-use.ts'
import { temporaryFolder } from '../shell/running-application.ts'
import { beginTask, click, hears, pressIn, rowsOf, say, type Window, written } from './chat-window.ts'

/** A connection to which nobody has given a name. */
const UNNAMED = 'Custom Endpoint'

/** Nobody has used the application before. */
const firstUse = forAllTests(async () => {
  await prepareBuild()
  const studio = await createTestModelProvider({ format: 'openai', wantsKey: false })
  afterUse(studio.close)
  const user = await openWindow(await temporaryFolder())
  afterUse(user.quit)
  return { user, studio }
})

it('whoever has no model yet learns how to get one, and keeps what they have written', async () => {
  const { user, studio } = firstUse()
  await signInByCode(user)
  // Written before there is a model and never filled in again, so the last check of this test
  // finds these words only if they outlast the whole detour.
  await user.fill('Task request', 'Good morning')
  await user.sees('Your assistant needs a model to think with.')
  await user.press('Connect a model')
  await user.press('Add Custom Endpoint')
  await user.fill('Base URL', studio.baseUrl)
  await user.press('Save and validate')
  // That leads back to the message.
  const isWriting = `document.activeElement.ariaLabel === 'Task request' && !document.querySelector('[role=dialog]')`
  // Both must hold at once: the dialog is gone and the cursor is back in the message field.
  await vi.waitFor(async () => expect(await user.page.evaluate(isWriting)).toBe(true))
  studio.play(['Hello Ann.'])
  await user.press('Send')
  await hears(user, 'Hello Ann.')
  expect((await rowsOf(user))[0]).toContain('Good morning')
})

it('a bad day loses no word, and says what would help', async () => {
  const { user, studio } = firstUse()
  await beginTask(user)
  const ropeWalk = await createTestModelProvider({ format: 'anthropic' })
  // Ends with this test, unlike studio, which the next test still needs.
  onTestFinished(ropeWalk.close)
  await connect(user, 'Rope Walk', ropeWalk.baseUrl, 'sk-old')
  const refusal = [refuse(401, 'This key has expired')]
  // The same refusal is lined up twice, so that a second request before the key is replaced is
  // refused as well.
  ropeWalk.play(refusal, refusal)
  await say(user, 'What for the roof?')
  await hears(user, 'This key has expired')

  await user.press('Enter the key')
  await user.press('Replace API key')
  await user.fill('API Key (optional)', 'sk-new')
  await user.press('Save and validate')
  // The label of the field is in the visible text as long as the form is open, so its absence
  // tells that saving is through.
  await vi.waitFor(async () => expect(await textOf(user)).not.toContain('API Key (optional)'))
  await user.press('Back to app')
  // Answers go out in the order of the requests: the new question about the walls gets Larch, and
  // the later retry about the roof gets Slate.
  ropeWalk.play(['Larch.'], ['Slate.'])
  await say(user, 'And the walls?')
  await hears(user, 'Larch.')
  await pressIn(user, 'This key has expired', 'Retry')
  // The order is that of the questions, not of the answers: Slate came last but stands second,
  // where the refusal was.
  const answered = ['What for the roof?', 'Slate.', 'And the walls?', 'Larch.']
  await vi.waitFor(async () => expect(await rowsOf(user)).toEqual(answered))

  // Ended in another window, just now.
  const { providers } = await user.call<{ providers: ModelProviderRow[] }>('model_connection_list', {})
  const { connection_id: connectionId } = providers.find(({ name }) => name === 'Rope Walk')!
  // Deleted by a call and not through the settings page, so the conversation still points to this
  // connection when the next message goes out.
  await user.call('model_connection_delete', { connectionId })
  await say(user, 'In red?')
  await user.sees('Send failed')
  // From here the other provider has to answer, because the retry goes to the unnamed connection.
  studio.play(['In red.'])
  await user.press('More send options')
  await chooseModel(user, UNNAMED)
  await user.press('Send failed · Retry')
  await hears(user, 'In red.')

  await beginTask(user)
  // The rows must be gone first. Otherwise the old page could satisfy the wait for 'In red.'
  // before the conversation has been opened again.
  await vi.waitFor(async () => expect(await rowsOf(user)).toEqual([]))
  await click(user, 'What for the roof?')
  await hears(user, 'In red.')
  await pressIn(user, 'In red?', 'Recall to composer')
  await user.press('Take back')
  await vi.waitFor(async () => expect(await written(user)).toBe('In red?'))
  // Taking the question back removes its answer too, which leaves the four rows from before.
  await vi.waitFor(async () => expect(await rowsOf(user)).toEqual(answered))
})

it('nobody sees what another account has said, or was about to say', async () => {
  const { user } = firstUse()
  await beginTask(user)
  await click(user, 'Model and reasoning settings')
  await chooseModel(user, UNNAMED)
  await say(user, 'Ann asks')
  await hears(user, 'Done.')
  const { providers } = await user.call<{ providers: ModelProviderRow[] }>('model_connection_list', {})
  const { connection_id: connectionId } = providers.find(({ connection_revision: revision }) => revision > 0)!
  await user.call('model_connection_delete', { connectionId })
  await say(user, 'Ann tries')
  await user.sees('Send failed')
  // The third kind of text: 'Ann asks' was answered, 'Ann tries' failed and this is never sent.
  // All begin with 'Ann ', so one search covers them.
  await user.fill('Task request', 'Ann thinks')
  const address = await user.page.evaluate<string>('location.pathname')

  await signOut(user)
  await signInByCode(user, 'bea@mail.test')
  // The markup and not the visible text, so that words in hidden elements or attributes are found
  // too.
  const seen = () => user.page.evaluate<string>('document.body.innerHTML')
  // Waits until the empty list is there, since a page that is still loading would pass the next
  // check without proving anything.
  await user.sees('Appears after you send your first request')
  expect(await seen()).not.toContain('Ann ')
  // The other account goes straight to the address of the conversation, without a link that leads
  // there.
  await user.page.evaluate(`location.assign(${JSON.stringify(address)})`)
  await user.sees('Conversation failed to load')
  expect(await seen()).not.toContain('Ann ')

  await signOut(user, "Open bea's user profile")
  await signInByCode(user)
  await click(user, 'Ann asks')
  // The three rows are 'Ann asks', its answer and 'Ann tries', so the failed message is kept
  // across both sign-outs.
  await vi.waitFor(async () => expect(await rowsOf(user)).toHaveLength(3))
  expect((await rowsOf(user)).at(-1)).toContain('Ann tries')
})

/** With a key, and as the model of new conversations. */
async function connect(user: Window, name: string, address: string, key: string): Promise<void> {
  await user.press("Open ann's user profile")
  await user.press('Account settings')
  await user.press('Models & providers')
  await user.press('Add Custom Endpoint')
  await user.press('More options')
  await user.fill('Connection name', name)
  await user.fill('Base URL', address)
  await user.press('API protocol')
  await user.press('Anthropic')
  await user.fill('API Key (optional)', key)
  await user.press('Save and validate')
  // Counts the unnamed connection of the first test as well, so this helper works only when
  // exactly one is there already.
  await user.sees('2 configured, ')
  await user.page.evaluate(`document.querySelector('.settings-shell .model-settings-trigger').click()`)
  await chooseModel(user, name)
  await user.sees('Default model updated')
  await user.press('Back to app')
}

/** Of that connection, in the menu that is open. */
async function chooseModel({ page }: Window, connection: string): Promise<void> {
  await vi.waitFor(async () => {
    // Each try opens the list of models if it is folded, then clicks the first entry that contains
    // the name. While there is no such entry it answers false and waitFor tries again.
    const isChosen = await page.evaluate(`(() => {
      const way = document.querySelector('.model-settings [role="menuitem"]')
      if (way?.getAttribute('aria-expanded') === 'false') way.click()
      const models = [...document.querySelectorAll('[role="menuitemradio"]')]
      const model = models.find(({ innerText }) => innerText.includes(${JSON.stringify(connection)}))
      model?.click()
      return Boolean(model)
    })()`)
    expect(isChosen).toBe(true)
  })
}

function textOf({ page }: Window): Promise<string> {
  return page.evaluate('document.body.innerText')
}
