/*
 * Carries out what the model screens ask for: saving, checking and removing connections, keeping
 * manual models and picker visibility, and signing in by OAuth. Saving, disconnecting and the
 * changes to models read the stored record first, then send its revision through `#change`, which
 * refreshes the catalog after success and failure alike. Validation, the image model and the
 * start, submission and polling of a sign-in ask the port directly; polling refreshes the catalog
 * once the sign-in is approved. The functions at the end build the draft that is saved and choose
 * its id.
 */
import type { ModelConnectionDraft, ModelOAuthOperation } from '@quillstead/types/desktop-commands/model-connections'
import type {
  ManualModel,
  ModelApiMode,
  ModelConnectionRecord,
  ValidationOutcome,
  VisionAuxModel,
} from '@quillstead/types/model-connections'
import { getLogger } from '../shell/diagnostics/logger.ts'
import { refreshModelCatalog } from './app-model-catalog.ts'
import { requireModelConnectionPort, type ModelConnectionPort } from './model-connection-port.ts'
import type { ModelProviderDescriptor } from './model-records.ts'

/** What is absent or blank stays as it is stored, else as the provider has it. */
export interface ModelConnectionSaveInput {
  provider: ModelProviderDescriptor
  /**
   * Trimmed, and when not blank it takes the place of the descriptor's provider id in the draft.
   */
  providerId?: string
  name?: string
  baseUrl?: string
  apiMode?: ModelApiMode
  /**
   * False is a value of its own here and gets stored. Only an absent one falls back to the stored
   * setting, and to true for a new connection.
   */
  discoverModels?: boolean
  /** Has to be said each time. */
  allowInsecureHttp?: boolean
  /** The key that the user typed. */
  secret?: string
}

/** Some providers look for their models for half a minute, and whoever waits sees that. */
const TIMEOUT_SECONDS = 60

/**
 * The user's model connections, for the screens. Every operation reads the connection anew and names the revision that
 * it has read, so of two changes at once the later one is refused. After a change the catalog is read again.
 */
export class ModelConnectionService {
  readonly refresh: () => Promise<unknown>
  /**
   * Undefined means that the app's port is looked up at each use, so the service can be made
   * before that port exists.
   */
  readonly #givenPort: ModelConnectionPort | undefined

  constructor(port?: ModelConnectionPort, refresh: () => Promise<unknown> = refreshModelCatalog) {
    this.#givenPort = port
    this.refresh = refresh
  }

  /** Null, too, when it can't be read. */
  async connection(connectionId: string): Promise<ModelConnectionRecord | null> {
    return this.#read(connectionId).catch(() => null)
  }

