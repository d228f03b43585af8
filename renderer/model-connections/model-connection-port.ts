/*
 * Turns the shell's connection commands into promise-returning methods with named arguments. Each
 * method goes through one wrapper that awaits `ready` and then asks the desktop bridge, so when
 * `ready` rejects, the call fails and nothing is sent. Where the shell wraps a record, the
 * provider list or the image model in an answer object, that wrapping is taken off here. The
 * accessor at the end hands out the port of the desktop client, or throws an error with a code
 * when there is none.
 */
import type {
  ManualModel,
  ModelConnectionRecord,
  ModelProviderRow,
  ValidationOutcome,
  VisionAuxModel,
} from '@quillstead/types/model-connections'
import type {
  ChosenModel,
  ModelConnectionUpsert,
  ModelOAuthOperation,
} from '@quillstead/types/desktop-commands/model-connections'
import { askDesktop } from '../shell/bridge/desktop-bridge.ts'
import { desktopClientPorts } from '../shell/bridge/desktop-client-ports.ts'

/**
 * Merges into the interface declared there, so `desktopClientPorts.connections` has a type
 * wherever it is read. This assigns no value.
 */
declare module '../shell/bridge/desktop-client-ports.ts' {
  interface DesktopClientPorts {
    connections: ModelConnectionPort
  }
}

/**
 * The commands by which the shell manages the user's connections. A change names the revision that it was made against,
 * 0 for a new connection. Failures carry the shell's codes.
 */
export interface ModelConnectionPort {
  list(): Promise<ModelProviderRow[]>
  get(connectionId: string): Promise<ModelConnectionRecord | null>
  upsert(request: ModelConnectionUpsert): Promise<ModelConnectionRecord>
  remove(connectionId: string, expectedRevision: number): Promise<void>
  validate(connectionId: string, options?: { timeoutSeconds?: number }): Promise<ValidationOutcome>
  manualModelUpsert(connectionId: string, expectedRevision: number, model: ManualModel): Promise<ModelConnectionRecord>
  manualModelDelete(connectionId: string, expectedRevision: number, modelId: string): Promise<ModelConnectionRecord>
  setPickerVisibility(
    connectionId: string,
    expectedRevision: number,
    modelId: string,
    visible: boolean,
  ): Promise<ModelConnectionRecord>
  visionAuxGet(): Promise<VisionAuxModel | null>
  visionAuxSet(value: ChosenModel): Promise<VisionAuxModel | null>
  /** The user's choice for new conversations, for work that begins without a page. */
  defaultModelSet(value: ChosenModel): Promise<void>
  oauthStart(
    request: Omit<ModelConnectionUpsert, 'secret' | 'timeoutSeconds'> & { providerId: string },
  ): Promise<ModelOAuthOperation>
  oauthSubmit(request: { providerId: string; sessionId: string; code: string }): Promise<unknown>
  oauthPoll(request: { providerId: string; sessionId: string; operationId: string }): Promise<ModelOAuthOperation>
  oauthImportExternal(request: { providerId: string; operationId: string }): Promise<ModelOAuthOperation>
  oauthCancel(request: { providerId: string; sessionId?: string; operationId: string }): Promise<void>
}

/** Before each command it waits for `ready`: until then the shell would answer for whoever was signed in last. */
export function createModelConnectionPort({ ready }: { ready(): Promise<unknown> }): ModelConnectionPort {
  // Typed as `askDesktop` itself, so each command keeps its own payload and answer types. `ready`
  // is called for every command, not once when the port is made, so a promise that it returns
  // later on counts as well.
  const run: typeof askDesktop = async (command, ...payload) => {
    await ready()
    return askDesktop(command, ...payload)
  }
  // Takes the pending answer, not its result, so a refused command rejects the port's method with
  // the same error, its code included.
  const connectionIn = async <Connection>(answer: Promise<{ connection: Connection }>) => (await answer).connection

  return {
    list: async () => (await run('model_connection_list')).providers,
    get: (connectionId) => connectionIn(run('model_connection_get', { connectionId })),
    upsert: (request) => connectionIn(run('model_connection_upsert', request)),
    remove: (connectionId, expectedRevision) => run('model_connection_delete', { connectionId, expectedRevision }),
    // `connectionId` follows the spread, so nothing in `options` can replace it. Without options
    // the spread adds nothing.
    validate: (connectionId, options) => run('model_connection_validate', { ...options, connectionId }),

    manualModelUpsert: (connectionId, expectedRevision, model) =>
      connectionIn(run('model_manual_model_upsert', { connectionId, expectedRevision, model })),
    manualModelDelete: (connectionId, expectedRevision, modelId) =>
      connectionIn(run('model_manual_model_delete', { connectionId, expectedRevision, modelId })),
    setPickerVisibility: (connectionId, expectedRevision, modelId, visible) =>
      connectionIn(run('model_picker_visibility_set', { connectionId, expectedRevision, modelId, visible })),

    visionAuxGet: async () => (await run('model_vision_aux_get')).vision_aux,
    visionAuxSet: async (value) => (await run('model_vision_aux_set', value)).vision_aux,

    defaultModelSet: (value) => run('model_default_set', value),

    oauthStart: (request) => run('model_oauth_start', request),
    oauthSubmit: (request) => run('model_oauth_submit', request),
    oauthPoll: (request) => run('model_oauth_poll', request),
    oauthImportExternal: (request) => run('model_oauth_import_external', request),
    oauthCancel: (request) => run('model_oauth_cancel', request),
  }
}

/** Outside the desktop client nobody manages connections. */
export function requireModelConnectionPort(port = desktopClientPorts.connections): ModelConnectionPort {
  // The parameter's default is evaluated at each call, so a port that is set after this module has
  // loaded is still found. An explicit `undefined` takes the default, too, and that is how a
  // service made without a port gets the one of the app.
  if (port) return port
  const code = 'DIRECT_MODEL_CONNECTION_OWNER_NOT_RELEASED'
  throw Object.assign(new Error('Direct model connection owner is not released'), { code })
}
