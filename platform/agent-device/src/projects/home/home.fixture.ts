/*
 * Lets tests act as members of a shared project, each through lanes of their own. The project and
 * its home come from openKeptHome; added here are the temporary folder, the test device,
 * conversations started through the device's port, and the clients. A client sends each request as
 * an encoded record, takes the next record as the reply, and has the codec check it before
 * decoding. Watching for changes runs on a separate lane that stays open until the test finishes.
 */
import { randomUUID } from 'node:crypto'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { create, fromBinary, type MessageInitShape, toBinary } from '@bufbuild/protobuf'
import { HostedContentRecordSchema } from '@quillstead/agent-protocol/hosted_content'
import {
  type HostedFileQueryReply,
  HostedFileQueryReplySchema,
  HostedFileQueryRequestSchema,
} from '@quillstead/agent-protocol/hosted_file_query'
import { HostedProductChangedSchema } from '@quillstead/agent-protocol/hosted_product_read'
import {
  type HostedProductReply,
  HostedProductReplySchema,
  HostedProductRequestSchema,
} from '@quillstead/agent-protocol/hosted_product_transfer'
import { LocalHostedLanePurpose as Purpose } from '@quillstead/agent-protocol/local_hosted_client'
import { hostedProjectCodec as codec } from '@quillstead/project-codec/codec'
import { onTestFinished } from 'vitest'
import { openTestDevice, startConversation, type TestDevice } from '../../conversations.fixture.ts'
import type { Home, HomeOptions, Lane } from '../contract.ts'
import { type KeptHome, MEMBER, openKeptHome, OWNER, READER } from './kept-home.fixture.ts'

/**
 * Passed on so that tests can take the principals and the home from one module.
 */
export { MEMBER, OWNER, READER }

export interface TestHome extends KeptHome {
  /** Where all of it lies. */
  root: string
  device: TestDevice
  /** A conversation of the workspace, which is part of the project or not. */
  conversation(isShared: boolean, words?: string): Promise<string>
  /** Whoever speaks by a program of their own. */
  member(principalId: string): TestMember
}

/** A project in which one member may do everything, and one may only read. */
export function openTestHome(parts?: HomeOptions['parts']): TestHome {
  const root = mkdtempSync(path.join(tmpdir(), 'home-'))
  const device = openTestDevice()
  // Needs a running test to attach to. The device is closed first, then the folder is removed with
  // all that lies in it.
  onTestFinished(() => {
    device.close()
    rmSync(root, { recursive: true })
  })
  // The kept home gets the same folder and device that the test sees, so what a test does on the
  // device directly reaches the home as well.
  const kept = openKeptHome(root, device, parts)
  const { home, store, workspaceId } = kept
  return {
    ...kept,
    root,
    device,
    async conversation(isShared, words) {
      const chat = await startConversation(device.port, { workspace_id: workspaceId })
      if (words !== undefined) await chat.say(words)
      // Only this call makes the conversation part of the project. Without it the conversation
      // lies in the same workspace but stays the owner's alone.
      if (isShared) store.addConversation(chat.id)
      return chat.id
    },
    member: (principalId) => connect(home, principalId),
  }
}

type Operation = NonNullable<MessageInitShape<typeof HostedProductRequestSchema>['operation']>
type Result = HostedProductReply['result']
type Query = NonNullable<MessageInitShape<typeof HostedFileQueryRequestSchema>['operation']>

export type TestMember = ReturnType<typeof connect>

/**
 * Throws at once if the home refuses the principal, because both lanes are opened before a client
 * is returned.
 */
function connect(home: Home, principalId: string) {
  const control = home.open(Purpose.CONTROL, principalId)
  const content = home.open(Purpose.CONTENT, principalId)

  async function askOn(lane: Lane, operation: Operation, isContent = false): Promise<Result> {
    const requestId = { value: randomUUID() }
    const request = create(HostedProductRequestSchema, { schemaVersion: 1, requestId, operation })
    const record = toBinary(HostedProductRequestSchema, request)
    // On the content lane a request has to be wrapped in a content record, and its reply comes
    // wrapped as well. On the other lanes both travel bare.
    const reply = isContent ? await exchange(lane, 'productRequest', record) : await tell(lane, record)
    codec.validateHostedProductReply(reply, requestId.value)
    return fromBinary(HostedProductReplySchema, reply).result
  }

  return {
    control,
    ask: (operation: Operation) => askOn(control, operation),
    read: (operation: Operation) => askOn(content, operation, true),

    // The caller chooses the transfer id, while the request id is new for each query.
    async files(transferId: string, operation: Query): Promise<HostedFileQueryReply['result']> {
      const query = {
        schemaVersion: 1,
        requestId: { value: randomUUID() },
        transferId: { value: transferId },
        operation,
      }
      const record = toBinary(HostedFileQueryRequestSchema, create(HostedFileQueryRequestSchema, query))
      return fromBinary(HostedFileQueryReplySchema, await exchange(content, 'fileQueryRequest', record)).result
    },

    /** Answers the conversations that change, one after another, and an empty name for other changes. */
    async watch(): Promise<() => Promise<string>> {
      // Changes arrive unasked, so they get their own lane; on the control lane one could be
      // mistaken for the reply to a request.
      const ledger = home.open(Purpose.LEDGER, principalId)
      onTestFinished(ledger.close)
      const { case: answer } = await askOn(ledger, { case: 'watch', value: {} })
      // The watch has to be confirmed before the function is handed out, so a test that changes
      // something afterwards can count on being told.
      if (answer !== 'watching') throw new Error(`The home answers ${answer}`)
      return async () => fromBinary(HostedProductChangedSchema, await ledger.receive()).conversationId!.value
    },
  }
}

function tell(lane: Lane, record: Uint8Array): Promise<Uint8Array> {
  // A lane that takes no more answers false. The test then fails here instead of waiting for a
  // reply that can't come.
  if (!lane.send(record)) throw new Error('The lane is full')
  return lane.receive()
}

async function exchange(
  lane: Lane,
  name: 'productRequest' | 'fileQueryRequest' | 'workspaceRequest',
  inner: Uint8Array,
): Promise<Uint8Array> {
  const record = create(HostedContentRecordSchema, { schemaVersion: 1, body: { case: name, value: inner } })
  const reply = await tell(lane, toBinary(HostedContentRecordSchema, record))
  // Checks the wrapper only. A product reply inside it is checked once more by askOn, against the
  // id of its request.
  codec.validateHostedContentRecord(reply, false)
  return fromBinary(HostedContentRecordSchema, reply).body.value!
}
