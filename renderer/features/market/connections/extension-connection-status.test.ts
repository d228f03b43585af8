/*
 * Checks which words, tone and notices describe a connection, and which buttons the Feishu panel
 * offers for it. The first two tests are tables that feed facts to describeExtensionConnection,
 * where each row changes a connected or otherwise ordinary case in few places. The rest mount the
 * panel and read its buttons in order.
 */
import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import type { ExtensionAuthorizationFlow, ExtensionConnection } from '../service/extension-connection.ts'
import { id, sampleConnection } from '../service/extension-service.fixture.ts'
import { describeExtensionConnection } from './extension-connection-status.ts'
import FeishuConnectionPanel from './FeishuConnectionPanel.vue'

type Account = NonNullable<ExtensionConnection['connection']>
type Consent = NonNullable<ExtensionAuthorizationFlow['consent']>

const account = (changes: Partial<Account> = {}): Account => ({
  status: 'connected',
  revision: 1,
  account_label: 'Studio',
  granted_scopes: [],
  ...changes,
})
const flow = (changes: Partial<ExtensionAuthorizationFlow>): ExtensionAuthorizationFlow => ({
  id: id(1),
  status: 'connected',
  error_code: null,
  expires_at: '2030-01-01T00:00:00Z',
  ...changes,
})
/**
 * Nothing is withheld by default, so a row without changes gets the ordinary words for a connected
 * account.
 */
const consent = (changes: Partial<Consent> = {}): Consent => ({
  status_message: '',
  review_pending: false,
  missing_scopes: [],
  renewable: true,
  ...changes,
})
/**
 * Both the stage and the status would have words of their own. The table below expects
 * 'activating', so the stage must win over 'exchanging'.
 */
const activating = flow({ status: 'exchanging', stage: 'agent_activation' })
/**
 * The flow has failed, yet the error code must lead to 'toolReview' and not to 'failed'.
 */
const toolsChanged = flow({ status: 'failed', error_code: 'application_tool_policy_review_required' })

// Without catalogs each text is its own key.
test.each<[string, string, string, Record<string, unknown>]>([
  ['toolReview', 'toolReview', 'warning', { flow: toolsChanged }],
  ['noAccount', 'noAccountOnceInstalled', 'neutral', { connection: { required: false }, installed: false }],
  ['activating', 'activating', 'pending', { flow: activating, authorizing: true }],
  ['authorizing', 'authorizing', 'pending', { flow: flow({ status: 'pending' }), authorizing: true }],
  ['reconnect', 'reconnect', 'warning', { connection: { connection: account({ status: 'reconnect_required' }) } }],
  ['connected', 'keySaved', 'success', { connection: { method: 'api_key', connection: account() } }],
  ['expired', 'expired', 'warning', { flow: flow({ status: 'expired' }) }],
  ['noKey', 'noKey', 'neutral', { connection: { method: 'api_key', required: false } }],
  ['unavailable', 'unavailable', 'neutral', { connection: { configured: false } }],
  ['disconnected', 'notInstalled', 'neutral', { installed: false }],
])('a connection is %s: %s', (status, description, tone, { connection = {}, ...facts }) => {
  // Status and description are looked up under separate keys and may differ: a saved API key has
  // the status 'connected' and the description 'keySaved'.
  const TEXTS = 'desktop.skillMarket.extension.connection'
  // The facts of a row come last and replace these defaults, which stand for an installed
  // application with no sign-in under way.
  const told = describeExtensionConnection({
    connection: sampleConnection(connection as object),
    installed: true,
    authorizing: false,
    publicationReviewRequired: false,
    ...facts,
  })
  expect(told).toMatchObject({
    status: `${TEXTS}.status.${status}`,
    description: `${TEXTS}.description.${description}`,
    tone,
  })
})

test.each<[string, string, boolean, Partial<Consent>]>([
  ['connected', 'connected', false, {}],
  ['partial', 'partial', true, { missing_scopes: ['mail'], renewable: false }],
  ['restricted', 'restricted', false, { status_message: '[不可申请] mail' }],
  ['reviewPending', 'restrictedAndPending', false, { status_message: '[不可申请] mail', review_pending: true }],
])('an account that was granted not everything is %s', (status, description, continueConsent, changes) => {
  // The flow and the account must both be connected, or the consent would not be considered at
  // all.
  const told = describeExtensionConnection({
    connection: sampleConnection({ provider: 'feishu', connection: account() }),
    flow: flow({ consent: consent(changes) }),
    installed: true,
    authorizing: false,
    publicationReviewRequired: false,
  })
  // The patterns end with $, so that 'restricted' doesn't also match 'restrictedAndPending'. In
  // the row with both findings the status names the review alone, while the description names
  // both.
  expect(told).toMatchObject({
    status: expect.stringMatching(`status.${status}$`),
    description: expect.stringMatching(`description.${description}$`),
    continueConsent,
    providerNotice: changes.status_message ?? '',
  })
  // Only the row for 'partial' sets renewable to false. In the others it is absent from the
  // changes, the default true applies, and the notice must be empty.
  expect(told.expiryNotice !== '').toBe(changes.renewable === false)
})

/**
 * Changes replace whole props: a test that passes a connection loses the authorized bot set here.
 */
function showFeishu(changes: object) {
  const panel = mount(FeishuConnectionPanel, {
    props: {
      connection: sampleConnection({ provider: 'feishu', connection: account({ authorized_identities: ['bot'] }) }),
      installed: true,
      authorizing: false,
      busy: false,
      error: '',
      canAuthorize: true,
      canAuthorizeUser: true,
      publicationReviewRequired: false,
      ...changes,
    },
  })
  // Cuts each text down to what follows its last dot, so a key ending in '.authorize' becomes
  // 'authorize'. A button without text gives an empty string.
  const buttons = panel.findAll('button').map((button) => button.text().replace(/^.*\./, ''))
  return { panel, buttons }
}

test('in Feishu, bot and user are authorized apart', async () => {
  const { panel, buttons } = showFeishu({})
  expect(buttons).toEqual(['', 'authorize'])
  // The bot is authorized already, so the second button is about the user, and the event has to
  // say so.
  await panel.findAll('button')[1]!.trigger('click')
  expect(panel.emitted('authorize')).toEqual([['user']])

  // This account has no authorized identity, and that of the user has lapsed. The bot is therefore
  // offered a first authorization and the user another one.
  const lapsed = account({ lapsed_identities: ['user'] })
  expect(showFeishu({ connection: sampleConnection({ connection: lapsed }) }).buttons).toEqual([
    'authorize',
    'authorizeAgain',
  ])
})

test('nobody cancels what Feishu has already confirmed, and changed tools come first', () => {
  expect(showFeishu({ authorizing: true, flow: flow({ status: 'pending' }) }).buttons).toContain('cancel')
  // This flow is already 'exchanging', unlike the pending one above, so there is nothing left to
  // cancel.
  expect(showFeishu({ authorizing: true, flow: activating }).buttons).not.toContain('cancel')
  const { buttons } = showFeishu({ flow: toolsChanged })
  // The button to refresh is added after the usual two, which stay.
  expect(buttons).toEqual(['', 'authorize', 'refreshConnection'])
})
