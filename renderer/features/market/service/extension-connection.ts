/*
 * Checks what the service says about an application's connection and about a running
 * authorization, and turns it into typed records. Both decoders take an unknown value and hand it
 * to a valibot schema, which looks at single fields first and then at rules between fields. The
 * connection's schema depends on the value itself, as tools under a policy carry more fields. The
 * types are inferred from the schemas, so a changed schema changes its type too.
 */
import { withoutAbsent } from '@quillstead/agent-runtime-product-client/product-record'
import { isJsonObject } from '@quillstead/types/json-object'
import * as v from 'valibot'
import {
  checkRecord,
  count,
  INVALID_RESPONSE,
  isDistinct,
  isHttpsUrl,
  list,
  orAbsent,
  orNull,
  text,
  uuid,
} from './record-rules.ts'

/** How an application is connected to an account of the user in an outside service, and how that comes about. */

export type ExtensionConnection = v.InferOutput<ReturnType<typeof connectionWith>> & Partial<PersonalApplication>
export type ExtensionConnectionFeature = v.InferOutput<typeof feature>
/**
 * The policy fields are optional here, because just the tools of a connection with a policy
 * revision are required to have them.
 */
export type ExtensionConnectionTool = v.InferOutput<typeof tool> & Partial<ExtensionToolPolicyRow>
export type ExtensionAuthorizationFlow = v.InferOutput<typeof authorizationFlow>
export type ExtensionToolPolicyRow = v.InferOutput<typeof toolPolicyRow>
/** As whom an application acts in the outside service. */
export type ExtensionIdentity = v.InferOutput<typeof identity>
type PersonalApplication = v.InferOutput<typeof personalApplication>

/**
 * Reads the value up to twice and joins the results. The schema of the connection drops fields it
 * doesn't know, so the personal application has to be read by a schema of its own.
 */
export function decodeExtensionConnection(value: unknown): ExtensionConnection {
  // Presence counts, not content: a `connection_mode` of null is still checked, and then refused
  // because it isn't the expected word.
  const has = (field: string) => isJsonObject(value) && field in value
  // False when the field is absent, which adds nothing when spread into the result.
  const mode = has('connection_mode') && checkRecord(personalApplication, value)
  // One policy revision on the connection obliges all of its tools to bring the policy fields.
  const connection = checkRecord(connectionWith(has('policy_revision') ? governedTool : tool), value)
  // A personal application is accepted for this one provider. With any other, or with none, the
  // whole answer is refused.
  if (mode && connection.provider !== 'feishu') throw new Error(INVALID_RESPONSE)
  return { ...mode, ...connection }
}

export const decodeExtensionAuthorizationFlow = (value: unknown): ExtensionAuthorizationFlow =>
  checkRecord(authorizationFlow, value)

const identity = v.picklist(['bot', 'user'])
const scopes = (maxLength: number) => list(maxLength, text(256))

/** Stages of a flow before it is over, of which these two have a page for the user. */
const STAGES_WITH_PAGE: readonly unknown[] = ['application_registration', 'account_authorization']

/**
 * An empty or null address counts as absent, which is settled before the rules between fields run.
 * An address needs a pending flow. A stage needs one too, except `agent_activation`, which goes
 * with `exchanging`. When both are there, the stage has to be one that has a page: a pending flow
 * with an address passes at `account_authorization` and is refused at `account_start`. An address
 * without any stage is accepted.
 */
const authorizationFlow = v.pipe(
  v.object({
    id: uuid,
    status: v.picklist(['pending', 'exchanging', 'connected', 'cancelled', 'failed', 'expired']),
    error_code: v.nullable(text(64)),
    expires_at: v.pipe(text(64), v.isoTimestamp()),
    identity: orAbsent(identity),
    request: orAbsent(v.object({ agent_id: uuid, scopes: scopes(2048) })),
    consent: orAbsent(
      v.object({
        status_message: text(16_000),
        review_pending: v.boolean(),
        missing_scopes: scopes(2048),
        renewable: v.boolean(),
      }),
    ),
    authorization_url: v.pipe(
      v.nullish(text(16_000)),
      v.transform((url) => url || undefined),
      v.check((url) => !url || isHttpsUrl(url)),
    ),
    stage: orAbsent(
      v.picklist([
        'agent_activation',
        'application_start',
        'application_registration',
        'application_verify',
        'account_start',
        'account_authorization',
        'account_identity',
        'bot_identity',
      ]),
    ),
  }),
  v.check(({ authorization_url, status }) => !authorization_url || status === 'pending'),
  v.check(({ stage, status }) => !stage || status === (stage === 'agent_activation' ? 'exchanging' : 'pending')),
  v.check(({ authorization_url, stage }) => !authorization_url || !stage || STAGES_WITH_PAGE.includes(stage)),
  v.transform(withoutAbsent),
)

