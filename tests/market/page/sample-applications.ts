/*
 * Makes the data for the scenes of the application market. A scene's state is a plain word, and
 * playApplications turns it into a scripted service: the entries, the first application's
 * connection, the outcome of signing in and the requests that hang or fail. componentOf and
 * nativeRuntimeOf give the device's side for the same word, so a scene should pass one state to
 * all of them. A word without special data gives the ordinary connected ledger.
 */
import type { NativeComponentRuntime } from '../../../renderer/features/market/extensions/native-component.ts'
import type { SkillMarketRuntime } from '../../../renderer/features/market/owner/market-runtime.ts'
import type {
  ExtensionAuthorizationFlow,
  ExtensionConnection,
  ExtensionToolPolicyRow,
} from '../../../renderer/features/market/service/extension-connection.ts'
import {
  id,
  sampleConnection,
  sampleEntry,
  type ScriptedService,
  scriptExtensionService,
} from '../../../renderer/features/market/service/extension-service.fixture.ts'
import { playPlugins } from './sample-plugins.ts'

type Account = NonNullable<ExtensionConnection['connection']>

/**
 * The slug is the name in small letters, and the second column of APPLICATIONS has to match it:
 * 'Money' is found as 'money'.
 */
const CATEGORIES = ['Everyday', 'Design', 'Money', 'Travel', 'Home', 'Research', 'Development'].map((name) => ({
  slug: name.toLowerCase(),
  name,
  description: '',
}))

/**
 * The order counts: the position plus one becomes the entry's number, and the first is the one
 * whose page changes with the state. Another application at the top would get the ledger's
 * connection.
 */
const APPLICATIONS: ReadonlyArray<readonly [name: string, scene: string, version: string, description: string]> = [
  ['Plain Ledger', 'money', '3.1', 'Writes invoices, matches payments and prepares the VAT return.'],
  ['Skerry Mail', 'everyday', '4.2', 'Finds, sorts and drafts mail. Nothing is sent without your approval.'],
  ['Print check', 'design', '1.8', 'Finds missing bleed, small pictures and wrong colours before printing.'],
  ['Picture captions', 'design', '2.0', 'Writes captions and alternative texts in the tone of your earlier ones.'],
  ['Ferry & Rail', 'travel', '2.4', 'Compares trains, ferries and night connections and keeps an eye on the fare.'],
  ['Quote comparison', 'money', '1.3', 'Puts offers side by side, line by line, and names what each leaves out.'],
  ['Corner Shop', 'money', '5.0', 'Lists your prints, keeps the stock and makes the labels for the parcels.'],
  [
    'Contract reader',
    'everyday',
    '1.6',
    'Marks unusual terms in a contract, with the passage and what it means for you.',
  ],
  ['Scan archive', 'design', '1.1', 'Sorts scanned drawings by client and year, and finds them by content.'],
  ['Sowing calendar', 'home', '2.2', 'Says what can be sown, planted and harvested this week where you live.'],
  ['Parcel watch', 'everyday', '3.7', 'Follows parcels of every carrier and tells you on the morning they arrive.'],
  ['Walking maps', 'travel', '1.9', 'Plans walks by length, ground and ferry times, and draws them on a map.'],
]
/**
 * Compared by exact name, so a name changed above has to be changed here too.
 */
const INSTALLED: readonly string[] = [
  'Plain Ledger',
  'Skerry Mail',
  'Print check',
  'Picture captions',
  'Quote comparison',
  'Parcel watch',
]

const account = (changes: Partial<Account> = {}): Account => ({
  status: 'connected',
  revision: 1,
  account_label: 'Studio Lindqvist',
  granted_scopes: [],
  ...changes,
})

/**
 * Each row has the key, the name and the tools of one feature. LEDGER takes both its features and
 * its tools from here, so the two agree.
 */
const FEATURES = [
  ['read', 'Read invoices and payments', ['Find invoices', 'List open payments', 'Match a payment to an invoice']],
  ['write', 'Write and change invoice drafts', ['Write an invoice draft', 'Change an invoice draft']],
  ['send', 'Send invoices to customers', ['Send an invoice']],
  ['vat', 'Prepare the VAT return', ['Add up the VAT of a month', 'Save the return for the tax office']],
] as const

/**
 * A tool is available only if the user has it on and the account allows it. 'Find invoices' is
 * both, 'Save the return for the tax office' is switched off by its first word, and 'Send an
 * invoice' is on but not authorized.
 */
const tool = (name: string, feature: string | null) => {
  const user_enabled = !name.startsWith('Save')
  const authorized = feature !== 'send'
  const available = user_enabled && authorized
  return { key: name, name, feature, enabled: available, user_enabled, authorized, available, unavailable_reason: null }
}

/**
 * The four features give 3 + 2 + 1 + 2 = 8 tools. One is switched off and one lacks leave, so 6
 * are available.
 */
const LEDGER = sampleConnection({
  features: FEATURES.map(([key, name]) => ({ key, name, granted: key !== 'send' })),
  tools: FEATURES.flatMap(([key, , names]) => names.map((name) => tool(name, key))),
  website: { host: 'plain-ledger.example', url: 'https://plain-ledger.example/' },
  connection: account(),
  policy_revision: 1,
})

/**
 * Pending unless told otherwise, as the changes are spread last.
 */
const flow = (changes: Partial<ExtensionAuthorizationFlow>): ExtensionAuthorizationFlow => ({
  id: id(1),
  status: 'pending',
  error_code: null,
  expires_at: '2030-01-01T00:00:00Z',
  ...changes,
})

