/*
 * Connects two test models through the settings of the real window and then talks to them. The
 * tests share one window and one folder, and each starts from what the one before has left: the
 * first connects the models, the second changes accounts and returns to the first, and the third
 * restarts the application. What the page shows is checked beside what the window's bridge
 * answers, so a list that merely looks right isn't enough.
 */
import { createTestModelProvider, TEST_MODEL } from '@quillstead/test-model-provider/server'
import type { ModelConnectionRecord, ModelProviderRow } from '@quillstead/types/model-connections'
import { expect, it, vi } from 'vitest'
import { projectionOf, startConversation } from '../../platform/agent-device/src/conversations.fixture.ts'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { everythingWritten } from '../agent-device/everything-written.ts'
import { portOver, routeOf } from '../agent-device/product-port.ts'
import { ACCOUNT, openWindow, signInByCode, signOut } from '../page/open-window.ts'
import { afterUse, forAllTests } from '../shell/end-of-use.ts'
import { temporaryFolder } from '../shell/running-application.ts'

type Window = Awaited<ReturnType<typeof openWindow>>

/**
 * Both keys begin alike, so the last test finds either of them with one search.
 */
const RIGHT_KEY = 'sk-marked-right'
const WRONG_KEY = 'sk-marked-wrong'
const BEA = "Open bea's user profile"

async function openSettings(user: Window, account = ACCOUNT) {
  await user.press(account)
  await user.press('Account settings')
  await user.press('Models & providers')
  await user.sees('Model providers')
}

/** Clicks what isn't found by the name of a button: the first such element of the provider, or of the page. */
function click({ page }: Window, selector: string, provider = '') {
  // Without a provider the place is the body, since every text includes the empty string. The
  // script travels to the page as text, so JSON.stringify puts the selector and the name into it
  // as quoted strings. It is tried again until the element is there.
  return vi.waitFor(async () => {
    const isDone = await page.evaluate(`(() => {
      const places = [...document.querySelectorAll(${JSON.stringify(provider ? 'article' : 'body')})]
      const place = places.find(({ textContent }) => textContent.includes(${JSON.stringify(provider)}))
      const element = place?.querySelector(${JSON.stringify(selector)})
      element?.click()
      return Boolean(element)
    })()`)
    expect(isDone, selector).toBe(true)
  })
}

/** Presses again, as a user would, should no list have opened beside the picker. */
function pickLastModel({ page }: Window) {
  return vi.waitFor(async () => {
    // The model is looked up before the picker is clicked, so a list that opens now is used in the
    // next try. The picker isn't clicked while it says it is expanded, as that could close it
    // again.
    const isPicked = await page.evaluate(`(() => {
      const model = document.querySelector('[role="menuitemradio"]:last-child')
      const way = document.querySelector('.model-settings [role="menuitem"]')
      if (!model && way?.getAttribute('aria-expanded') !== 'true') way?.click()
      model?.click()
      return Boolean(model)
    })()`)
    expect(isPicked).toBe(true)
  })
}

async function connectionsOf({ call }: Window) {
  const { providers } = await call<{ providers: ModelProviderRow[] }>('model_connection_list', {})
  // The list also has providers that nobody has connected. Those with a revision above 0 are kept.
  return providers.filter(({ connection_revision: revision }) => revision > 0)
}

/** Sends a message to that connection's model over the window's bridge, and answers how the run ended. */
async function ask(user: Window, { connection_id: connectionId }: ModelProviderRow) {
  const { connection } = await user.call<{ connection: ModelConnectionRecord }>('model_connection_get', {
    connectionId,
  })
  // Gives the window's bridge the shape that the conversation helpers expect, by putting the
  // prefix before each command.
  const port = portOver({ agent: (command, payload = {}) => user.call(`agent_runtime_${command}`, payload) })
  const conversation = await startConversation(port)
  // The route is named with the message, so the answer comes from this connection whatever the
  // default model is.
  await conversation.say('Hello', undefined, { model_selection: routeOf(connection) })
  return vi.waitFor(async () => {
    const [run] = (await projectionOf(port, conversation.id)).runs
    // While there is no run, or it is still going, this throws and waitFor asks again. A failed
    // run ends the waiting too, so the caller sees "failed" and not a timeout.
    expect(run?.status).toMatch(/completed|failed/)
    return run?.status
  })
}

/** Ann has signed in for the first time, and two models wait for her: one wants a key. */
const start = forAllTests(async () => {
  await prepareBuild()
  const folder = await temporaryFolder()
  const keyed = await createTestModelProvider({ format: 'anthropic', wantsKey: RIGHT_KEY })
  // Registered right after the start, so the provider is closed even if a later step of the setup
  // fails.
  afterUse(() => keyed.close())
  const open = await createTestModelProvider({ format: 'openai', wantsKey: false })
  afterUse(() => open.close())
  const user = await openWindow(folder)
  await signInByCode(user)
  return { folder, keyed, open, user }
})

