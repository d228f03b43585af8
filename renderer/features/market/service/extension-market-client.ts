/*
 * Turns operations of the application market into requests, sends them and checks the answers
 * before handing them on. One factory supplies a sender that uses plain HTTP for JSON and a
 * separate transport for protobuf; the other builds the client on any sender. Entries handed in
 * are decoded again before use, so a request is built from checked fields. Around the sending,
 * `guard` makes sure that the owner is still there and the call is still wanted. An answer that
 * doesn't fit what was asked ends in an error.
 */
import { isJsonObject } from '@quillstead/types/json-object'
import type { HttpClient } from '../../../shell/http/http-client.ts'
import { throwIfReadAborted } from '../../../shell/support/abortable-read.ts'
import { requireCanonicalUuid } from '../base/checks.ts'
import {
  decodeExtensionAuthorizationFlow,
  decodeExtensionConnection,
  type ExtensionAuthorizationFlow,
  type ExtensionConnection,
  type ExtensionIdentity,
} from './extension-connection.ts'
import type { AuthorizationContext, ExtensionMarketOperation } from './extension-operation.ts'
import {
  decodeExtensionCatalogueEntry,
  decodeExtensionCataloguePage,
  decodeMarketReplyData,
  type ExtensionCatalogueEntry,
  type ExtensionCataloguePage,
  type ExtensionKind,
} from './extension-records.ts'
import {
  buildExtensionMarketRequest,
  type ExtensionMarketAudience,
  type ExtensionMarketRequest,
} from './extension-request.ts'
import { decodeNativeMaterial, type NativeMaterialReceipt } from './native-material.ts'
import type { ProtobufMarketTransport } from './protobuf-transport.ts'
import { INVALID_RESPONSE } from './record-rules.ts'
import { createSkillImportClient, type InstalledMarketSkill, type SkillImportClient } from './skill-import-client.ts'
import { decodeSkillImportReply, type SkillImportOperation } from './skill-import-operation.ts'

/**
 * The applications that the cloud service has for the account, what is installed of them, and their accounts in outside
 * services. Who changes an entry hands over the entry as it was last seen; the service refuses an older one.
 */
export interface ExtensionMarketClient extends ExtensionMarketAudience {
  list(query: ExtensionCatalogueQuery, signal: AbortSignal): Promise<ExtensionCataloguePage>
  inspect(entryId: string, signal: AbortSignal): Promise<ExtensionCatalogueEntry>
  /** Installing an installed entry brings its current release. */
  setInstalled(
    entry: ExtensionCatalogueEntry,
    installed: boolean,
    commandId: string,
    signal: AbortSignal,
  ): Promise<void>
  /** Has the service look again whether the devices have followed. */
  reconcile(entryId: string, signal: AbortSignal): Promise<void>
  connection(entryId: string, signal: AbortSignal): Promise<ExtensionConnection>
  authorize(
    entry: ExtensionCatalogueEntry,
    features: readonly string[],
    commandId: string,
    signal: AbortSignal,
    context?: AuthorizationContext,
  ): Promise<ExtensionAuthorizationFlow>
  observeAuthorization(flowId: string, signal: AbortSignal): Promise<ExtensionAuthorizationFlow>
  cancelAuthorization(flowId: string, signal: AbortSignal): Promise<ExtensionAuthorizationFlow>
  configureApiKey(
    entry: ExtensionCatalogueEntry,
    connectionRevision: number,
    apiKey: string,
    signal: AbortSignal,
  ): Promise<void>
  disconnect(
    entry: ExtensionCatalogueEntry,
    connectionRevision: number,
    signal: AbortSignal,
    identity?: ExtensionIdentity,
  ): Promise<void>
  /**
   * Optional for implementations, so a caller has to see whether it is there.
   */
  configureResources?(
    entry: ExtensionCatalogueEntry,
    connectionRevision: number,
    values: Readonly<Record<string, string>>,
    signal: AbortSignal,
  ): Promise<void>
  /** What exactly is published for a device, such as "linux-x64". */
  nativeMaterial?(entry: ExtensionCatalogueEntry, target: string, signal: AbortSignal): Promise<NativeMaterialReceipt>
  /**
   * Absent when the client was built without a reader of installed skills.
   */
  readonly skillMaterial?: SkillMaterialClient
  newCommandId(): string
}

