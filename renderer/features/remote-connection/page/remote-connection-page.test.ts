/*
 * Mounts the whole page over a scripted runtime and checks it as the user meets it: by its
 * buttons, its texts, the marks on its fields and what is sent in the end. Each test opens a page
 * of its own with `openPage` and can change the runtime's answers first, because the page loads
 * them on mounting. Texts are compared in English, so the locale is set before the first test.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { beforeAll, expect, test } from 'vitest'
import { h } from 'vue'
import { setInterfaceLocale } from '../../../shell/text/i18n.ts'
import { translate } from '../../../shell/text/translate.ts'
import { accountThatIs, scriptedPage } from '../controller/scripted-page.fixture.ts'
import type { RemoteAccountItem, RemotePairingItem } from '../runtime/page-runtime-types.ts'
import RemoteConnectionPage from './RemoteConnectionPage.vue'

beforeAll(() => setInterfaceLocale('en-US'))

async function openPage(change: (runtime: ReturnType<typeof scriptedPage>['runtime']) => void = () => {}) {
  const { runtime, client, owner } = scriptedPage()
  // Has to come before `mount`, or the page would already have asked for the old answers.
  change(runtime)
  // The app's own `translate` takes precedence over what the scripted client brings, so that the
  // tests see the words the user sees.
  const props = { runtime, client: { ...client, translate }, owner, initialProviderId: '' }
  const page = mount(() => h(RemoteConnectionPage, props))
  await flushPromises()
  return { page, runtime }
}

/**
 * Taken as the fixture gives it, this account stands for the case in which nobody knows where it
 * lives. The two copies below say so outright, with `true` and `false`.
 */
const elsewhere = accountThatIs('connected')
const here = { ...elsewhere, placement: { ...elsewhere.placement!, isCurrentRuntime: true } }
const moved = { ...elsewhere, placement: { ...elsewhere.placement!, isCurrentRuntime: false } }

// Taking over is offered only where `isCurrentRuntime` is `false`, not where it is missing. The
// first and the fourth account differ in status alone: pausing turns Pause into Resume and removes
// the note on conversations.
test.for<[string, RemoteAccountItem, string[], boolean]>([
  ['is connected here', here, ['Pause', 'Revoke', 'Report credential leak'], true],
  ['lives elsewhere', moved, ['Take over here', 'Pause', 'Revoke', 'Report credential leak'], false],
  ['may live here or not', elsewhere, ['Pause', 'Revoke', 'Report credential leak'], false],
  ['rests', { ...here, status: 'paused' }, ['Resume', 'Revoke', 'Report credential leak'], false],
  ['has been revoked', { ...here, status: 'revoked' }, [], false],
])('an account that %s can be changed in its own ways', async ([, account, buttons, tellsOfConversations]) => {
  const { page } = await openPage((runtime) => runtime.loadAccounts.mockResolvedValue([account]))
  const card = page.get('.channel-account')
  expect(card.findAll('button').map((button) => button.text())).toEqual(buttons)
  expect(card.text().includes('Automatic conversations')).toBe(tellsOfConversations)
})

test('what is wrong with an account stands below it, in words', async () => {
  const { placement } = here
  const refused = { ...here, placement: { ...placement, safeError: 'The secret has changed.' } }
  // The second account has both troubles, yet shows one text: the runtime issue goes before the
  // placement's error.
  const { page } = await openPage((runtime) =>
    runtime.loadAccounts.mockResolvedValue([refused, { ...refused, accountId: '2', runtimeIssue: 'stopped' }]),
  )
  const troubles = page.findAll('.channel-account [role=status]').map((trouble) => trouble.text())
  expect(troubles).toEqual(['The secret has changed.', 'The local connection service has stopped.'])
  // In the list of platforms, too.
  expect(page.get('.platform-list__platform').text()).toContain('Connection degraded')
})

test('whoever waits is let in by what they are known by, with a name or without', async () => {
  const { page, runtime } = await openPage(({ loadPairings }) => {
    // Fetched before it is replaced; looked up later, it would be the new function, which would
    // then call itself without end.
    const original = loadPairings.getMockImplementation()!
    loadPairings.mockImplementation(async (platform) => {
      const [known] = (await original(platform)).pending
      // The identity still has an id, `2`, but both codes, the name and the user id are empty.
      // That is too little to be let in by, so the button is disabled.
      const unknown: RemotePairingItem = { ...known!, identity_id: '2', code: '', pairing_code: '' }
      return { pending: [known!, { ...unknown, user_name: '', user_id: '' }] }
    })
  })
  const [known, unknown] = page.findAll('.pending-sender')
  // A single letter stands before the name, hence the double U, and `--` fills the place of the
  // missing code.
  expect(unknown!.text()).toMatch(/^UUnknown user.*--/)
  expect(unknown!.get('button').attributes('disabled')).toBeDefined()
  await known!.get('button').trigger('click')
  expect(runtime.approvePairing).toHaveBeenCalledWith('feishu', 'identity-1')
})

test('nothing is sent before all that is needed has been entered', async () => {
  const { page, runtime } = await openPage()
  // Tells whether the form shows an alert after submitting. Saving and drawing are asynchronous,
  // so both must settle before looking.
  const save = async () => {
    await page.get('form').trigger('submit')
    await flushPromises()
    return page.find('form [role=alert]').exists()
  }
  expect(await save()).toBe(true)
  // Two fields and not three: the domain begins with a value from the schema, which is also why
  // `Feishu` is sent below without having been entered.
  expect(page.findAll('form [aria-invalid=true]')).toHaveLength(2)
  const [appId, secret] = page.findAll('form input')
  await appId!.setValue('cli_9f2c41a07b88d3e5')
  await secret!.setValue('secret')
  expect(await save()).toBe(false)
  // Counts both submits, and so proves that the first one sent nothing.
  expect(runtime.setupAccount).toHaveBeenCalledOnce()
  expect(runtime.setupAccount.mock.calls[0]![1]).toMatchObject({ domain: 'Feishu', app_secret: 'secret' })
})