const tool = v.object({
  key: text(180),
  name: text(1024),
  feature: v.nullable(text(80)),
  enabled: v.boolean(),
})

/**
 * Shared by the policy row and the governed tool, so both read the same fields and are held to the
 * same rule.
 */
const policyFields = v.object({
  key: text(180),
  name: text(1024),
  feature: v.nullable(text(80)),
  user_enabled: v.boolean(),
  authorized: v.boolean(),
  available: v.boolean(),
  unavailable_reason: orNull(text(120)),
})
/**
 * An available tool has to be both switched on and authorized. The reverse isn't demanded: a tool
 * with both may still be unavailable, and `unavailable_reason` has room for the cause.
 */
const isPolicySound = (row: v.InferOutput<typeof policyFields>) =>
  !row.available || (row.user_enabled && row.authorized)

const toolPolicyRow = v.pipe(policyFields, v.check(isPolicySound))
/** A tool of a connection whose tools the user can switch. */
const governedTool = v.pipe(
  v.object({ ...tool.entries, ...policyFields.entries }),
  v.check((row) => isPolicySound(row)),
)

/**
 * A feature with a `source` must have a key made of `source.` and 64 lowercase hexadecimal digits.
 * Without a source, the form of the key isn't checked.
 */
const feature = v.pipe(
  v.object({
    key: text(120),
    name: text(120),
    granted: v.boolean(),
    scopes: v.exactOptional(scopes(256)),
    source: v.exactOptional(v.object({ ref: text(180), scopes: scopes(256) })),
  }),
  v.check(({ key, source }) => !source || /^source\.[\da-f]{64}$/.test(key)),
)

/** The user's own application in the outside service, by which the agent works there. */
const personalApplication = v.object({
  connection_mode: v.literal('personal_app'),
  personal_app: orNull(
    v.object({
      app_id: text(),
      brand: v.picklist(['feishu', 'lark']),
      bot_name: text(320),
      bot_open_id: text(),
    }),
  ),
  authorization: v.exactOptional(v.nullable(authorizationFlow)),
})

const connectionWith = (toolSchema: v.GenericSchema<unknown, ExtensionConnectionTool>) =>
  v.pipe(
    v.object({
      method: v.exactOptional(v.picklist(['none', 'oauth', 'api_key'])),
      required: v.boolean(),
      configured: v.boolean(),
      can_authorize: v.boolean(),
      provider: v.nullable(text(40)),
      features: v.pipe(
        list(256, feature),
        v.check((features) => isDistinct(features, ({ key }) => key)),
      ),
      tools: v.pipe(
        v.exactOptional(list(10_000, toolSchema), []),
        v.check((tools) => isDistinct(tools, ({ key }) => key)),
      ),
      website: orNull(
        v.pipe(
          v.object({ host: text(253), url: v.pipe(text(2048), v.check(isHttpsUrl)) }),
          v.check(({ host, url }) => [host, `www.${host}`].includes(new URL(url).hostname)),
        ),
      ),
      availability: v.exactOptional(v.picklist(['builtin', 'marketplace'])),
      resource_scope: orNull(
        v.pipe(
          v.object({
            fields: list(8, v.object({ key: text(40), name: text(120) })),
            configured: v.boolean(),
            values: v.record(v.string(), text(200)),
          }),
          v.check(({ fields }) => isDistinct(fields, ({ key }) => key)),
          v.check(({ fields, values }) => Object.keys(values).every((name) => fields.some(({ key }) => key === name))),
        ),
      ),
      policy_revision: v.exactOptional(count),
      authorization_fields: v.nullish(
        list(1, v.object({ key: v.literal('shop'), name: text(120), placeholder: text(100) })),
        [],
      ),
      connection: v.nullable(
        v.object({
          status: v.picklist(['connected', 'disconnected', 'reconnect_required']),
          revision: count,
          account_label: text(320),
          granted_scopes: scopes(2048),
          authorized_identities: v.exactOptional(list(2, identity)),
          lapsed_identities: v.exactOptional(list(2, identity)),
        }),
      ),
    }),
    v.check(({ features, tools }) =>
      tools.every((one) => one.feature === null || features.some(({ key }) => key === one.feature)),
    ),
    v.transform(({ method, ...connection }) => ({
      method: method ?? (connection.required ? ('oauth' as const) : ('none' as const)),
      ...connection,
    })),
  )