/** The skill that an entry installs for the account. */
export interface SkillMaterialClient {
  install(entry: ExtensionCatalogueEntry, signal: AbortSignal): Promise<SkillImportOperation>
  /**
   * Answers undefined when the service has nothing to tell about the skill.
   */
  observe(entry: ExtensionCatalogueEntry, signal: AbortSignal): Promise<SkillImportOperation | undefined>
  readInstalled(entry: ExtensionCatalogueEntry, signal: AbortSignal): Promise<InstalledMarketSkill | undefined>
}

export interface ExtensionCatalogueQuery {
  /** The slug of a category. */
  readonly scene?: string
  readonly kind?: ExtensionKind
  readonly keyword: string
  readonly installedOnly: boolean
  readonly offset: number
}

/** Answers parsed JSON, or the bytes of a message, of which there may be none. */
export type SendMarketRequest = (request: ExtensionMarketRequest, signal: AbortSignal) => Promise<unknown>

/**
 * Without `transport`, JSON operations still work, but the client has no `skillMaterial`, and an
 * operation that needs protobuf is refused.
 */
export function createExtensionMarketHttpClient(
  http: Pick<HttpClient, 'get' | 'post' | 'put'>,
  audience: ExtensionMarketAudience,
  newCommandId: () => string,
  assertOwner?: () => void,
  transport?: ProtobufMarketTransport,
): ExtensionMarketClient {
  const { surface } = audience
  const skills = transport && createSkillImportClient(transport, surface, newCommandId)

  // The built request itself says which way it goes, through its `protobuf` mark.
  const send: SendMarketRequest = ({ method, path, protobuf, body }, signal) => {
    if (!protobuf) {
      if (method === 'GET') return http.get(path, { signal })
      return method === 'POST' ? http.post(path, body, { signal }) : http.put(path, body, { signal })
    }
    // Refused before anything is sent. `exchange` calls this from an async function, so the caller
    // sees a rejected promise and no direct throw.
    if (!transport || method === 'PUT') throw new Error(INVALID_RESPONSE)
    // The body is passed as JSON text, and the key is left out when there is none.
    return transport.request(path, { method, signal, ...(body && { body: JSON.stringify(body) }) })
  }
  return createExtensionMarketClient(send, audience, newCommandId, assertOwner, skills?.readInstalled)
}