it('connects models with and without a key, which answer', async () => {
  const { keyed, open, user } = start()
  await openSettings(user)

  // What is wrong is said in the dialog, which keeps what was typed.
  await user.press('Add Custom Endpoint')
  await user.press('More options')
  await user.fill('Connection name', 'Rope Walk')
  // Nothing is expected to listen on port 1 of this computer, so the validation finds nobody.
  await user.fill('Base URL', 'http://127.0.0.1:1')
  await user.press('API protocol')
  await user.press('Anthropic')
  await user.press('Save and validate')
  await user.sees('Nobody answered at this address.')
  // The dialog is still open, so just the address is replaced and the name and the protocol stay
  // as chosen.
  await user.fill('Base URL', keyed.baseUrl)
  await user.fill('API Key (optional)', WRONG_KEY)
  await user.press('Save and validate')
  await user.sees('Enter a valid API key.')
  await user.fill('API Key (optional)', RIGHT_KEY)
  await user.press('Save and validate')
  await user.sees('1 configured, ')

  await user.press('Add Custom Endpoint')
  await user.press('More options')
  // No protocol is chosen this time, so the one that the dialog begins with has to suit this
  // provider.
  await user.fill('Connection name', 'Studio')
  await user.fill('Base URL', open.baseUrl)
  await user.press('Save and validate')
  await user.sees('2 configured, ')
  await click(user, '[aria-label="Models"]', 'Studio')
  await user.sees(TEST_MODEL)
  // Relies on the list being in the order in which the connections were made.
  const [ropeWalk, studio] = await connectionsOf(user)
  for (const { connection_id: id, name, validation } of [ropeWalk!, studio!]) {
    await click(user, '[aria-haspopup="menu"]', name)
    await user.press('Test connection')
    await vi.waitFor(async () => {
      const tested = (await connectionsOf(user)).find(({ connection_id }) => connection_id === id)
      expect(tested?.validation?.status).toBe('ready')
      // Saving has validated the connection already, so "ready" alone proves nothing. The result
      // must also differ from the one read before the test was pressed.
      expect(tested?.validation).not.toEqual(validation)
    })
  }
  await click(user, '.settings-shell .model-settings-trigger')
  await pickLastModel(user)
  await user.sees('Default model updated')
  // Both are asked, although just one of them can be the default model.
  expect([await ask(user, ropeWalk!), await ask(user, studio!)]).toEqual(['completed', 'completed'])

  // A refused key doesn't take the place of one that works.
  await click(user, '[aria-haspopup="menu"]', 'Rope Walk')
  await user.press('Manage')
  await user.fill('API Key (optional)', WRONG_KEY)
  await user.press('Save and validate')
  await user.sees('Enter a valid API key.')
  await user.press('Cancel')
  // This provider wants the right key, so a completed run shows that the refused one wasn't
  // stored.
  expect(await ask(user, ropeWalk!)).toBe('completed')
})

/** The page at this very moment. What is fading away belongs to whoever closed it, and a test is faster than that. */
function contentOf({ page }: Window): Promise<string> {
  return page.evaluate(`(() => {
    const body = document.body.cloneNode(true)
    for (const leaving of body.querySelectorAll('[class*="-leave-active"]')) leaving.remove()
    return body.innerHTML
  })()`)
}

it('who signs in next sees nothing of the models that another account has connected', async () => {
  const { user } = start()
  // The settings are still open from the test before, and the trigger names the model picked
  // there.
  await user.sees(`Studio · ${TEST_MODEL}`)
  await user.press('Back to app')
  await user.sees(TEST_MODEL)

  await signOut(user)
  await signInByCode(user, 'bea@mail.test')
  // Read once, without waiting: the other account's model must not show even for a moment after
  // signing in.
  expect(await contentOf(user)).not.toContain(TEST_MODEL)
  await openSettings(user, BEA)
  await user.sees('0 configured, ')
  expect(await contentOf(user)).not.toContain('Studio')
  expect(await contentOf(user)).not.toContain(TEST_MODEL)
  // Asked over the bridge too, as the page could hide what it was nevertheless sent.
  expect(await connectionsOf(user)).toEqual([])
  await user.press('Back to app')

  await signOut(user, BEA)
  await signInByCode(user)
  await user.sees(TEST_MODEL)
  // Signing out has put the connections out of sight, not deleted them.
  expect(await connectionsOf(user)).toMatchObject([{ name: 'Rope Walk' }, { name: 'Studio' }])
})

it('the models answer also after a restart, and their keys are written down nowhere', async () => {
  const { folder, user } = start()
  // Read before quitting, as this window can't be asked afterwards. The same connections are used
  // after the restart.
  const connections = await connectionsOf(user)
  await user.hasStored()
  await user.quit()

  const later = await openWindow(folder)
  await openSettings(later)
  await later.sees('2 configured, ')
  await later.sees(`Studio · ${TEST_MODEL}`)
  // Rope Walk answers with its key although nobody has typed it again.
  for (const connection of connections) expect(await ask(later, connection)).toBe('completed')
  // The application ends first, so what it writes while closing is searched as well.
  await later.quit()
  for (const text of await everythingWritten(folder)) expect(text).not.toContain('sk-marked')
})
