/*
 * Follows one sharing from the owner's side over a started relay service: prepare, review,
 * confirm, stop, and then reading what was kept. The sharing client and both retained readers send
 * through the same function to the device's runtime, and the pair of workspace id and operation id
 * names the sharing in their calls. The order is part of the test, since the archive and the
 * history are opened only once the phase is closed.
 */
import { writeFileSync } from 'node:fs'
import path from 'node:path'
import { create } from '@bufbuild/protobuf'
import {
  LocalHostedSharingReplySchema,
  type LocalHostedSharingRequest,
} from '@quillstead/agent-protocol/local_hosted_sharing'
import { hostedProjectCodec as codec } from '@quillstead/project-codec/codec'
import { expect, test } from 'vitest'
import { openDevice } from '../../platform/agent-device/src/projects/device.fixture.ts'
import { startRelayService } from '../../platform/agent-device/src/projects/relay/relay.fixture.ts'
import { readTarArchive } from '../../renderer/shell/archive/tar-reader.ts'
import { ProjectSharingClient } from '../../renderer/features/shared-projects/sharing/project-sharing-client.ts'
import { RetainedArchiveReader } from '../../renderer/features/shared-projects/sharing/retained-archive.ts'
import { RetainedHistoryReader } from '../../renderer/features/shared-projects/sharing/retained-history.ts'

test('an owner shares a folder, and reads files and conversations once that has ended', async () => {
  const service = await startRelayService()
  const device = openDevice(await service.person('ada@example.org'))
  await device.connect()
  // 18 characters repeated 5000 times make 90,000. They are all ASCII, so the string's length is
  // also the file's size in bytes, which the checks below rely on.
  const text = 'Once upon a time. '.repeat(5000)
  writeFileSync(path.join(device.folder, 'novel.md'), text)
  // The owner excludes nothing by hand, yet this file must turn up among the excluded paths of the
  // review and be absent from the archive.
  writeFileSync(path.join(device.folder, '.env'), 'KEY=secret')
  const chat = device.startConversation('The novel')

  const send = async (request: LocalHostedSharingRequest) =>
    create(LocalHostedSharingReplySchema, await device.runtime.hostedSharing(request))
  const client = new ProjectSharingClient(send)
  const operation = crypto.randomUUID()
  await client.prepare(device.workspaceId, operation, 'Novel')
  const reviewed = await client.review(device.workspaceId, operation, { conversations: [chat], excludedPaths: [] })
  expect(reviewed.review).toMatchObject({
    conversations: [{ id: chat, title: 'The novel' }],
    files: [{ path: 'novel.md', kind: 'file', bytes: BigInt(text.length) }],
    excludedPaths: ['.env'],
  })
  // Fetching the review again gives the same value, so the one that is confirmed next is still the
  // one on record.
  expect(await client.getReview(device.workspaceId, operation)).toEqual(reviewed)
  expect((await client.confirm(reviewed)).phase).toBe('active')
  expect((await client.stop(device.workspaceId, operation)).phase).toBe('closed')

  const archive = await new RetainedArchiveReader(send, codec).open(device.workspaceId, operation)
  const pieces: Uint8Array<ArrayBuffer>[] = []
  await archive.export({
    // The copy keeps a piece intact until the blob is built, even if the writer reuses its buffer,
    // and has the ArrayBuffer that the type of `pieces` asks for.
    write: async (_, piece) => void pieces.push(Uint8Array.from(piece)),
    commit: async () => {},
    abort: async () => {},
  })
  const { files } = await readTarArchive(new Blob(pieces))
  // An exact match, so any further file in the archive would fail it.
  expect(files.map((file) => [file.path, file.source.byteLength])).toEqual([['novel.md', BigInt(text.length)]])

  const history = await new RetainedHistoryReader(send, codec).open(device.workspaceId, operation)
  expect(history.initialPage).toEqual({
    conversations: [{ id: chat, title: 'The novel', archived: false }],
    next: undefined,
  })
  const { snapshot, close } = await history.openConversation(chat)
  // The conversation was started but nothing was said in it, so it is kept with no messages.
  expect(snapshot).toMatchObject({ conversation_id: chat, messages: [] })
  close()
  history.close()
})
