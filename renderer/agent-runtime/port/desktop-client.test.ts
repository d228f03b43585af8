/*
 * Runs the desktop client against a shell made of plain objects and checks what is sent to it and
 * what comes back. The tests build their clients with aClient, whose table holds an answer for
 * each command by its short name; an Error there becomes a rejection. Commands land in `sent` in
 * the order of the calls, so the tests can check order and count. Streams need one more step:
 * records may be delivered only after the client has subscribed and listens. The tests cover
 * waiting, cancelling, streams that fail or end, bytes and translated failures.
 */
import { encodeAgentLedgerCursor } from '@quillstead/agent-runtime-product-client/page'
import type { StandingGoalPort } from '@quillstead/types/product-port'
import type { ContentRef } from '@quillstead/types/product-record'
import { expect, test, vi } from 'vitest'
import { DesktopIpcCommandError } from '../../shell/bridge/desktop-bridge.ts'
import { installTranslator } from '../../shell/text/translate.ts'
import { createDesktopAgentRuntimeClient } from './desktop-client.ts'
import type { InvokeCommand } from './device-commands.ts'

/** A shell that answers each command with what stands here, and one who speaks for it. */
function aClient(answers: Record<string, unknown> = {}) {
  // Written before the answer is awaited, so a command that hangs or fails is listed too.
  const sent: { command: string; payload: object }[] = []
  // Set while the client listens and cleared by the function that listen hands back, which is what
  // isListening tells.
  let listener: ((event: { event: string; payload: unknown }) => void) | undefined
  const invoke = async (name: string, payload: unknown = {}) => {
    const command = name.replace(/^agent_runtime_product_/, '')
    sent.push({ command, payload: payload as object })
    // The table is read anew for each command, so a getter can answer differently each time. A
    // promise that doesn't settle keeps the command running.
    const answer = await answers[command]
    if (answer instanceof Error) throw answer
    return answer
  }
  const client = createDesktopAgentRuntimeClient({
    invoke: invoke as InvokeCommand,
    async listen(_event, newListener) {
      listener = newListener
      return () => void (listener = undefined)
    },
    standingGoals: {} as StandingGoalPort,
  })
  const schemaVersion = 'quillstead.desktop.agent-runtime-record-stream.v1'
  return {
    client,
    sent,
    isListening: () => listener !== undefined,
    // The delivery is spread last, so a test can replace the schema version or the subscription
    // id. It throws when nobody listens.
    deliver: (delivery: object) =>
      listener!({ event: '', payload: { schemaVersion, subscriptionId: 'own', ...delivery } }),
  }
}

const switching = (retryAfterMs: number) =>
  new DesktopIpcCommandError({ code: 'DEVICE_PROVIDER_GENERATION_SWITCHING', retryAfterMs })

const reference: ContentRef = { content_id: 'a', media_type: 'text/plain', byte_length: '1', sha256: '' }

test('what the user says waits while the agent gets other tools, and is refused for any other reason', async () => {
  // Two refusals and then an answer: the getter below hands out one per try, so the third try
  // succeeds. The pauses are 1 ms each, which keeps the test short.
  const submitted = [switching(1), switching(1), 'admitted']
  const { client, sent } = aClient({
    get submit_message() {
      return submitted.shift()
    },
    cancel_run: new Error('No'),
  })
  expect(await client.submitMessage('a', {} as never, 'key')).toBe('admitted')
  await expect(client.cancelRun('a', {} as never, 'key')).rejects.toThrow('No')
  // An ordinary Error isn't the switching failure, so patientInvoke throws it on the first try and
  // nothing is sent again.
  expect(sent.filter(({ command }) => command === 'cancel_run')).toHaveLength(1)
})

test('the shell hears of a read that is cancelled while it runs, and of no other', async () => {
  // The content read has no end of its own, so only the abort can settle it.
  const { client, sent } = aClient({ read_content: new Promise(() => {}), get_conversation: {} })
  const over = new AbortController()
  await client.getConversation('a', { signal: over.signal })
  over.abort('enough')
  // The signal has aborted before this read begins: it rejects with the signal's reason and sends
  // nothing. The one command in `sent` is the finished getConversation, whose late abort sends no
  // cancel_read.
  await expect(client.readContent(reference, over.signal)).rejects.toBe('enough')
  expect(sent).toHaveLength(1)

  const running = new AbortController()
  const content = client.readContent(reference, running.signal, 'a')
  // Aborts in the same turn as the call, when the read has been sent but not answered.
  running.abort('enough')
  await expect(content).rejects.toBe('enough')
  const readRequestId = expect.stringMatching(/^[a-z0-9-]{36}$/)
  // Both commands must carry the same id, since that is how the shell is told which read to
  // cancel.
  expect(sent.slice(1)).toEqual([
    { command: 'read_content', payload: { reference, conversationId: 'a', readRequestId } },
    {
      command: 'cancel_read',
      payload: { readRequestId: (sent[1]!.payload as { readRequestId: string }).readRequestId },
    },
  ])
})

const CONVERSATION = '00000000-0000-4000-8000-000000000001'
/**
 * The place as the shell writes it, in camel case. The client has to turn it into an encoded
 * cursor.
 */
const position = { conversationId: CONVERSATION, homeEpoch: '1', afterConversationSeq: '7' }
const compacted = {
  code: 'AGENT_RUNTIME_DEVICE_COMMAND_FAILED',
  runtimeCode: 'CURSOR_COMPACTED',
  runtimeCategory: null,
  message: 'Too old',
  retryable: true,
  retryAfterMs: null,
  correlationId: 'c',
  details: { resumeCursor: position, snapshotId: 's' },
}
/**
 * Each delivery is merged into an error event. Only the first case has what a resumable failure
 * needs: a runtime code, a snapshot and a usable place. Take one away, or set the home epoch to 0,
 * and the plain failure with its code comes out instead. The last case has no error at all; its
 * schema version alone ends the stream.
 */