/** Without a reader of installed skills, the client has no material of skills either. */
export function createExtensionMarketClient(
  send: SendMarketRequest,
  { product, surface }: ExtensionMarketAudience,
  newCommandId: () => string,
  assertOwner: () => void = () => {},
  readInstalledSkill?: SkillImportClient['readInstalled'],
): ExtensionMarketClient {
  // A frozen copy, so later changes to the caller's object affect neither the requests nor the
  // fields of the client.
  const audience = Object.freeze({ product, surface })
  // Nobody should find out later that there is no such market.
  buildExtensionMarketRequest({ kind: 'catalogue', keyword: '', installedOnly: false, offset: 0 }, audience)

  /** What arrives for an owner who has left, or for nobody any more, is dropped. */
  async function guard<Answer>(signal: AbortSignal, ask: () => Promise<Answer>): Promise<Answer> {
    // Runs on both sides of the call. Beforehand it keeps a request from being sent in vain;
    // afterwards it stops an answer that came too late. A failure of `ask` itself passes through
    // unchanged.
    const check = () => {
      assertOwner()
      throwIfReadAborted(signal)
    }
    check()
    const answer = await ask()
    check()
    return answer
  }

  // The request is built inside the guarded function, so an operation that can't be built rejects
  // in the same way as a failed call. The reply is handed back as it came.
  const exchange = (operation: ExtensionMarketOperation, signal: AbortSignal) =>
    guard(signal, async () => send(buildExtensionMarketRequest(operation, audience), signal))
  const ask = async (operation: ExtensionMarketOperation, signal: AbortSignal) =>
    decodeMarketReplyData(await exchange(operation, signal))
  // For operations without a result. The reply is still decoded, so a refusal in it reaches the
  // caller; just its data is dropped.
  const tell = async (operation: ExtensionMarketOperation, signal: AbortSignal) => {
    await ask(operation, signal)
  }
  // Used for entries from the service and for those that callers hand in. Both are held against
  // this client's product and surface.
  const check = (entry: unknown) => decodeExtensionCatalogueEntry(entry, product, surface)

  // Shared by installing and observing, which differ in the kind of request and in what they make
  // of a missing reply.
  async function exchangeMaterial(kind: 'material' | 'materialize', value: unknown, signal: AbortSignal) {
    const entry = check(value)
    const { release, installation } = entry
    const { market_skill_id: marketSkillId, skill_version_id: marketVersionId } = release
    // The installed release has to be the one on offer. If release A is installed and the entry
    // already offers B, nothing is asked for and the call is refused.
    const isCurrent = installation.installed && installation.release_id === release.id
    if (entry.kind !== 'skill' || !isCurrent || !marketSkillId || !marketVersionId) return refuse()
    const request = { kind, entryId: entry.id, releaseId: release.id, revision: installation.revision }
    const reply = await exchange(request, signal)
    // Not an error at this point: `observe` passes it on as nothing to tell, and `install` turns
    // it into a refusal.
    if (reply === undefined) return undefined
    if (!(reply instanceof Uint8Array)) return refuse()
    const operation = decodeSkillImportReply(reply, { surface, marketSkillId, marketVersionId })
    const { accountInstallation, disposition } = operation
    // The reply holds the revision as text, so an installation at revision 7 has to match "7".
    // This keeps out an operation that belongs to an older state of the entry.
    const isOfEntry =
      accountInstallation?.product === product && accountInstallation.revision === String(installation.revision)
    return isOfEntry && disposition === 'install' ? operation : refuse()
  }

  return Object.freeze<ExtensionMarketClient>({
    ...audience,
    newCommandId,

    async list({ scene, kind, keyword, installedOnly, offset }, signal) {
      // The operation calls the kind `category`, while the slug of a category travels as `scene`.
      // Either is left out when it isn't set.
      const filter = { ...(scene && { scene }), ...(kind && { category: kind }) }
      const data = await ask({ kind: 'catalogue', keyword, installedOnly, offset, ...filter }, signal)
      return decodeExtensionCataloguePage(data, product, surface)
    },

    async inspect(entryId, signal) {
      const entry = check(await ask({ kind: 'inspect', entryId }, signal))
      // A valid entry is not enough; it has to be the one that was asked for.
      return entry.id === entryId ? entry : refuse()
    },

    async setInstalled(value, installed, commandId, signal) {
      const { id: entryId, release, installation } = check(value)
      // Installing names the release on offer, removing names the one that is installed. Removing
      // an entry without an installed release therefore fails here, before anything is sent.
      const releaseId = requireCanonicalUuid(installed ? release.id : installation.release_id)
      const { revision } = installation
      const data = await ask({ kind: 'installation', entryId, releaseId, revision, installed, commandId }, signal)
      // The command has to come back as well, so the confirmation of another command isn't taken
      // for this one.
      repeats(data, { command_id: commandId, entry_id: entryId, product })
    },

    reconcile: (entryId, signal) => tell({ kind: 'reconcile', entryId }, signal),

    connection: async (entryId, signal) =>
      decodeExtensionConnection(await ask({ kind: 'connection', entryId }, signal)),

    async authorize(value, features, commandId, signal, context) {
      const { id: entryId, installation } = check(value)
      // An empty context counts as none: with `{}` this is false, and the field is left out of the
      // operation.
      const authorizationContext = context && Object.keys(context).length > 0 && context
      const operation: ExtensionMarketOperation = {
        kind: 'authorize',
        entryId,
        revision: installation.revision,
        features: [...features],
        commandId,
        ...(authorizationContext && { authorizationContext }),
      }
      return decodeExtensionAuthorizationFlow(await ask(operation, signal))
    },

    observeAuthorization: async (flowId, signal) =>
      decodeExtensionAuthorizationFlow(await ask({ kind: 'authorization', flowId }, signal)),

    cancelAuthorization: async (flowId, signal) =>
      decodeExtensionAuthorizationFlow(await ask({ kind: 'cancelAuthorization', flowId }, signal)),

    async configureApiKey(value, connectionRevision, apiKey, signal) {
      const { id: entryId, installation } = check(value)
      const { revision } = installation
      // The caller has no part in this identifier, unlike in `setInstalled` and `authorize`.
      // Calling again asks for a new one.
      const commandId = newCommandId()
      await tell({ kind: 'configureApiKey', entryId, revision, connectionRevision, apiKey, commandId }, signal)
    },

    // `revision` is that of the connection here, as the interface says. Elsewhere in this client
    // the field of that name holds the revision of the installation.
    async disconnect(value, revision, signal, identity) {
      const { id: entryId } = check(value)
      await tell({ kind: 'disconnect', entryId, revision, ...(identity && { identity }) }, signal)
    },

    // Sends both revisions: that of the installation from the entry, and that of the connection
    // from the caller.
    async configureResources(value, connectionRevision, values, signal) {
      const { id: entryId, installation } = check(value)
      const { revision } = installation
      await tell({ kind: 'configureResources', entryId, revision, connectionRevision, values }, signal)
    },

    async nativeMaterial(value, target, signal) {
      const { id: entryId, release, installation } = check(value)
      // "linux-x64" gives platform "linux" and architecture "x64". "linux" lacks the second part
      // and "linux-x64-a" has a third, so both are refused below.
      const [platform, arch, ...rest] = target.split('-')
      if (surface !== 'desktop' || !release.component_id || !arch || rest.length > 0) return refuse()
      const { revision } = installation
      // The request's own rules know which platforms there are.
      const operation = { kind: 'nativeMaterial', entryId, releaseId: release.id, revision, platform, arch }
      // The cast is needed because platform and architecture are plain text to the compiler.
      const data = await ask(operation as ExtensionMarketOperation, signal)
      // Compared before decoding, so material for another release, revision or device isn't read
      // at all.
      repeats(data, {
        entry_id: entryId,
        release_id: release.id,
        installation_revision: revision,
        component_id: release.component_id,
        platform,
        arch,
        version: release.version,
      })
      return decodeNativeMaterial(data)
    },

    ...(readInstalledSkill && {
      skillMaterial: {
        // Asking for an installation has to yield an operation, so a missing reply is refused
        // here.
        install: async (entry, signal) => (await exchangeMaterial('materialize', entry, signal)) ?? refuse(),
        observe: (entry, signal) => exchangeMaterial('material', entry, signal),
        async readInstalled(value, signal) {
          // Needs just the two identifiers of the skill. Unlike the calls above, it doesn't ask
          // whether the entry's current release is installed.
          const { market_skill_id: marketSkillId, skill_version_id: marketVersionId } = check(value).release
          if (!marketSkillId || !marketVersionId) return refuse()
          // The reader doesn't pass through `exchange`, so the checks of owner and signal are put
          // around it here.
          return guard(signal, () => readInstalledSkill({ marketSkillId, marketVersionId }, signal))
        },
      },
    }),
  })
}

/**
 * Its return type lets it stand in place of a value, as in `?? refuse()`, and the compiler knows
 * that nothing follows.
 */
function refuse(): never {
  throw new Error(INVALID_RESPONSE)
}

/** An answer has to say what it is for. */
function repeats(data: unknown, expected: Readonly<Record<string, unknown>>): void {
  const fields = isJsonObject(data) ? data : refuse()
  // Compared strictly, so 3 and "3" differ and a missing field is refused. Fields beyond the
  // expected ones are ignored.
  for (const [name, value] of Object.entries(expected)) if (fields[name] !== value) refuse()
}
