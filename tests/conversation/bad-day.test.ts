/*
 * Leads one conversation through a run of failures: a key that is refused, a connection that
 * vanishes, and a message taken back. Two providers take part, so the user can move to the second
 * when the first is gone. After each failure the test uses the way out that the window offers and
 * checks that the earlier rows still stand in their order.
 */
import { createTestModelProvider } from '@quillstead/test-model-provider/server'
import { refuse } from '@quillstead/test-model-provider/turns'
import type { ModelProviderRow } from '@quillstead/types/model-connections'
import { beforeAll, expect, it, onTestFinished, vi } from 'vitest'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { temporaryFolder } from '../shell/running-application.ts'
import { beginTask, click, hears, openChat, pressIn, rowsOf, say, written, type Window } from './chat-window.ts'

beforeAll(prepareBuild)

it('a bad day loses no word, and says what would help', async () => {
  const { user, model: studio } = await openChat(await temporaryFolder())
  const ropeWalk = await createTestModelProvider({ format: 'anthropic' })
  onTestFinished(ropeWalk.close)
  await connect(user, 'Rope Walk', ropeWalk.baseUrl, 'sk-old')
  const refusal = [refuse(401, 'This key has expired')]
  ropeWalk.play(refusal, refusal)
  await say(user, 'What for the roof?')
  await hears(user, 'This key has expired')

  await user.press('Enter the key')
  await user.press('Replace API key')
  await user.fill('API Key (optional)', 'sk-new')
  await user.press('Save and validate')
  // The settings are left only when the form for the key has gone from the page.
  await vi.waitFor(async () => expect(await textOf(user)).not.toContain('API Key (optional)'))
  await user.press('Back to app')
  // Turns are used in the order of the requests: larch for the new question, slate for the retry.
  // The slate still has to appear under the first question, although it came last.
  ropeWalk.play(['Larch.'], ['Slate.'])
  await say(user, 'And the walls?')
  await hears(user, 'Larch.')
  await pressIn(user, 'This key has expired', 'Retry')
  const answered = ['What for the roof?', 'Slate.', 'And the walls?', 'Larch.']
  await vi.waitFor(async () => expect(await rowsOf(user)).toEqual(answered))

  // Ended in another window, just now.
  const { providers } = await user.call<{ providers: ModelProviderRow[] }>('model_connection_list', {})
  const { connection_id: connectionId } = providers.find(({ name }) => name === 'Rope Walk')!
  // Deleted by a direct call and not through the settings, so the composer still has the lost
  // connection as its choice when the next message is sent.
  await user.call('model_connection_delete', { connectionId })
  await say(user, 'In red?')
  await user.sees('Send failed')
  studio.play(['In red.'])
  await user.press('More send options')
  await chooseModel(user, 'Studio')
  // The retry sends the failed message again, now to the other provider, without the words being
  // typed anew.
  await user.press('Send failed · Retry')
  await hears(user, 'In red.')

  await beginTask(user)
  // Waits for the empty task first. Otherwise the old rows, still on the page, could pass for the
  // conversation opened again.
  await vi.waitFor(async () => expect(await rowsOf(user)).toEqual([]))
  await click(user, 'What for the roof?')
  await hears(user, 'In red.')
  await pressIn(user, 'In red?', 'Recall to composer')
  await user.press('Take back')
  await vi.waitFor(async () => expect(await written(user)).toBe('In red?'))
  // Only the last question and its answer go, and the four rows before them stay.
  await vi.waitFor(async () => expect(await rowsOf(user)).toEqual(answered))
  await user.quit()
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
  // The count includes the connection that was there before, so this helper fits a window that has
  // exactly one.
  await user.sees('2 configured, ')
  await user.page.evaluate(`document.querySelector('.settings-shell .model-settings-trigger').click()`)
  await chooseModel(user, name)
  await user.sees('Default model updated')
  await user.press('Back to app')
}

/** Of that connection, in the menu that is open. */
async function chooseModel({ page }: Window, connection: string): Promise<void> {
  // The first pass may do no more than unfold the list of models, and a later one finds the model
  // in it. The list is clicked only while it is folded, since another click could close it again.
  await vi.waitFor(async () => {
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
