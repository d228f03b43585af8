/*
 * Puts together the page's client from smaller groups of commands and from the methods written out
 * here. Calls take one of three ways to the shell: reads go through cancellableRead and end with
 * their signal, the operations in PRODUCT_CALLS go through patientInvoke and may be tried again,
 * and device and artifact commands get the bare invoke. Subscriptions use the whole bridge, since
 * they listen as well as send. The client keeps no state of its own.
 */
import { withoutAbsent } from '@quillstead/agent-runtime-product-client/product-record'
import type { ProductConversationCatalogChangeV2 } from '@quillstead/types/conversation-catalog'
import type { AnswerOf, PayloadOf } from '@quillstead/types/desktop-commands'
import type { ProductLedgerRecord } from '@quillstead/types/ledger-records'
import { PRODUCT_CALLS, type ProductCalls } from '@quillstead/types/product-calls'
import type { ProductFilePort } from '@quillstead/types/product-file-port'
import type { AgentRuntimeProductPort, DesktopCatalogPort, StandingGoalPort } from '@quillstead/types/product-port'
import type { ContentRef } from '@quillstead/types/product-record'
import { type ArtifactFileCommands, createArtifactFileCommands } from './artifact-files.ts'
import { cancellableRead, type ReadCommand } from './cancellable-read.ts'
import { DESKTOP_STREAMS } from './desktop-streams.ts'
import { createDeviceCommands, type DeviceCommands, type InvokeCommand } from './device-commands.ts'
import { AgentRuntimeProductOperationUnavailableError } from './errors.ts'
import { patientInvoke } from './patient-invoke.ts'
import { type StreamBridge, subscriptionStream } from './subscription-stream.ts'

/**
 * The page's client of the agent on this device. It doesn't wait until that is ready: whoever reads or sends does so
 * before. What the shell answers comes back unchanged.
 */
export interface DesktopAgentRuntimeClient
  extends AgentRuntimeProductPort, DesktopCatalogPort, DeviceCommands, ArtifactFileCommands {
  /** For content that belongs to no conversation. */
  readTenantContent(reference: ContentRef): Promise<Uint8Array>
  /** Rejects whatever only other services offer. */
  operationUnavailable(operation: string): Promise<never>
}

export interface DesktopClientDependencies extends StreamBridge {
  /**
   * Comes ready-made from the caller and is spread into the client as it is.
   */
  standingGoals: StandingGoalPort
}

export function createDesktopAgentRuntimeClient({
  standingGoals,
  ...bridge
}: DesktopClientDependencies): DesktopAgentRuntimeClient {
  const { invoke } = bridge
  // Shared by the methods below and the file port. Optional members may be undefined here, since
  // the payload goes through withoutAbsent first.
  const read = <Name extends ReadCommand>(command: Name, payload: PayloadOf<Name>[0], signal?: AbortSignal) =>
    cancellableRead(invoke, command, withoutAbsent(payload), signal)

  // Being async, it answers with a rejected promise where a plain function would throw at the
  // caller.
  const operationUnavailable = async (operation: string) => {
    throw new AgentRuntimeProductOperationUnavailableError(operation)
  }

  // Where two groups share a name, the later one wins, so the methods written out below take
  // precedence. Only the product calls get patientInvoke: with its default pause of 250 ms and 40
  // tries, such a call can wait 39 times, about 9.75 seconds, before it passes the switching
  // failure on.
  return {
    ...createDeviceCommands(invoke),
    ...createArtifactFileCommands(invoke),
    ...standingGoals,
    ...createProductCalls(patientInvoke(invoke)),
    files: createFilePort(read),

    getConversation: (conversationId, { signal } = {}) =>
      read('agent_runtime_product_get_conversation', { conversationId }, signal),
    getConversationProjection: (conversationId, preferredSnapshotId, { signal } = {}) =>
      read('agent_runtime_product_get_projection', { conversationId, preferredSnapshotId }, signal),
    // The signal is taken out of the options because it stays in the page; the rest is sent. The
    // options are an object within the payload and so go through withoutAbsent separately.
    getConversationProjectionWindow: (conversationId, { signal, ...options }) =>
      read('agent_runtime_product_get_projection_window', { conversationId, options: withoutAbsent(options) }, signal),
    getConversationReadBootstrap: (conversationId, { signal, ...options } = {}) =>
      read('agent_runtime_product_get_read_bootstrap', { conversationId, options: withoutAbsent(options) }, signal),

    importContent: () => operationUnavailable('importContent'),
    attachContent: () => operationUnavailable('attachContent'),
    readContent: async (reference, signal, conversationId) =>
      asBytes(await read('agent_runtime_product_read_content', { reference, conversationId }, signal)),
    // Sends the same command as readContent but names no conversation. It calls invoke directly,
    // so it can't be cancelled.
    readTenantContent: async (reference) => asBytes(await invoke('agent_runtime_product_read_content', { reference })),
    operationUnavailable,

    listRecords: (conversationId, cursor, limit, { signal } = {}) =>
      read('agent_runtime_product_list_records', { conversationId, cursor, limit }, signal),
    subscribeRecords: (conversationId, cursor, signal, { onConnected } = {}) =>
      subscriptionStream<ProductLedgerRecord>(bridge, {
        kind: DESKTOP_STREAMS.records,
        payload: { conversationId, cursor },
        signal,
        onConnected,
      }),
    // This catalog stream has no filter and so no payload, while the next one sends the lifecycle
    // it is asked for.
    subscribeConversationCatalog: (signal) => subscriptionStream(bridge, { kind: DESKTOP_STREAMS.catalog, signal }),
    subscribeConversationCatalogV2: (lifecycle, signal) =>
      subscriptionStream<ProductConversationCatalogChangeV2>(bridge, {
        kind: DESKTOP_STREAMS.catalogV2,
        payload: { lifecycle },
        signal,
      }),
  }
}

