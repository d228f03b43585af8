/*
 * Holds the market service to its contract at three levels. Operations go through
 * buildExtensionMarketRequest or the validator and are compared with the exact line and body to
 * send, or with the error that stops them. Hand-written answers go through the decoders, which
 * have to fill in, drop or refuse. The last tests drive a whole client against a scripted service
 * that keeps a log of requests, so they can also tell when nothing was sent. Cases start from one
 * good sample and change as little as possible.
 */
import { expect, test } from 'vitest'
import { NO_CANONICAL_UUID } from '../base/checks.ts'
import {
  type ExtensionMarketOperation,
  INVALID_OPERATION,
  validateExtensionMarketOperation,
} from './extension-operation.ts'
import { decodeExtensionAuthorizationFlow, decodeExtensionConnection } from './extension-connection.ts'
import {
  decodeExtensionCatalogueEntry,
  decodeExtensionCataloguePage,
  decodeMarketReplyData,
} from './extension-records.ts'
import { INVALID_RESPONSE } from './record-rules.ts'
import { buildExtensionMarketRequest } from './extension-request.ts'
import { id, sampleConnection, sampleEntry, sampleSkill, scriptExtensionService } from './extension-service.fixture.ts'
import { SkillImportStatus } from './protocol.ts'

/**
 * The audience for the request tests. One test swaps the surface for 'mobile' or 'web' to reach
 * the two surface rules of the builder.
 */
const desktop = { product: 'quillstead', surface: 'desktop' } as const
const ofEntry = { entryId: id(1), releaseId: id(2), revision: 3 }
/**
 * No features here, so every row that spreads this has to add them. The refusal rows then differ
 * from a good operation only in features or context.
 */
const authorize = { kind: 'authorize', entryId: id(1), revision: 3, commandId: id(4) } as const
const apiKey = { kind: 'configureApiKey', entryId: id(1), revision: 3, connectionRevision: 0 } as const
const resources = { kind: 'configureResources', entryId: id(1), revision: 3, connectionRevision: 1 } as const

// Each row holds an operation, the expected method and path in one string, and the expected body.
// Rows without a third element expect no body at all, while reconcile expects an empty object.
// Because the query is compared as text, the order of its parameters counts too: moving a field in
// a builder breaks the row even if the service would not mind.
test.each<[ExtensionMarketOperation, string, object?]>([
  [
    { kind: 'catalogue', keyword: '', installedOnly: false, offset: 0 },
    'GET /v1/extensions?product=quillstead&surface=desktop&keyword=&installed_only=false&offset=0&limit=50',
  ],
  [
    { kind: 'catalogue', keyword: 'a b', installedOnly: true, offset: 50, category: 'mcp', scene: 'home-office' },
    'GET /v1/extensions?product=quillstead&surface=desktop&category_slug=home-office&kind=mcp&keyword=a+b&installed_only=true&offset=50&limit=50',
  ],
  [{ kind: 'reconcile', entryId: id(1) }, `POST /v1/extensions/${id(1)}/installation/reconcile?product=quillstead`, {}],
  [
    { kind: 'installation', ...ofEntry, revision: 0, installed: true, commandId: id(4) },
    `PUT /v1/extensions/${id(1)}/installation`,
    { ...desktop, release_id: id(2), command_id: id(4), expected_revision: 0, installed: true },
  ],
  [
    { ...authorize, features: [], authorizationContext: { identity: 'bot' } },
    `POST /v1/extensions/${id(1)}/authorizations`,
    {
      ...desktop,
      command_id: id(4),
      installation_revision: 3,
      features: [],
      authorization_context: { identity: 'bot' },
    },
  ],
  [{ kind: 'authorization', flowId: id(9) }, `GET /v1/extensions/authorizations/${id(9)}`],
  [
    { kind: 'disconnect', entryId: id(1), revision: 3 },
    `POST /v1/extensions/${id(1)}/connection/disconnect`,
    { product: 'quillstead', expected_revision: 3 },
  ],
  [
    { kind: 'nativeMaterial', ...ofEntry, platform: 'linux', arch: 'x64' },
    `GET /v1/extensions/${id(1)}/native-material?product=quillstead&surface=desktop&release_id=${id(2)}&installation_revision=3&platform=linux&arch=x64`,
  ],
])('%o is sent as %s', (operation, line, body) => {
  // Building validates first, so these rows also prove that the operations are accepted, among
  // them the bot with no features and the installation at revision 0.
  const request = buildExtensionMarketRequest(operation, desktop)
  expect(`${request.method} ${request.path}`).toBe(line)
  expect(request.body).toEqual(body)
})

