/*
 * Plays whole sharings between devices and a relay service started for the test. The first test
 * goes from private to closed and then reads what was kept; the second confirms without a
 * connection and ends the project while away from its service. `openPage` holds the client handle
 * that its calls share, so `state` must run before `execute` or `ask`. Changes that reach a device
 * only later are waited for with `vi.waitFor`.
 */
import { randomUUID } from 'node:crypto'
import { readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { create, fromBinary, type MessageInitShape, toBinary } from '@bufbuild/protobuf'
import {
  HostedProductReplySchema,
  HostedProductRequestSchema,
} from '@quillstead/agent-protocol/hosted_product_transfer'
import {
  HostedResidentState,
  type HostedProjectExecuteRequestSchema,
} from '@quillstead/agent-protocol/local_hosted_client'
import { HostedSharingPhase as Phase } from '@quillstead/agent-protocol/local_hosted_sharing'
import { expect, onTestFinished, test, vi } from 'vitest'
import { openDevice } from './device.fixture.ts'
import { startRelayService } from './relay/relay.fixture.ts'

type ClientAction = NonNullable<MessageInitShape<typeof HostedProjectExecuteRequestSchema>['action']>
type Operation = NonNullable<MessageInitShape<typeof HostedProductRequestSchema>['operation']>

test('a folder is shared as it was read, reached by members alone, and stays with its owner', async () => {
  const service = await startRelayService()
  const [ada, ben] = [await service.person('ada@example.org'), await service.person('ben@example.org')]
  const [home, other] = [openDevice(ada), openDevice(ben)]
  for (const device of [home, other]) await device.connect()
  const write = (name: string, text: string) => writeFileSync(path.join(home.folder, name), text)
  write('novel.md', 'Once upon a time')
  write('plan.md', 'Kill him')
  // Excluded without being asked for: the selection names only `plan.md`, yet the disclosure lists
  // `.env` as well.
  write('.env', 'KEY=secret')
  const chosen = home.startConversation('The novel')
  // Not among the chosen conversations, so the disclosure and the catalogs below must show one
  // title and not two.
  home.startConversation('The surprise')

  const operation = randomUUID()
  expect((await home.share(undefined, { case: 'status', value: {} })).status).toMatchObject({ phase: Phase.PRIVATE })
  const prepared = await home.share(operation, { case: 'prepare', value: { name: 'Novel' } })
  expect(prepared.status).toMatchObject({ phase: Phase.FENCED, pendingRuns: 0 })
  const selection = { conversationIds: [{ value: chosen }], excludedPaths: ['plan.md'] }
  const review = await home.share(operation, { case: 'review', value: selection })
  expect(review.status?.phase).toBe(Phase.REVIEWED)
  expect(review.fileTree?.entries.map(({ relativePath }) => relativePath)).toEqual(['novel.md'])
  expect(review.disclosure).toMatchObject({
    conversations: [{ title: 'The novel' }],
    excludedPaths: ['.env', 'plan.md'],
  })
  // Changed between review and confirmation. The digest from the review is still accepted below,
  // and the archive must later give the text that was there at the review, while the folder keeps
  // this one.
  write('novel.md', 'Nobody has read this')
  // A digest of the right form that belongs to no review here. Its refusal must leave the sharing
  // as it was, since the right digest is confirmed next under the same operation.
  const wrong = { reviewDigest: { value: new Uint8Array(32).fill(1) } }
  await expect(home.share(operation, { case: 'confirm', value: wrong })).rejects.toMatchObject({
    code: 'RUNTIME_CONFLICT',
  })
  const confirmed = await home.share(operation, {
    case: 'confirm',
    value: { reviewDigest: review.status?.reviewDigest },
  })
  const { phase, scope } = confirmed.status!
  expect(phase).toBe(Phase.ACTIVE)
  await home.runtime.hostedConfigure({ enabled: true, expectedPreferenceRevision: 0n })

  const page = openPage(other)
  await page.state()
  const { handle: project } = await page.execute({ case: 'openProject', value: { scope } })
  expect((await page.state()).currentProjectHandles).toEqual([project])
  // Holding a project handle is not yet access: somebody who isn't a member gets one from
  // `openProject`, and is refused only when a lane is opened.
  const openControl = () => page.execute({ case: 'openLane', value: { projectHandle: project!, purpose: 1 } })
  await expect(openControl()).rejects.toMatchObject({ code: 'POLICY_DENIED' })
  // The refusal also takes the project handle away. Each try reads one more item from the stream,
  // so states from before that are passed over.
  await vi.waitFor(async () => expect((await page.state()).currentProjectHandles).toEqual([]))

  await service.invite(ada, ben, scope!.projectId!.value)
  // The earlier handle went with the refusal, so the project is opened anew after the invitation.
  const { handle: joined } = await page.execute({ case: 'openProject', value: { scope } })
  const { handle: lane } = await page.execute({ case: 'openLane', value: { projectHandle: joined!, purpose: 1 } })
  const catalog = { case: 'catalog', value: { limit: 32 } } as const
  expect(await page.ask(lane!, catalog)).toMatchObject({ value: { conversations: [{ title: 'The novel' }] } })
  expect(home.projects.isBusy()).toBe(true)
  // What the first call returns is handed on unchanged as the question to the home, which then
  // tells of the project.
  const access = await page.execute({ case: 'homeActivityAccess', value: { scopes: [scope!] } })
  const activity = { case: 'homeActivity', value: access.homeActivityAccess! } as const
  expect(await page.ask(lane!, activity)).toMatchObject({ case: 'homeActivity', value: { projects: [{ scope }] } })

  const own = openPage(home)
  await own.state()
  const { handle: ownProject } = await own.execute({ case: 'openProject', value: { scope } })
  const { handle: ownLane } = await own.execute({ case: 'openLane', value: { projectHandle: ownProject!, purpose: 1 } })
  expect(await own.ask(ownLane!, catalog)).toMatchObject({ value: { conversations: [{ title: 'The novel' }] } })

  const stopped = await home.share(operation, { case: 'stop', value: {} })
  expect(stopped.status?.phase).toBe(Phase.CLOSED)
  // The lane was opened before the stop. It must not outlive the sharing, even for a member who
  // was let in.
  await expect(page.ask(lane!, catalog)).rejects.toBeTruthy()
  await vi.waitFor(async () => expect((await page.state()).currentProjectHandles).toEqual([]))
  expect((await own.state()).currentProjectHandles).toEqual([])

  const { archive } = await home.share(operation, { case: 'getArchive', value: {} })
  const file = { snapshot: archive?.snapshot, relativePath: 'novel.md' }
  const { archiveFile } = await home.share(operation, { case: 'readArchiveFile', value: file })
  // Three texts are kept apart here: the archive has the one from the review, although the file in
  // the folder was rewritten before the confirmation.
  expect(Buffer.from(archiveFile!.data).toString()).toBe('Once upon a time')
  // The archive is asked with an encoded request of the same form as on a lane, and its reply is
  // decoded with the same schema. So the catalog can still be read when no lane is left.
  const history = { request: requestOf(catalog).record }
  const { archiveHistory } = await home.share(operation, { case: 'readArchiveHistory', value: history })
  const kept = fromBinary(HostedProductReplySchema, archiveHistory!.reply).result
  expect(kept).toMatchObject({ case: 'catalog', value: { conversations: [{ title: 'The novel' }] } })
  expect(readFileSync(path.join(home.folder, 'novel.md'), 'utf8')).toBe('Nobody has read this')

  // What was kept stays until another sharing takes its place.
  const again = randomUUID()
  await home.share(again, { case: 'prepare', value: { name: 'Novel 2' } })
  const cancelled = await home.share(again, { case: 'cancel', value: {} })
  expect(cancelled.status?.phase).toBe(Phase.CANCELLED)
  // Without an operation the status tells of the first sharing again: the cancelled one has not
  // taken its place.
  const { status } = await home.share(undefined, { case: 'status', value: {} })
  expect(status).toMatchObject({ phase: Phase.CLOSED, operationId: { value: operation } })
})

test('without a connection a sharing waits for it, and the user decides', async () => {
  const service = await startRelayService()
  const home = openDevice(await service.person('ada@example.org'))
  const operation = randomUUID()
  await home.share(operation, { case: 'prepare', value: { name: 'Novel' } })
  const { status } = await home.share(operation, { case: 'review', value: {} })
  const confirmation = { case: 'confirm', value: { reviewDigest: status?.reviewDigest } } as const
  // The confirmation fails for the caller but isn't lost: the sharing stands at READY afterwards,
  // and `recover` completes it under the same operation once the device is connected.
  await expect(home.share(operation, confirmation)).rejects.toMatchObject({ code: 'UNAVAILABLE' })
  expect((await home.share(operation, { case: 'status', value: {} })).status?.phase).toBe(Phase.READY)
  await home.connect()
  const recovered = await home.share(operation, { case: 'recover', value: {} })
  expect(recovered.status?.phase).toBe(Phase.ACTIVE)
  const projectId = recovered.status!.scope!.projectId!.value

  // Ended at once, for a service that hears of it later; and no other one does.
  await home.runtime.hostedAccount({})
  const stopped = await home.share(operation, { case: 'stop', value: {} })
  expect(stopped.status?.phase).toBe(Phase.CLOSED)
  await home.runtime.hostedConfigure({ enabled: true, expectedPreferenceRevision: 0n })
  await home.connect('another service')
  // The connection must stand before the next check. Otherwise the project would count as not
  // ended merely because the device had reached no service yet.
  await vi.waitFor(async () =>
    expect(await home.runtime.hostedStatus({})).toMatchObject({ state: HostedResidentState.CONNECTED }),
  )
  expect(service.hasEnded(projectId)).toBe(false)
  await home.connect()
  await vi.waitFor(() => expect(service.hasEnded(projectId)).toBe(true))
})

/** As the application opens one for a page. */
function openPage({ runtime }: ReturnType<typeof openDevice>) {
  const life = new AbortController()
  onTestFinished(() => life.abort())
  // The iterator is kept and advanced by hand, so that the stream stays open between calls and
  // each `state` takes exactly one item. The abort at the end of the test is what ends it.
  const states = runtime.hostedProjectOpen({}, { signal: life.signal })[Symbol.asyncIterator]()
  let clientHandle = ''

  async function state() {
    // The cast takes for granted that the stream goes on. After its end `value` would be
    // undefined, and reading the handle from it would throw.
    const { value } = (await states.next()) as IteratorYieldResult<{
      clientHandle: string
      currentProjectHandles: string[]
    }>
    clientHandle = value.clientHandle
    return value
  }
  return {
    state,
    // The handle is read at the time of the call, so an action goes out under the one from the
    // latest `state`.
    execute: (action: ClientAction) => runtime.hostedProjectExecute({ clientHandle, action }),
    // Sends one record and takes the next one that arrives as its answer, without comparing
    // request ids. Two questions at once on the same lane could therefore get each other's
    // replies.
    async ask(laneHandle: string, operation: Operation) {
      const { record } = requestOf(operation)
      await runtime.hostedProjectExecute({
        clientHandle,
        action: { case: 'sendRecord', value: { laneHandle, record } },
      })
      const reply = await runtime.hostedProjectReceive({ clientHandle, laneHandle })
      return fromBinary(HostedProductReplySchema, reply.record).result
    },
  }
}

/**
 * Each call makes a new request id, so the same operation, such as `catalog` above, can be asked
 * repeatedly as separate requests.
 */
function requestOf(operation: Operation) {
  const request = { schemaVersion: 1, requestId: { value: randomUUID() }, operation }
  return { record: toBinary(HostedProductRequestSchema, create(HostedProductRequestSchema, request)) }
}

/** The device of a person, with a folder of theirs. */