  async save(input: ModelConnectionSaveInput): Promise<ModelConnectionRecord> {
    // When this read fails, the save ends here: nothing has been sent, and the catalog isn't
    // refreshed.
    const stored = await this.#read(input.provider.connectionId)
    const secret = input.secret?.trim()
    // A stored revision of 4 is sent as 4, and no stored record as 0. A secret that is absent or
    // blank leaves its member out of the request. Each save gets an operation id of its own.
    return this.#change((port) =>
      port.upsert({
        connection: draftConnection(input, stored),
        expectedRevision: stored?.revision ?? 0,
        ...(secret && { secret }),
        operationId: `renderer-save-${crypto.randomUUID()}`,
        timeoutSeconds: TIMEOUT_SECONDS,
      }),
    )
  }

  /** There is nothing to do for a provider without a connection. */
  async disconnect({ connectionId }: ModelProviderDescriptor): Promise<void> {
    const stored = await this.#read(connectionId)
    if (stored) await this.#change((port) => port.remove(connectionId, stored.revision))
  }

  /** Asks the provider for its models. The catalog isn't read again. */
  async validate(
    provider: ModelProviderDescriptor,
    options = { timeoutSeconds: TIMEOUT_SECONDS },
  ): Promise<ValidationOutcome> {
    // The check names a connection only by its id, so a provider without a key is connected first.
    // For one that needs a key nothing is created, and the port is asked whether or not something
    // is stored.
    if (needsNoKey(provider)) await this.#readOrCreate(provider)
    return this.#port().validate(provider.connectionId, options)
  }

  async addManualModel(provider: ModelProviderDescriptor, model: ManualModel): Promise<ModelConnectionRecord> {
    const stored = await this.#readOrCreate(provider)
    if (!stored) throw new Error('Connect this provider before adding a model')
    // Uses the id and revision of the record, not the descriptor's id: when the connection was
    // created just now, an endpoint may have got a new id.
    return this.#change((port) => port.manualModelUpsert(stored.connection_id, stored.revision, model))
  }

  async removeManualModel({ connectionId }: ModelProviderDescriptor, modelId: string): Promise<ModelConnectionRecord> {
    // Doesn't create anything, unlike adding a model: without a stored connection there is no
    // model to remove.
    const stored = await this.#read(connectionId)
    if (!stored) throw new Error('Model connection was not found')
    return this.#change((port) => port.manualModelDelete(connectionId, stored.revision, modelId))
  }

  async setModelPickerVisibility(
    provider: ModelProviderDescriptor,
    modelId: string,
    visible: boolean,
  ): Promise<ModelConnectionRecord> {
    const stored = await this.#readOrCreate(provider)
    if (!stored) throw new Error('Model connection was not found')
    return this.#change((port) => port.setPickerVisibility(stored.connection_id, stored.revision, modelId, visible))
  }

  /** The model that describes images for those that can't see. Null, too, when it can't be read. */
  async visionAuxModel(): Promise<VisionAuxModel | null> {
    try {
      // `?? {}` lets a null answer be taken apart like an empty one. A choice counts only when
      // both ids are filled in; with just one of them the answer is null.
      const { connection_id: connectionId, model_id: modelId } = (await this.#port().visionAuxGet()) ?? {}
      return connectionId && modelId ? { connection_id: connectionId, model_id: modelId } : null
    } catch {
      return null
    }
  }

  async setVisionAuxModel(value: { connectionId: string; modelId: string } | null): Promise<VisionAuxModel | null> {
    // Null from the screen becomes an explicit `clear` command. The catalog isn't refreshed.
    return this.#port().visionAuxSet(value ?? { clear: true })
  }

  async startOAuth(provider: ModelProviderDescriptor): Promise<ModelOAuthOperation> {
    const stored = await this.#read(provider.connectionId)
    // The stored name, address, API mode, models and preferences go along, so signing in again to
    // an existing connection sends what it already had. `enabled` is true whatever was stored.
    return this.#port().oauthStart({
      connection: {
        connection_id: provider.connectionId,
        provider_id: provider.providerId,
        kind: provider.kind,
        name: stored?.name || provider.displayName,
        enabled: true,
        discover_models: stored?.discover_models ?? true,
        base_url: stored?.base_url,
        api_mode: stored?.api_mode,
        manual_models: stored?.manual_models,
        model_preferences: stored?.model_preferences,
      },
      providerId: provider.providerId,
      expectedRevision: stored?.revision ?? 0,
      operationId: `renderer-oauth-${crypto.randomUUID()}`,
    })
  }

  async submitOAuth(operation: ModelOAuthOperation, providerId: string, code: string): Promise<unknown> {
    return this.#port().oauthSubmit({ providerId, sessionId: sessionOf(operation), code })
  }

  async pollOAuth(operation: ModelOAuthOperation, providerId: string): Promise<ModelOAuthOperation> {
    const { operationId } = operation
    const next = await this.#port().oauthPoll({ providerId, sessionId: sessionOf(operation), operationId })
    // A caller may poll many times, so the catalog is read again only for an answer that is
    // approved and brings a connection.
    if (next.oauth.status === 'approved' && next.connection) await this.refresh()
    return next
  }

  async importExternalOAuth({ operationId }: ModelOAuthOperation, providerId: string): Promise<ModelOAuthOperation> {
    return this.#change((port) => port.oauthImportExternal({ providerId, operationId }))
  }

  async cancelOAuth({ operationId, oauth }: ModelOAuthOperation, providerId: string): Promise<void> {
    // A sign-in can be cancelled before it has a session, so the member is left out when there is
    // none. Submitting and polling throw in that case.
    const session = oauth.session_id && { sessionId: oauth.session_id }
    await this.#change((port) => port.oauthCancel({ providerId, ...session, operationId }))
  }

  #port(): ModelConnectionPort {
    return requireModelConnectionPort(this.#givenPort)
  }

  /**
   * `async` matters here: it turns the throw of `#port()` into a rejection, and so `connection`
   * can answer null when there is no port at all.
   */
  async #read(connectionId: string): Promise<ModelConnectionRecord | null> {
    return this.#port().get(connectionId)
  }

  async #readOrCreate(provider: ModelProviderDescriptor): Promise<ModelConnectionRecord | null> {
    const stored = await this.#read(provider.connectionId)
    // Creates with the provider alone as input, so the draft consists of defaults. `save` reads
    // the connection once more before it writes. A provider that needs a key gives null, and the
    // caller decides what that means.
    return stored ?? (needsNoKey(provider) ? this.save({ provider }) : null)
  }

  /** A failed change may have left something behind, so the catalog is read again after it, too. */
  async #change<Answer>(change: (port: ModelConnectionPort) => Promise<Answer>): Promise<Answer> {
    let answer: Answer
    try {
      // The `await` has to stand inside the `try`, else a rejected change would skip the refresh
      // below. A missing port is caught here, too.
      answer = await change(this.#port())
    } catch (failure) {
      // Not awaited, so the caller learns of the failure at once. The refresh has its own `catch`,
      // so its error is logged and doesn't replace the one of the change.
      this.refresh().catch((error: unknown) => {
        getLogger('ModelConnections').warn('The models could not be read after a failed change', error)
      })
      throw failure
    }
    // Awaited, so the catalog has been read again before the caller gets the answer. It stands
    // outside the `try`, so a failure here doesn't set off a second refresh.
    await this.refresh()
    return answer
  }
}