// Each row breaks a single rule. 'constructor' matters because a plain lookup on an object literal
// would find the inherited member and take it for a schema. The undefined identity is refused
// since an exact optional field may be absent but not present without a value. Nine values are one
// more than the eight allowed, and the shop fails because its pattern is anchored at the end.
test.each<[string, object]>([
  ['a kind that nobody knows', { kind: 'constructor' }],
  ['a field of another operation', { kind: 'connection', entryId: id(1), releaseId: id(2) }],
  ['an optional field without a value', { kind: 'disconnect', entryId: id(1), revision: 1, identity: undefined }],
  ['no revision to disconnect', { kind: 'disconnect', entryId: id(1), revision: 0 }],
  ['no features for a user', { ...authorize, features: [] }],
  ['a feature twice', { ...authorize, features: ['a', 'a'] }],
  [
    'two contexts',
    { ...authorize, features: ['a'], authorizationContext: { identity: 'bot', shop: 'a.myshopify.com' } },
  ],
  ['a shop elsewhere', { ...authorize, features: ['a'], authorizationContext: { shop: 'a.myshopify.com.test' } }],
  ['a key with a blank', { ...apiKey, apiKey: 'a b' }],
  ['an empty value', { ...resources, values: { folder: '' } }],
  ['nine values', { ...resources, values: Object.fromEntries('abcdefghi'.split('').map((key) => [key, 'x'])) }],
  ['a line break in a search', { kind: 'catalogue', keyword: 'a\nb', installedOnly: false, offset: 0 }],
])('nothing is sent with %s', (_, operation) => {
  expect(() => validateExtensionMarketOperation(operation)).toThrow(INVALID_OPERATION)
})

test('nothing is sent for a surface that the product has not', () => {
  const operation = { kind: 'inspect', entryId: id(1) } as const
  // 'mobile' is a real surface, but only the other product has it, so the type checker accepts
  // this and the table lookup has to refuse it.
  expect(() => buildExtensionMarketRequest(operation, { ...desktop, surface: 'mobile' })).toThrow(INVALID_OPERATION)
  // A malformed id has its own error, which must come through in place of the general one.
  expect(() => buildExtensionMarketRequest({ ...operation, entryId: 'ABC' }, desktop)).toThrow(NO_CANONICAL_UUID)
  const material = { kind: 'nativeMaterial', ...ofEntry, platform: 'linux', arch: 'x64' } as const
  // The product does have 'web', so this refusal can only come from the rule that native material
  // is for the desktop.
  expect(() => buildExtensionMarketRequest(material, { ...desktop, surface: 'web' })).toThrow(INVALID_OPERATION)
})

/**
 * Fixes product and surface, so that the refusal table can use it like the decoders that take one
 * argument.
 */
const entry = (value: unknown) => decodeExtensionCatalogueEntry(value, 'quillstead', 'desktop')
/**
 * Belongs to no feature. Rows that set feature to 'mail' must also supply that feature in the
 * connection, or the answer is refused.
 */
const tool = { key: 'read', name: 'Read', feature: null, enabled: true }
/**
 * The four policy fields of a tool, consistent with each other. Rows with policy_revision 1 either
 * leave some out or turn user_enabled off while available stays true.
 */