/** Each operation sends its arguments under the names of the table. */
function createProductCalls(send: InvokeCommand): ProductCalls {
  // A table entry maps a command to its operation, followed by the argument names in order. With
  // the names `a` and `b`, a call with 1 and 2 sends { a: 1, b: 2 }. Reordering names in the table
  // would therefore send values under the wrong names.
  const calls = Object.entries(PRODUCT_CALLS).map(([command, [operation, ...names]]) => {
    const call = (...values: unknown[]) => {
      // Values beyond the listed names are dropped; missing ones are undefined until withoutAbsent
      // has run.
      const payload = withoutAbsent(Object.fromEntries(names.map((name, index) => [name, values[index]])))
      return send(command as keyof typeof PRODUCT_CALLS, payload)
    }
    return [operation, call]
  })
  // The cast hides the built object from the type checker, so table and ProductCalls have to be
  // kept in step.
  return Object.fromEntries(calls) as ProductCalls
}

/**
 * The shape of the client's own read, which lets the file port share its handling of signals and
 * absent members.
 */
type Read = <Name extends ReadCommand>(
  command: Name,
  payload: PayloadOf<Name>[0],
  signal?: AbortSignal,
) => Promise<AnswerOf<Name>>

function createFilePort(read: Read): ProductFilePort {
  return {
    listFiles: (target, query, { signal } = {}) => read('agent_runtime_product_list_files', { target, query }, signal),
    // The signal governs the read in the page, while refreshReference is part of the question and
    // is sent.
    inspectFile: (target, file, { signal, refreshReference } = {}) =>
      read('agent_runtime_product_inspect_file', { target, file, refreshReference }, signal),
    readFile: (target, query, { signal } = {}) => read('agent_runtime_product_read_file', { target, query }, signal),
    openFile: (target, file, { signal, includePreview } = {}) =>
      read('agent_runtime_product_open_file', { target, file, includePreview }, signal),
    // Its users may keep or change the bytes.
    readContent: async (target, file, reference, { signal } = {}) =>
      Uint8Array.from(await read('agent_runtime_product_read_file_content', { target, file, reference }, signal)),
  }
}

/**
 * Bytes that already are a Uint8Array are passed on without a copy; a list such as [0, 255]
 * becomes a new array of two bytes.
 */
function asBytes(answer: Uint8Array | readonly number[]): Uint8Array {
  return answer instanceof Uint8Array ? answer : Uint8Array.from(answer)
}
