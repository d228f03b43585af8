/*
 * Asks the home over a lane to tell of changes, then gathers the change records that follow into
 * few calls. The handshake races against a timeout and reads one record as its reply. The reading
 * loop starts after that, since both take records from the same lane and would otherwise steal
 * them from each other. From then on, names collect in a set until a timer tells them, and a
 * failure in reading or telling closes the lane.
 */
import { create, toBinary } from '@bufbuild/protobuf'
import { decodeReply } from '@quillstead/agent-protocol/codec'
import { HostedProductChangedSchema } from '@quillstead/agent-protocol/hosted_product_read'
import {
  HostedProductReplySchema,
  HostedProductRequestSchema,
} from '@quillstead/agent-protocol/hosted_product_transfer'
import type { HostedProjectCodec } from '@quillstead/project-codec/codec'
import type { RecordPipe } from '../ports.ts'

export type LedgerWatchCheck = Pick<
  HostedProjectCodec,
  'validateHostedProductRequest' | 'validateHostedProductReply' | 'validateHostedProductChanged'
>

const HANDSHAKE_TIMEOUT_MS = 30_000
const FULL_PIPE_PAUSE_MS = 10
const GATHER_MS = 100
const MAX_GATHERED = 1024

/**
 * Tells of conversations that have changed, each but once for a burst of changes. Without a name, all of them may have.
 * Resolves when the home has agreed. From then on, the watch ends with the lane.
 */
export async function watchSharedLedger(
  lane: RecordPipe,
  codec: LedgerWatchCheck,
  onChange: (conversationId?: string) => void,
  onFailure: (reason: Error) => void,
): Promise<void> {
  const { promise: timeout, reject } = Promise.withResolvers<never>()
  const life = new AbortController()
  const timer = setTimeout(() => {
    const reason = new Error('Shared watch handshake timed out')
    // Losing the race does not stop the handshake. This ends its sending loop after the current
    // pause.
    life.abort(reason)
    lane.close()
    reject(reason)
  }, HANDSHAKE_TIMEOUT_MS)
  try {
    await Promise.race([shakeHands(lane, codec, life.signal), timeout])
  } finally {
    // Left running, the timer would close a lane that has long been agreed on.
    clearTimeout(timer)
  }
  followChanges(lane, codec, onChange, onFailure)
}

async function shakeHands(lane: RecordPipe, codec: LedgerWatchCheck, signal: AbortSignal): Promise<void> {
  const requestId = crypto.randomUUID()
  const request = toBinary(
    HostedProductRequestSchema,
    create(HostedProductRequestSchema, {
      schemaVersion: 1,
      requestId: { value: requestId },
      operation: { case: 'watch', value: {} },
    }),
  )
  codec.validateHostedProductRequest(request)
  while (!lane.trySendRecord(request)) {
    await new Promise((resolve) => setTimeout(resolve, FULL_PIPE_PAUSE_MS))
    // Checked after the pause and before the next try, so that no request goes out once the time
    // is up.
    signal.throwIfAborted()
  }
  const reply = await lane.receiveRecord()
  codec.validateHostedProductReply(reply, requestId)
  const { result } = decodeReply(HostedProductReplySchema, reply)
  if (result.case !== 'watching') throw new Error('Home did not accept the shared watch')
}

function followChanges(
  lane: RecordPipe,
  codec: LedgerWatchCheck,
  onChange: (conversationId?: string) => void,
  onFailure: (reason: Error) => void,
): void {
  const changed = new Set<string>()
  let hasAnyChanged = false
  let timer: ReturnType<typeof setTimeout> | undefined

  const fail = (error: unknown, otherwise: string) => {
    clearTimeout(timer)
    lane.close()
    onFailure(error instanceof Error ? error : new Error(otherwise))
  }

  const tell = () => {
    // Copied, because the set is emptied before the listener is called. What it finds is then a
    // fresh burst, even if it throws.
    const conversations = hasAnyChanged ? [undefined] : [...changed]
    timer = undefined
    hasAnyChanged = false
    changed.clear()
    try {
      for (const conversationId of conversations) onChange(conversationId)
    } catch (error) {
      fail(error, 'Shared change consumer failed')
    }
  }

  const gather = (conversationId: string | undefined) => {
    // With 1024 names in the set, the next record makes it all, even if its name is already among
    // them. The names are dropped, since a call without one covers them.
    if (!conversationId || changed.size === MAX_GATHERED) {
      hasAnyChanged = true
      changed.clear()
    } else if (!hasAnyChanged) {
      changed.add(conversationId)
    }
    // The first change starts the timer and later ones do not push it back. Changes at 0, 60 and
    // 90 ms are told together at 100 ms, so a steady stream cannot hold them up.
    timer ??= setTimeout(tell, GATHER_MS)
  }

  const read = async () => {
    for (;;) {
      const record = await lane.receiveRecord()
      codec.validateHostedProductChanged(record)
      gather(decodeReply(HostedProductChangedSchema, record).conversationId?.value)
    }
  }
  // The loop has no other end than an error. Names still waiting for the timer are then not told.
  read().catch((error: unknown) => fail(error, 'Shared watch closed'))
}
