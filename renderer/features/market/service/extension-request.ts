/*
 * Turns an operation into the method, path and body of a request, without sending it. Validation
 * comes first, then the check of product and surface, and only then does the builder for that kind
 * run. Builders may therefore put ids into paths as they are and rename fields without checking
 * them again.
 */
import {
  type ExtensionMarketOperation,
  INVALID_OPERATION,
  type OperationKind,
  type OperationOf,
  validateExtensionMarketOperation,
} from './extension-operation.ts'
import type { ExtensionMarketProduct, ExtensionMarketSurface } from './extension-records.ts'

export interface ExtensionMarketRequest {
  readonly method: 'GET' | 'POST' | 'PUT'
  /** With its query. */
  readonly path: string
  /** Whether the answer is a message of the agent protocol, and not JSON. */
  readonly protobuf: boolean
  /**
   * Absent for GET. A POST with nothing to say still carries an empty object.
   */
  readonly body?: Readonly<Record<string, unknown>>
}

/** For whom the market is shown, and where. */
export interface ExtensionMarketAudience {
  readonly product: ExtensionMarketProduct
  readonly surface: ExtensionMarketSurface
}

export function buildExtensionMarketRequest(
  operation: ExtensionMarketOperation,
  { product, surface }: ExtensionMarketAudience,
): ExtensionMarketRequest {
  // From here on only the validated copy is used, never the argument.
  const valid = validateExtensionMarketOperation(operation)
  // For a product that the table lacks, the optional chain gives undefined, which counts as
  // unknown.
  const isKnown = SURFACES_OF_PRODUCT[product]?.includes(surface)
  if (!isKnown || (valid.kind === 'nativeMaterial' && surface !== 'desktop')) throw new Error(INVALID_OPERATION)
  // The compiler cannot tell that the builder found under a kind takes the operation of that same
  // kind, hence the cast.
  const build = REQUESTS[valid.kind] as (
    operation: ExtensionMarketOperation,
    audience: object,
  ) => ExtensionMarketRequest
  // Builders spread the audience into queries and bodies, so it is rebuilt with just these two
  // fields. Anything else on the caller's object would be sent along.
  return build(valid, { product, surface })
}

const SURFACES_OF_PRODUCT: Readonly<Record<ExtensionMarketProduct, readonly ExtensionMarketSurface[]>> = {
  quillstead: ['desktop', 'web'],
  kibu: ['desktop', 'web', 'mobile'],
}

const BASE = '/v1/extensions'
const PAGE_SIZE = '50'

/**
 * Parameters appear in the order of the object's keys, and values are encoded, so 'a b' becomes
 * a+b. Without a query there is no question mark.
 */
const get = (path: string, query?: Record<string, string>): ExtensionMarketRequest => ({
  method: 'GET',
  path: `${BASE}${path}${query ? `?${new URLSearchParams(query)}` : ''}`,
  protobuf: false,
})
const send = (method: 'POST' | 'PUT', path: string, body: Record<string, unknown>): ExtensionMarketRequest => ({
  method,
  path: BASE + path,
  protobuf: false,
  body,
})

/**
 * The mapped type demands a builder for every kind and gives each one the fields of its own
 * operation.
 */
const REQUESTS: {
  [Kind in OperationKind]: (operation: OperationOf<Kind>, audience: ExtensionMarketAudience) => ExtensionMarketRequest
} = {
  // The names cross over: scene is sent as category_slug, and category as kind. Either is left out
  // of the query when it is not set, whereas an empty keyword is still sent.
  catalogue: ({ scene, category, keyword, installedOnly, offset }, audience) =>
    get('', {
      ...audience,
      ...(scene !== undefined && { category_slug: scene }),
      ...(category && { kind: category }),
      keyword,
      installed_only: String(installedOnly),
      offset: String(offset),
      limit: PAGE_SIZE,
    }),
  // The copy is for the compiler: an interface does not fit a Record of strings, but a spread of
  // it does.
  inspect: ({ entryId }, audience) => get(`/${entryId}`, { ...audience }),
  connection: ({ entryId }, audience) => get(`/${entryId}/connection`, { ...audience }),
  // The product goes into the query although this is a POST, and the surface is not sent.
  reconcile: ({ entryId }, { product }) => send('POST', `/${entryId}/installation/reconcile?product=${product}`, {}),
  installation: ({ entryId, releaseId, commandId, revision, installed }, audience) =>
    send('PUT', `/${entryId}/installation`, {
      ...audience,
      release_id: releaseId,
      command_id: commandId,
      expected_revision: revision,
      installed,
    }),
  authorize: ({ entryId, commandId, revision, features, authorizationContext }, audience) =>
    send('POST', `/${entryId}/authorizations`, {
      ...audience,
      command_id: commandId,
      installation_revision: revision,
      features,
      ...(authorizationContext && { authorization_context: authorizationContext }),
    }),
  // The flow id is enough, so the audience is left out here and when cancelling.
  authorization: ({ flowId }) => get(`/authorizations/${flowId}`),
  cancelAuthorization: ({ flowId }) => send('POST', `/authorizations/${flowId}/cancel`, {}),
  disconnect: ({ entryId, revision, identity }, { product }) =>
    send('POST', `/${entryId}/connection/disconnect`, {
      product,
      expected_revision: revision,
      ...(identity && { identity }),
    }),
  // Two revisions travel together: installation_revision is that of the installed entry,
  // expected_revision that of the connection being replaced. In an installation request,
  // expected_revision holds the installation's own.
  configureApiKey: ({ entryId, revision, connectionRevision, apiKey, commandId }, audience) =>
    send('PUT', `/${entryId}/connection/api-key`, {
      ...audience,
      installation_revision: revision,
      expected_revision: connectionRevision,
      api_key: apiKey,
      ...(commandId && { command_id: commandId }),
    }),
  configureResources: ({ entryId, revision, connectionRevision, values }, audience) =>
    send('PUT', `/${entryId}/connection/resources`, {
      ...audience,
      installation_revision: revision,
      expected_revision: connectionRevision,
      values,
    }),
  // The flag must come after the spread, as get has already set it to false.
  material: ({ entryId, releaseId, revision }, audience) => ({
    ...get(`/${entryId}/skill-material`, {
      ...audience,
      release_id: releaseId,
      installation_revision: String(revision),
    }),
    protobuf: true,
  }),
  materialize: ({ entryId, releaseId, revision }, audience) => ({
    ...send('POST', `/${entryId}/skill-material`, {
      ...audience,
      release_id: releaseId,
      installation_revision: revision,
    }),
    protobuf: true,
  }),
  // Answered in JSON, unlike the two skill requests above. The surface is 'desktop' whenever this
  // runs, since the other surfaces were refused earlier.
  nativeMaterial: ({ entryId, releaseId, revision, platform, arch }, audience) =>
    get(`/${entryId}/native-material`, {
      ...audience,
      release_id: releaseId,
      installation_revision: String(revision),
      platform,
      arch,
    }),
}
