/*
 * Checks operations at run time against a table with one strict schema per kind, and derives their
 * types from that same table. The validator splits off the kind, picks the schema by it, checks
 * the remaining fields and puts the two together again. As types and rules have one source, a kind
 * added to the table joins the union at once, and the request builders then fail to compile until
 * they cover it.
 */
import { isJsonObject, ownMember } from '@quillstead/types/json-object'
import * as v from 'valibot'
import { checkRecord, uuid } from './record-rules.ts'

/** Everything that can be asked of the extension market. Nothing is sent that breaks one of these rules. */

export type ExtensionMarketOperation = { [Kind in OperationKind]: OperationOf<Kind> }[OperationKind]
export type OperationKind = keyof typeof EXTENSION_MARKET_OPERATION_FIELDS
export type OperationOf<Kind extends OperationKind> = { kind: Kind } & v.InferOutput<
  (typeof EXTENSION_MARKET_OPERATION_FIELDS)[Kind]
>
/** What a service wants to know before the user can sign in there, or as whom the agent will act. */
export type AuthorizationContext = v.InferOutput<typeof authorizationContext>

export const INVALID_OPERATION = 'Invalid extension marketplace operation'

/** Answers a copy. */
export function validateExtensionMarketOperation(value: unknown): ExtensionMarketOperation {
  if (!isJsonObject(value)) throw new Error(INVALID_OPERATION)
  // The schemas are strict and do not list the kind, so leaving it among the fields would refuse
  // every operation.
  const { kind, ...fields } = value
  // Looks only at the table's own members, so an inherited name such as 'constructor' is no kind.
  // A missing kind becomes 'undefined' and finds no schema either.
  const schema = ownMember<v.GenericSchema>(EXTENSION_MARKET_OPERATION_FIELDS, String(kind))
  if (!schema) throw new Error(INVALID_OPERATION)
  return { kind, ...(checkRecord(schema, fields, INVALID_OPERATION) as object) } as ExtensionMarketOperation
}

/**
 * False for a shop, for the identity 'user' and for no context at all. In those cases authorize
 * needs at least one feature.
 */
function isForBot(context: AuthorizationContext | undefined): boolean {
  return context !== undefined && 'identity' in context && context.identity === 'bot'
}

/**
 * Refuses control characters, line breaks and tabs included. Empty text passes, so a field that
 * must have content adds its own minimum.
 */
const text = (maxLength: number) => v.pipe(v.string(), v.maxLength(maxLength), v.regex(/^\P{Cc}*$/u))
/**
 * Beyond the safe integers two neighbouring revisions could compare as equal. A minimum of 0 is
 * used where nothing may exist yet: for installation, and for the connection in configureApiKey.
 */
const revision = (min: number) => v.pipe(v.number(), v.safeInteger(), v.minValue(min))
const identity = v.picklist(['bot', 'user'])
/**
 * Both members are strict, so a shop together with an identity matches neither.
 */
const authorizationContext = v.union([
  v.strictObject({ shop: v.pipe(v.string(), v.regex(/^[a-z\d][a-z\d-]{0,61}\.myshopify\.com$/)) }),
  v.strictObject({ identity }),
])

/**
 * Optional fields are exact: leave the key out, since undefined as a value is refused. The helpers
 * above have to be defined before this table, which uses them while the module loads.
 */
export const EXTENSION_MARKET_OPERATION_FIELDS = {
  catalogue: v.strictObject({
    keyword: text(120),
    installedOnly: v.boolean(),
    offset: v.pipe(v.number(), v.integer(), v.minValue(0), v.maxValue(100_000)),
    category: v.exactOptional(v.picklist(['plugin', 'skill', 'mcp'])),
    scene: v.exactOptional(v.pipe(text(60), v.regex(/^[a-z\d]+(?:-[a-z\d]+)*$/))),
  }),
  inspect: v.strictObject({ entryId: uuid }),
  connection: v.strictObject({ entryId: uuid }),
  reconcile: v.strictObject({ entryId: uuid }),
  installation: v.strictObject({
    entryId: uuid,
    releaseId: uuid,
    revision: revision(0),
    installed: v.boolean(),
    commandId: uuid,
  }),
  authorize: v.pipe(
    v.strictObject({
      entryId: uuid,
      revision: revision(1),
      features: v.pipe(
        v.array(v.pipe(v.string(), v.maxLength(120), v.regex(/^[a-z][a-z\d_.-]*$/))),
        v.maxLength(256),
        v.check((features) => new Set(features).size === features.length),
      ),
      commandId: uuid,
      authorizationContext: v.exactOptional(authorizationContext),
    }),
    // A bot needs no permissions of the user.
    v.check(({ features, authorizationContext }) => features.length > 0 || isForBot(authorizationContext)),
  ),
  authorization: v.strictObject({ flowId: uuid }),
  cancelAuthorization: v.strictObject({ flowId: uuid }),
  disconnect: v.strictObject({ entryId: uuid, revision: revision(1), identity: v.exactOptional(identity) }),
  configureApiKey: v.strictObject({
    entryId: uuid,
    revision: revision(1),
    connectionRevision: revision(0),
    apiKey: v.pipe(v.string(), v.regex(/^[!-~]{1,4096}$/)),
    commandId: v.exactOptional(uuid),
  }),
  configureResources: v.strictObject({
    entryId: uuid,
    revision: revision(1),
    connectionRevision: revision(1),
    values: v.pipe(
      v.record(v.pipe(v.string(), v.regex(/^[a-z][a-z\d_]{0,39}$/)), v.pipe(text(200), v.minLength(1))),
      v.check((values) => Object.keys(values).length >= 1 && Object.keys(values).length <= 8),
    ),
  }),
  material: v.strictObject({ entryId: uuid, releaseId: uuid, revision: revision(1) }),
  materialize: v.strictObject({ entryId: uuid, releaseId: uuid, revision: revision(1) }),
  nativeMaterial: v.strictObject({
    entryId: uuid,
    releaseId: uuid,
    revision: revision(1),
    platform: v.picklist(['darwin', 'linux', 'win32']),
    arch: v.picklist(['arm64', 'x64']),
  }),
} satisfies Record<string, v.GenericSchema>
