/*
 * Runs product reads for pages against the port, each under a deadline and with a signal that can
 * end it early. `handle` finds the read in a table, and `#run` registers it, starts the timer and
 * calls the port. Cancelling and releasing only abort the controller; the read's own `finally`
 * then clears the timer and the entry. A read thus stays registered until the port's promise
 * settles.
 */
import type { AnswerOf } from '@quillstead/types/desktop-commands'
import type { ProductReadCommands } from '@quillstead/types/desktop-commands/agent'
import { ownMember } from '@quillstead/types/json-object'
import type { RuntimeProductPort } from '../../agent-runtime-device/product-port/runtime-product-port.ts'
import { CANCEL_PRODUCT_READ } from '../../registry/agent-runtime-commands.ts'
import type { HandledEnvelope } from '../../registry/command-results.ts'
import type { GetProductPort, PageCommands, Payload, PayloadFor } from './handler-state.ts'
import { isPageId } from './sender-id.ts'

/** Reads on the device, each with a deadline. A page may end its reads, and does so by going away. */
export class ProductReadRequests implements PageCommands {
  /** Reads under way by page and the page's own name for them. */
  readonly #pending = new Map<string, AbortController>()

  async handle(command: string, payload: Payload, port: GetProductPort): Promise<HandledEnvelope> {
    if (command === CANCEL_PRODUCT_READ) {
      // A name that isn't pending is ignored, but a malformed one still makes the command fail.
      this.#pending.get(readKey(payload))?.abort()
      return { handled: true }
    }
    const read = ownMember<ProductRead>(READS, command)
    return read ? { handled: true, value: await this.#run(read, payload, port) } : { handled: false }
  }

  releaseSender(pageId: number): void {
    // The colon ends the page id, so releasing page 1 matches `1:a` but not `11:a`.
    for (const [key, read] of this.#pending) if (key.startsWith(`${pageId}:`)) read.abort()
  }

  releaseAll(): void {
    for (const read of this.#pending.values()) read.abort()
  }

  async #run(read: ProductRead, payload: Payload, port: GetProductPort): Promise<unknown> {
    // A read without a name isn't registered, so neither cancelling nor releasing reaches it; its
    // deadline still does.
    const key = payload.readRequestId == null ? null : readKey(payload)
    if (key !== null && this.#pending.has(key)) throw new Error('Duplicate product read request')
    const ended = new AbortController()
    // Registered before the port is called, so a second read of the same name is refused from here
    // on.
    if (key !== null) this.#pending.set(key, ended)

    // Recognised by function identity, which works because the table holds this same `openFile`
    // constant. Only the boolean true earns the longer deadline.
    const isPreview = read === openFile && payload.includePreview === true
    const deadlineMs = isPreview ? PREVIEW_DEADLINE_MS : DEADLINE_MS
    // The reason sets a timeout apart from a cancelled read, whose plain `abort()` gives an
    // `AbortError`.
    const timer = setTimeout(() => ended.abort(new DOMException('The read took too long', 'TimeoutError')), deadlineMs)
    try {
      // The `await` matters: without it `finally` would run at once, stopping the timer and
      // freeing the name while the read goes on. `port()` is called inside the `try` so that its
      // failure frees the name too.
      return await read(port(), payload, { signal: ended.signal, deadlineMs })
    } finally {
      clearTimeout(timer)
      if (key !== null) this.#pending.delete(key)
    }
  }
}

const DEADLINE_MS = 30_000
const PREVIEW_DEADLINE_MS = 120_000

interface Limits {
  signal: AbortSignal
  deadlineMs: number
}

type ProductRead = (port: RuntimeProductPort, payload: Payload, limits: Limits) => Promise<unknown>

/**
 * Requires one entry for each read command except cancelling, so a command added to the type
 * without a read fails to compile.
 */
type Reads = {
  readonly [Name in Exclude<keyof ProductReadCommands, typeof CANCEL_PRODUCT_READ>]: (
    port: RuntimeProductPort,
    payload: PayloadFor<Name>,
    limits: Limits,
  ) => Promise<AnswerOf<Name>>
}

/** Files are described as pages got them from the device. The port tests what is inside. */
type FileTarget = Parameters<RuntimeProductPort['listFiles']>[0]
/**
 * One type for both calls: a query must suit `listFiles` as well as `readFile`.
 */
type FileQuery = Parameters<RuntimeProductPort['listFiles']>[1] & Parameters<RuntimeProductPort['readFile']>[1]
type File = Parameters<RuntimeProductPort['openFile']>[1]

/**
 * Kept outside the table so that `#run` can compare against it.
 */
const openFile: Reads['agent_runtime_product_open_file'] = (port, { target, file, includePreview }, limits) =>
  port.openFile(target as FileTarget, file as File, { ...limits, includePreview: includePreview === true })

/**
 * Where a page sends options, the limits are spread after them, so it can't replace the signal or
 * the deadline.
 */
const READS: Reads = {
  // Takes the signal alone; the deadline still holds, because the timer aborts that signal.
  agent_runtime_product_read_content: (port, { reference, conversationId }, { signal }) =>
    port.readContent(reference, signal, conversationId),
  agent_runtime_product_get_conversation: (port, { conversationId }, limits) =>
    port.getConversation(conversationId, limits),
  agent_runtime_product_get_projection: (port, { conversationId, preferredSnapshotId }, limits) =>
    port.getConversationProjection(conversationId, preferredSnapshotId, limits),
  agent_runtime_product_get_projection_window: (port, { conversationId, options }, limits) =>
    port.getConversationProjectionWindow(conversationId, { ...(options as object | undefined), ...limits }),
  agent_runtime_product_get_read_bootstrap: (port, { conversationId, options }, limits) =>
    port.getConversationReadBootstrap(conversationId, { ...(options as object | undefined), ...limits }),
  agent_runtime_product_list_files: (port, { target, query }, limits) =>
    port.listFiles(target as FileTarget, query as FileQuery, limits),
  // Anything but the boolean true, including a missing value, becomes false.
  agent_runtime_product_inspect_file: (port, { target, file, refreshReference }, limits) =>
    port.inspectFile(target as FileTarget, file as File, { ...limits, refreshReference: refreshReference === true }),
  agent_runtime_product_read_file: (port, { target, query }, limits) =>
    port.readFile(target as FileTarget, query as FileQuery, limits),
  agent_runtime_product_open_file: openFile,
  agent_runtime_product_read_file_content: (port, { target, file, reference }, limits) =>
    port.readFileContent(target as FileTarget, file as File, reference, limits),
  agent_runtime_product_list_records: (port, { conversationId, cursor, limit }, limits) =>
    port.listRecords(conversationId, cursor, limit, limits),
}

/**
 * Builds keys such as `7:a-1`. The pattern allows no colon in a name, so two different pairs of
 * page and name can't give the same key.
 */
function readKey({ senderWebContentsId, readRequestId }: Payload): string {
  const isValid =
    isPageId(senderWebContentsId) && typeof readRequestId === 'string' && /^[A-Za-z0-9-]{1,100}$/.test(readRequestId)
  if (!isValid) throw new Error('Invalid product read identity')
  return `${senderWebContentsId}:${readRequestId}`
}