export const modelConnectionService = new ModelConnectionService()

/**
 * For texts `||` lets a blank input fall through: a name of ' ' over a stored 'My Halden' stays
 * 'My Halden'. For the flags `??` keeps an explicit false. `allow_insecure_http` is taken from the
 * input alone, so a save that doesn't mention it sends none. What the input can't set, such as the
 * credential reference and the model preferences, is copied from the stored record.
 */
function draftConnection(
  { provider, ...input }: ModelConnectionSaveInput,
  stored: ModelConnectionRecord | null,
): ModelConnectionDraft {
  return {
    connection_id: stored ? provider.connectionId : newConnectionId(provider),
    provider_id: input.providerId?.trim() || provider.providerId,
    kind: provider.kind,
    name: input.name?.trim() || stored?.name || provider.displayName,
    base_url: input.baseUrl?.trim() || stored?.base_url || undefined,
    api_mode: input.apiMode || stored?.api_mode,
    discover_models: input.discoverModels ?? stored?.discover_models ?? true,
    picker_visibility_default: stored?.picker_visibility_default ?? false,
    enabled: true,
    allow_insecure_http: input.allowInsecureHttp || undefined,
    credential_ref: stored?.credential_ref,
    manual_models: unlessEmpty(stored?.manual_models),
    model_preferences: unlessEmpty(stored?.model_preferences),
  }
}

/** Of addresses there may be any number, so each has an id of its own. */
function newConnectionId({ kind, connectionId }: ModelProviderDescriptor): string {
  // `custom:7` is kept, and so is the id of any other kind of provider. An endpoint with some
  // other id, such as a template, gets `custom:` and a random UUID, so two saves from one template
  // make two connections.
  const hasOwnId = kind !== 'custom_endpoint' || connectionId.startsWith('custom:')
  return hasOwnId ? connectionId : `custom:${crypto.randomUUID()}`
}

function needsNoKey({ configuration }: ModelProviderDescriptor): boolean {
  return configuration.credential.mode === 'none'
}

/**
 * Leaves out an empty object as if it were absent, so the draft carries these maps only when they
 * hold something.
 */
function unlessEmpty<Value extends object>(value: Value | undefined): Value | undefined {
  return value && Object.keys(value).length > 0 ? value : undefined
}

/**
 * Fails before any request is sent. The callers are async, so they reject with this error.
 */
function sessionOf({ oauth }: ModelOAuthOperation): string {
  if (!oauth.session_id) throw new Error('OAuth session is unavailable')
  return oauth.session_id
}