const failures: [what: string, delivery: object, error: object][] = [
  [
    'says where to go on',
    { error: compacted },
    {
      details: {
        schema_version: 'quillstead.product.agent.v1',
        code: 'cursor_compacted',
        category: 'conflict',
        message: 'Too old',
        retryable: true,
        correlation_id: 'c',
        snapshot_id: 's',
        resume_cursor: encodeAgentLedgerCursor({
          conversation_id: CONVERSATION,
          home_epoch: '1',
          after_conversation_seq: '7',
        }),
      },
    },
  ],
  [
    'doesn’t know the snapshot',
    { error: { ...compacted, details: { resumeCursor: position } } },
    { code: 'CURSOR_COMPACTED' },
  ],
  [
    'names no place in a ledger',
    { error: { ...compacted, details: { resumeCursor: { ...position, homeEpoch: '0' }, snapshotId: 's' } } },
    { code: 'CURSOR_COMPACTED' },
  ],
  ['has no runtime code', { error: { ...compacted, runtimeCode: null } }, { code: compacted.code, message: 'Too old' }],
  ['speaks another language', { schemaVersion: 'v2' }, { message: 'Agent Runtime record stream schema mismatch' }],
]

test.each(failures)('a stream that %s fails after what came before', async (_what, delivery, error) => {
  const { client, sent, deliver, isListening } = aClient({ subscribe_records: { subscriptionId: 'own' } })
  const onConnected = vi.fn()
  const stream = client.subscribeRecords(CONVERSATION, 'cursor', new AbortController().signal, { onConnected })
  const records = stream[Symbol.asyncIterator]()
  const first = records.next()
  // Deliveries before this point could find no listener or no known subscription id.
  await vi.waitFor(() => expect(sent.at(-1)?.command).toBe('activate_records_subscription'))
  deliver({ kind: 'connected' })
  // This one and the next two must be passed over: a record for another subscription, a record
  // event without a record, and an unknown kind.
  deliver({ kind: 'record', record: 1, subscriptionId: 'another' })
  deliver({ kind: 'record' })
  deliver({ kind: 'news', record: 2 })
  for (const record of [3, 4]) deliver({ kind: 'record', record })
  deliver({ kind: 'error', ...delivery })
  // Comes after the end, so it must not be handed out.
  deliver({ kind: 'record', record: 5 })
  // Records 3 and 4 arrived before the failure and are still taken first; only the third call
  // rejects.
  expect([await first, await records.next()].map(({ value }) => value)).toEqual([3, 4])
  await expect(records.next()).rejects.toMatchObject(error)
  expect(onConnected).toHaveBeenCalledOnce()
  // A failed stream also cleans up: it tells the shell and stops listening.
  expect(sent.at(-1)).toEqual({ command: 'unsubscribe_records', payload: { subscriptionId: 'own' } })
  expect(isListening()).toBe(false)
})

test('a subscription that the shell has forgotten is over, and one that it can’t end is a failure', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  for (const [code, outcome] of [
    ['RECORD_SUBSCRIPTION_NOT_OWNED', 'fulfilled'],
    ['RUNTIME_NOT_READY', 'rejected'],
  ]) {
    // The second version of the catalog is ended with the command of the first, so the failure is
    // set there.
    const unsubscribe_conversation_catalog = Object.assign(new Error(code), { code })
    const subscribe_conversation_catalog_v2 = { subscriptionId: 'own' }
    const { client, sent } = aClient({ subscribe_conversation_catalog_v2, unsubscribe_conversation_catalog })
    const end = new AbortController()
    const next = client.subscribeConversationCatalogV2('active', end.signal)[Symbol.asyncIterator]().next()
    // Subscribing and activating are the two commands; an abort before them would test something
    // else.
    await vi.waitFor(() => expect(sent).toHaveLength(2))
    end.abort()
    // allSettled turns a rejection into a value, so one assertion serves both outcomes.
    expect(await Promise.allSettled([next])).toMatchObject([{ status: outcome }])
  }
})

test('parts of a publication are bytes, or refused', async () => {
  const partOf = (bytes: unknown) =>
    aClient({ read_artifact_publication_part: { bytes, sha256: '' } }).client.readArtifactPublicationPart('a', 0, 2)
  const bytes = Uint8Array.of(0, 255)
  for (const answer of [bytes, bytes.buffer, [0, 255]]) expect((await partOf(answer)).bytes).toEqual(bytes)
  // Uint8Array.from would turn 256 into 0 and 1.5 into 1 without complaint, so such lists must be
  // refused before they are converted. Text is refused as well.
  for (const answer of [[256], [1.5], 'AP8=']) await expect(partOf(answer)).rejects.toThrow('bytes are invalid')
})

test('why a presentation is no file is said in the language of the page, and its code stays', async () => {
  const gone = { code: 'ARTIFACT_WORKSPACE_FILE_MISSING' }
  const { client } = aClient({
    open_artifact: Object.assign(new Error('没有'), gone),
    reveal_artifact: Object.assign(new Error('busy'), { code: 'EBUSY' }),
  })
  // Installed after the client was made, so this also shows that the text is looked up when the
  // failure occurs.
  installTranslator({ global: { t: (key) => `text of ${key}` } })
  const message = 'text of desktop.shared.artifacts.failure.deckFileGone'
  await expect(client.openArtifact('a', 'b')).rejects.toMatchObject({ ...gone, message })
  // A code without a text of its own keeps the message it came with.
  await expect(client.revealArtifact('a', 'b')).rejects.toMatchObject({ code: 'EBUSY', message: 'busy' })
})