const policy = { user_enabled: true, authorized: true, available: true, unavailable_reason: null }
const feature = { key: 'mail', name: 'Mail', granted: false }
const flow = { id: id(1), status: 'pending', error_code: null, expires_at: '2030-01-01T00:00:00Z' }

test('records keep what is known, in its place, and drop the rest', () => {
  // The added price must be gone, and all that the sample holds must come back unchanged.
  expect(entry({ ...sampleEntry(1), price: 3 })).toEqual(sampleEntry(1))
  // The method is taken out to see what the decoder puts in its place: 'oauth' for this
  // connection, and 'none' once required is false.
  const { method: _, ...connection } = sampleConnection({ features: [feature], tools: [{ ...tool, feature: 'mail' }] })
  expect(decodeExtensionConnection(connection)).toMatchObject({ method: 'oauth', tools: [{ feature: 'mail' }] })
  expect(decodeExtensionConnection({ ...connection, required: false }).method).toBe('none')
  // A personal application that the answer leaves out is expected as null, so readers find the
  // field in either case.
  const personal = { ...connection, provider: 'feishu', connection_mode: 'personal_app', authorization: flow }
  expect(decodeExtensionConnection(personal)).toMatchObject({ personal_app: null, authorization: flow })
  // An empty address and null for stage or identity mean there is none, and the keys themselves
  // must disappear. Comparing the list of keys checks their order as well, which toMatchObject
  // would not.
  const decoded = decodeExtensionAuthorizationFlow({ ...flow, authorization_url: '', stage: null, identity: null })
  expect(Object.keys(decoded)).toEqual(['id', 'status', 'error_code', 'expires_at'])
})

// A parameter of type never lets decoders with different inputs share one column. Several rows are
// well formed field by field and fail only by comparison: runtime_revision 3 is ahead of revision
// 2, and surfaces of ['web'] do not include the desktop that was asked for.
test.each<[string, (value: never) => unknown, unknown]>([
  ['another status', decodeMarketReplyData, { status: 201, data: {} }],
  ['an installed entry without a release', entry, sampleEntry(1, { installation: { installed: true, revision: 1 } })],
  ['a device ahead of the account', entry, sampleEntry(1, { installation: { revision: 2, runtime_revision: 3 } })],
  ['a surface twice', entry, sampleEntry(1, { surfaces: ['desktop', 'desktop'] })],
  ['another surface', entry, sampleEntry(1, { surfaces: ['web'] })],
  ['an icon in the clear', entry, sampleEntry(1, { icon_url: 'http://icons.test/a.png' })],
  [
    'an entry twice',
    (page) => decodeExtensionCataloguePage(page, 'quillstead', 'desktop'),
    { items: [sampleEntry(1), sampleEntry(1)], total: 2 },
  ],
  ['a tool of no feature', decodeExtensionConnection, sampleConnection({ tools: [{ ...tool, feature: 'mail' }] })],
  [
    'a tool without its policy',
    decodeExtensionConnection,
    sampleConnection({ policy_revision: 1, tools: [{ ...tool, user_enabled: true }] }),
  ],
  [
    'a tool that works though it is off',
    decodeExtensionConnection,
    sampleConnection({ policy_revision: 1, tools: [{ ...tool, ...policy, user_enabled: false }] }),
  ],
  [
    'a website elsewhere',
    decodeExtensionConnection,
    sampleConnection({ website: { host: 'almgren.test', url: 'https://shop.almgren.test/' } }),
  ],
  [
    'an own application of another service',
    decodeExtensionConnection,
    { ...sampleConnection(), connection_mode: 'personal_app' },
  ],
  [
    'a page for a flow that is over',
    decodeExtensionAuthorizationFlow,
    { ...flow, status: 'exchanging', authorization_url: 'https://almgren.test/' },
  ],
  ['a stage at the wrong time', decodeExtensionAuthorizationFlow, { ...flow, stage: 'agent_activation' }],
  ['a day in place of a time', decodeExtensionAuthorizationFlow, { ...flow, expires_at: '2030-01-01' }],
])('an answer with %s is refused', (_, decode, value) => {
  expect(() => decode(value as never)).toThrow(INVALID_RESPONSE)
})