/**
 * Keeps the ledger's features, tools and website, and changes only how the account is connected.
 */
const feishu = (changes: Partial<ExtensionConnection>): ExtensionConnection => ({
  ...LEDGER,
  provider: 'feishu',
  connection_mode: 'personal_app',
  personal_app: { app_id: 'cli_1', brand: 'feishu', bot_name: 'Studio bot', bot_open_id: 'ou_1' },
  ...changes,
})

/** How the first application's account is in the states of its page. */
const CONNECTIONS: Readonly<Record<string, Partial<ExtensionConnection>>> = {
  new: { connection: null },
  installable: { connection: null },
  key: { method: 'api_key', connection: null },
  shop: { method: 'api_key', connection: null },
  'many-tools': { tools: Array.from({ length: 120 }, (_, index) => tool(`Tool ${index + 1}`, null)) },
  scope: {
    resource_scope: {
      fields: [{ key: 'folder', name: 'Folder' }],
      configured: true,
      values: { folder: 'Invoices 2026' },
    },
  },
  'signing-in': { connection: null },
  feishu: feishu({ connection: account({ authorized_identities: ['bot'], lapsed_identities: ['user'] }) }),
  'feishu-scan': feishu({
    connection: null,
    authorization: flow({
      identity: 'user',
      stage: 'application_registration',
      authorization_url: 'https://accounts.feishu.example/oauth?user_code=ABCD-EFGH&from=quillstead',
    }),
  }),
}

/** What comes of signing in. */
const FLOWS: Readonly<Record<string, ExtensionAuthorizationFlow>> = {
  'signing-in': flow({ authorization_url: 'https://plain-ledger.example/sign-in' }),
  partial: flow({
    status: 'connected',
    consent: { status_message: '', review_pending: false, missing_scopes: ['invoices.send'], renewable: false },
  }),
  refused: flow({ status: 'failed', error_code: 'authorization_denied' }),
}

/** Plays the service behind the marketplace. */
export function playApplications(state: string): ScriptedService {
  // In this state the first application loses its installation, though INSTALLED names it. The
  // others keep theirs.
  const isNew = state === 'installable'
  const entries = APPLICATIONS.map(([name, category_slug, version, description], index) => {
    const number = index + 1
    const installed = INSTALLED.includes(name) && !(isNew && number === 1)
    // The first application then holds release 999, where an installed one otherwise holds its
    // number plus 1000, here 1001.
    const isOutdated = number === 1 && state === 'update'
    // The first entry alone takes on the state: another slug, withdrawn, or with a component.
    // componentOf serves here only to tell whether this device has one, so that entry and
    // component appear in the same states.
    return sampleEntry(number, {
      name,
      category_slug,
      description,
      slug: number === 1 && state === 'shop' ? 'woocommerce' : `application-${number}`,
      available: !(number === 1 && state === 'withdrawn') && name !== 'Walking maps',
      release: {
        version,
        ...(number === 1 && state === 'permissions' && NATIVE),
        ...(number === 1 && componentOf(state) && { component_id: 'plain-ledger' }),
      },
      installation: {
        installed,
        revision: installed ? 1 : 0,
        runtime_revision: installed ? 1 : 0,
        release_id: installed ? id(isOutdated ? 999 : number + 1000) : null,
      },
    })
  })
  const service = scriptExtensionService(state === 'empty' ? [] : entries)
  service.categories = CATEGORIES
  // The state's changes lie over the ledger. A state that CONNECTIONS doesn't know spreads nothing
  // and leaves it as it is.
  service.connection = { ...LEDGER, ...CONNECTIONS[state] }
  // Undefined for states in which nobody signs in.
  service.flow = FLOWS[state]
  // Decides by the kind of request. 'loading' and 'failed' concern the list, while 'busy' and
  // 'unreadable' let the list through and stop whatever comes after it. Every other case goes on
  // to the scripted answer.
  service.before = (request) => {
    const isList = request === 'GET /v1/extensions'
    // A promise that never settles keeps the page waiting for as long as the scene is shown.
    if (state === 'loading' && isList) return new Promise(() => {})
    if (state === 'busy' && !isList) return new Promise(() => {})
    if ((state === 'failed' && isList) || (state === 'unreadable' && !isList)) throw new Error('The service is silent')
    return undefined
  }
  return service
}

/** The part of an application on this device, where its tools are switched. */
export function componentOf(state: string): NativeComponentRuntime | undefined {
  // Merged as in playApplications, so the device counts the same tools as the service: 8 in
  // 'usual', 120 in 'many-tools'.
  const { tools } = { ...LEDGER, ...CONNECTIONS[state] }
  if (state !== 'usual' && state !== 'many-tools') return undefined
  // The actions succeed without changing anything, so read() gives the same tools after a switch
  // as before.
  return {
    read: async () => ({
      ready: true,
      enabled: true,
      toolCount: tools.length,
      tools: tools as ExtensionToolPolicyRow[],
      canManageTools: true,
    }),
    install: async () => {},
    remove: async () => {},
    setToolEnabled: async () => {},
  }
}

/**
 * May stand below its use, because playApplications reads it only when called.
 */
const NATIVE = { component_id: 'cua-driver', native_execution_profile: 'embedded_runtime' } as const

/** Behind the state "permissions": a plug-in that needs the system's leave. */
export function nativeRuntimeOf(state: string): SkillMarketRuntime | undefined {
  // The same state gives the first application this native component, so its entry and the runtime
  // belong together.
  return state === 'permissions' ? playPlugins('forbidden') : undefined
}
