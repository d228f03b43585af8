import type { RuntimeProductPort } from '../../agent-runtime-device/product-port/runtime-product-port.ts'
import type { HandledEnvelope } from '../../registry/command-results.ts'
import { CANCEL_PRODUCT_READ, COMMANDS, type PRODUCT_READ_COMMANDS } from './command-names.ts'
import type { GetProductPort, PageCommands, Payload } from './handler-state.ts'
import { isPageId } from './sender-id.ts'

/** Reads on the device, each with a deadline. A page may end its reads, and does so by going away. */
export class ProductReadRequests implements PageCommands {
  /** Reads under way by page and the page's own name for them. */
  readonly #pending = new Map<string, AbortController>()

  async handle(command: string, payload: Payload, port: GetProductPort): Promise<HandledEnvelope> {
    if (command === CANCEL_PRODUCT_READ) {
      this.#pending.get(readKey(payload))?.abort()
      return { handled: true }
    }
    const read = READS.get(command)
    return read ? { handled: true, value: await this.#run(read, payload, port) } : { handled: false }
  }

  releaseSender(pageId: number): void {
    for (const [key, read] of this.#pending) if (key.startsWith(`${pageId}:`)) read.abort()
  }

  releaseAll(): void {
    for (const read of this.#pending.values()) read.abort()
  }

  async #run(read: ProductRead, payload: Payload, port: GetProductPort): Promise<unknown> {
    const key = payload.readRequestId == null ? null : readKey(payload)
    if (key !== null && this.#pending.has(key)) throw new Error('Duplicate product read request')
    const ended = new AbortController()
    if (key !== null) this.#pending.set(key, ended)

    const isPreview = read === openFile && payload.includePreview === true
    const deadlineMs = isPreview ? PREVIEW_DEADLINE_MS : DEADLINE_MS
    const timer = setTimeout(() => ended.abort(new DOMException('The read took too long', 'TimeoutError')), deadlineMs)
    try {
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

/** Files are described as pages got them from the device. The port tests what is inside. */
type FileTarget = Parameters<RuntimeProductPort['listFiles']>[0]
type FileQuery = Parameters<RuntimeProductPort['listFiles']>[1] & Parameters<RuntimeProductPort['readFile']>[1]
type File = Parameters<RuntimeProductPort['openFile']>[1]

const openFile: ProductRead = (port, { target, file, includePreview }, limits) =>
  port.openFile(target as FileTarget, file as File, { ...limits, includePreview: includePreview === true })

const READS: ReadonlyMap<string, ProductRead> = new Map<(typeof PRODUCT_READ_COMMANDS)[number], ProductRead>([
  [
    COMMANDS.PRODUCT_READ_CONTENT,
    (port, { reference, conversationId }, { signal }) => port.readContent(reference, signal, conversationId),
  ],
  [
    COMMANDS.PRODUCT_GET_CONVERSATION,
    (port, { conversationId }, limits) => port.getConversation(conversationId, limits),
  ],
  [
    COMMANDS.PRODUCT_GET_PROJECTION,
    (port, { conversationId, preferredSnapshotId }, limits) =>
      port.getConversationProjection(conversationId, preferredSnapshotId, limits),
  ],
  [
    COMMANDS.PRODUCT_GET_PROJECTION_WINDOW,
    (port, { conversationId, options }, limits) =>
      port.getConversationProjectionWindow(conversationId, { ...(options as object | undefined), ...limits }),
  ],
  [
    COMMANDS.PRODUCT_GET_READ_BOOTSTRAP,
    (port, { conversationId, options }, limits) =>
      port.getConversationReadBootstrap(conversationId, { ...(options as object | undefined), ...limits }),
  ],
  [
    COMMANDS.PRODUCT_LIST_FILES,
    (port, { target, query }, limits) => port.listFiles(target as FileTarget, query as FileQuery, limits),
  ],
  [
    COMMANDS.PRODUCT_INSPECT_FILE,
    (port, { target, file, refreshReference }, limits) =>
      port.inspectFile(target as FileTarget, file as File, { ...limits, refreshReference: refreshReference === true }),
  ],
  [
    COMMANDS.PRODUCT_READ_FILE,
    (port, { target, query }, limits) => port.readFile(target as FileTarget, query as FileQuery, limits),
  ],
  [COMMANDS.PRODUCT_OPEN_FILE, openFile],
  [
    COMMANDS.PRODUCT_READ_FILE_CONTENT,
    (port, { target, file, reference }, limits) =>
      port.readFileContent(target as FileTarget, file as File, reference, limits),
  ],
  [
    COMMANDS.PRODUCT_LIST_RECORDS,
    (port, { conversationId, cursor, limit }, limits) => port.listRecords(conversationId, cursor, limit, limits),
  ],
])

function readKey({ senderWebContentsId, readRequestId }: Payload): string {
  const isValid =
    isPageId(senderWebContentsId) && typeof readRequestId === 'string' && /^[A-Za-z0-9-]{1,100}$/.test(readRequestId)
  if (!isValid) throw new Error('Invalid product read identity')
  return `${senderWebContentsId}:${readRequestId}`
}