/**
 * The controller is not kept, so nothing can abort this signal. The tests that share it cannot
 * disturb each other through it.
 */
const { signal } = new AbortController()

test('an installation is confirmed by the command that asked for it', async () => {
  const service = scriptExtensionService([sampleEntry(1)])
  const { client } = service
  await client.setInstalled(sampleEntry(1), true, id(7), signal)
  // Read back through a second call, so the test sees what the service now holds and not just that
  // setInstalled resolved.
  const installed = await client.inspect(id(1), signal)
  expect(installed.installation).toMatchObject({ installed: true, release_id: id(1001) })

  // Without a release there is nothing to uninstall.
  service.requests.length = 0
  await expect(client.setInstalled(sampleEntry(1), false, id(7), signal)).rejects.toThrow(NO_CANONICAL_UUID)
  // The log was emptied just before, so an empty log shows that the missing release was noticed
  // before a request went out.
  expect(service.requests).toEqual([])
})

test('the material of a skill belongs to its installation', async () => {
  const skill = sampleSkill(1, { installation: { installed: true, revision: 5, release_id: id(1001) } })
  const service = scriptExtensionService([skill])
  // The three functions are taken off their object and called bare, so they must not depend on
  // `this`.
  const { observe, install, readInstalled } = service.client.skillMaterial!
  // Order matters from here on: both reads find nothing until install has completed, and the same
  // readInstalled call then finds the material.
  expect(await observe(skill, signal)).toBeUndefined()
  expect(await readInstalled(skill, signal)).toBeUndefined()
  expect(await install(skill, signal)).toMatchObject({ status: 'completed', marketSkillId: id(2001) })
  expect(await readInstalled(skill, signal)).toMatchObject({ available: true })

  // Revision 4 against the 5 that the service holds: material asked for with an outdated
  // installation is refused.
  const older = { ...skill, installation: { ...skill.installation, revision: 4 } }
  await expect(install(older, signal)).rejects.toThrow(INVALID_RESPONSE)
  service.importStatus = SkillImportStatus.CONFLICT
  // A conflict is an outcome that the caller has to handle, so install resolves with it and does
  // not reject.
  expect(await install(skill, signal)).toMatchObject({ status: 'conflict' })
  await expect(install(sampleEntry(1), signal)).rejects.toThrow(INVALID_RESPONSE)
})

test('what is published of a component is told for one kind of device', async () => {
  const component = { component_id: 'notes', native_execution_profile: 'cli' } as const
  const entry = sampleEntry(1, {
    release: component,
    installation: { installed: true, revision: 2, release_id: id(1001) },
  })
  const { client, requests } = scriptExtensionService([entry])
  expect(await client.nativeMaterial!(entry, 'linux-x64', signal)).toEqual({
    componentId: 'notes',
    artifactContract: 'quillstead.component.v1',
    version: '1.0',
    archiveSha256: 'b'.repeat(64),
  })
  // Operations know only arm64 and x64 as architectures, so this target has no counterpart there.
  await expect(client.nativeMaterial!(entry, 'linux-x64-musl', signal)).rejects.toThrow(INVALID_RESPONSE)
  await expect(client.nativeMaterial!(sampleEntry(1), 'linux-x64', signal)).rejects.toThrow(INVALID_RESPONSE)
  // The single request is that of the successful call. Both refusals happened without asking the
  // service.
  expect(requests).toHaveLength(1)
})

test('an answer that nobody waits for any more is dropped', async () => {
  const service = scriptExtensionService([sampleEntry(1)])
  const leaving = new AbortController()
  // The signal is still open when inspect is called and is aborted by the hook. The caller must
  // get the reason of the abort, 'left', and not the entry.
  service.before = () => leaving.abort(new Error('left'))
  await expect(service.client.inspect(id(1), leaving.signal)).rejects.toThrow('left')
})
