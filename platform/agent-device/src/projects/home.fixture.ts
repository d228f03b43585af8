/*
 * Builds a complete project home in a temporary folder and lets tests talk to it as a chosen
 * member. The stores, publications, shared work and home are created in the order in which each
 * needs the ones before. The project starts in the private phase, so a test can prepare
 * conversations and files before it calls begin. A member's client encodes requests as protobuf,
 * sends them on a lane, has the codec check the reply and then decodes it. The folder and the
 * device last until the running test finishes.
 */
import { randomUUID } from 'node:crypto'
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { create, fromBinary, type MessageInitShape, toBinary } from '@bufbuild/protobuf'
import { ProjectWorkspaceScopeSchema } from '@quillstead/agent-protocol/common'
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
import { WorkspaceTreeEntrySchema } from '@quillstead/agent-protocol/hosted_workspace'
import { LocalHostedLanePurpose as Purpose } from '@quillstead/agent-protocol/local_hosted_client'
import { HostedSharingPhase } from '@quillstead/agent-protocol/local_hosted_sharing'
import { hostedProjectCodec as codec } from '@quillstead/project-codec/codec'
import { SAMPLE_SCOPE, sampleBinding } from '@quillstead/project-codec/records.fixture'
import { onTestFinished } from 'vitest'
import { PRINCIPAL, TENANT } from '../../../../shell/agent-runtime-device/product-port/port.fixture.ts'
import { openTestDevice, startConversation, type TestDevice } from '../conversations.fixture.ts'
import type { Home, HomeOptions, Lane } from './contract.ts'
import { createHome } from './home.ts'
import type { ProjectMember } from './project-store.ts'
import { createPublications } from './publications.ts'
import { createSharedProjects } from './shared-projects.ts'
import { createSharedWork, type SharedWork } from './shared-runs.ts'
import { createTreesOnDisk } from './tree-on-disk.ts'
import { createWorkspaceTransfers } from './workspace-transfer.ts'

export const OWNER = PRINCIPAL
/**
 * These ids are drawn anew whenever the module is loaded, so tests have to use the constants and
 * can't write the ids out.
 */
export const MEMBER = randomUUID()
export const READER = randomUUID()

const RIGHTS = { canRead: true, canEditFiles: true, canStartRun: true }

/**
 * A test may reach past the home into the device, the store or the members to prepare a state or
 * to check what a request has left behind.
 */
export interface TestHome {
  /** Where all of it lies. */
  root: string
  device: TestDevice
  home: Home
  store: HomeOptions['store']
  /** How the agent works for members, once there is one. */
  work: SharedWork
  workspaceId: string
  binding: Uint8Array
  members: Map<string, ProjectMember>
  /** A conversation of the workspace, which is part of the project or not. */
  conversation(isShared: boolean, words?: string): Promise<string>
  /** The next version: texts by their paths. */
  addFiles(texts: Record<string, string>): Promise<void>
  /** From now on the workspace belongs to the members. */
  begin(): void
  /** Whoever speaks by a program of their own. */
  member(principalId: string): TestMember
}

/** A project in which one member may do everything, and one may only read. */
export function openTestHome(parts?: HomeOptions['parts']): TestHome {
  const root = mkdtempSync(path.join(tmpdir(), 'home-'))
  const device = openTestDevice()
  // Registered before the rest is built, so a failure further down still cleans up. It also means
  // that this function has to be called while a test is running.
  onTestFinished(() => {
    device.close()
    rmSync(root, { recursive: true })
  })
  const workspaceId = SAMPLE_SCOPE.workspaceId.value
  // The sample scope gets the owner and tenant under which the project is begun below, so that the
  // binding and the project name the same ones.
  const scope = { ...SAMPLE_SCOPE, ownerPrincipalId: { value: OWNER }, resourceTenantId: { value: TENANT } }
  const binding = sampleBinding({ scope })
  const projects = createSharedProjects(device.store, path.join(root, 'projects'))
  projects.begin({
    id: scope.projectId.value,
    operation: randomUUID(),
    workspace: workspaceId,
    tenant: TENANT,
    principal: OWNER,
    name: 'Novel',
    phase: HostedSharingPhase.PRIVATE,
    scope: toBinary(ProjectWorkspaceScopeSchema, create(ProjectWorkspaceScopeSchema, scope)),
  })
  // The binding is added in a second step, and the project that this change returns is the one the
  // home is built on.
  const project = projects.change(scope.projectId.value, { binding })
  const store = projects.storeOf(project.id)
  // The home gets a lookup into this very map, so a test that changes or deletes a member here
  // changes what the next lookup finds. In the reader's entry the two refusals come after the
  // spread, otherwise RIGHTS would win.
  const members = new Map<string, ProjectMember>([
    [OWNER, { principalId: OWNER, name: 'Ada', ...RIGHTS }],
    [MEMBER, { principalId: MEMBER, name: 'Ben', ...RIGHTS }],
    [READER, { principalId: READER, name: '', ...RIGHTS, canEditFiles: false, canStartRun: false }],
  ])
  const publications = createPublications(device.store, projects)
  const ownFolder = path.join(root, 'device')
  mkdirSync(ownFolder)
  const work = createSharedWork({
    conversations: device,
    projects,
    publications,
    trees: createTreesOnDisk(path.join(import.meta.dirname, '../main.ts')),
    folder: path.join(root, 'open'),
    ownFolder,
  })
  const home = createHome({
    project,
    ledger: device,
    store,
    members: { find: (principalId) => members.get(principalId) },
    parts: { files: createWorkspaceTransfers(projects, publications), runs: work, ...parts },
    // Thrown on, so that an error the home didn't expect isn't quietly dropped during a test.
    onUnexpected(error) {
      throw error
    },
  })
  return {
    root,
    device,
    home,
    store,
    work,
    workspaceId,
    binding,
    members,
    async conversation(isShared, words) {
      const chat = await startConversation(device.port, { workspace_id: workspaceId })
      // Without words the conversation stays without a message. Words are said before the
      // conversation joins the project, so they are already there when members first see it.
      if (words !== undefined) await chat.say(words)
      if (isShared) store.addConversation(chat.id)
      return chat.id
    },
    async addFiles(texts) {
      // Sorted by path, so the order in which a test writes its keys makes no difference to the
      // tree. Paths are keys of one object and thus never equal, which is why the comparison has
      // no case for zero.
      const entries = Object.entries(texts).sort(([one], [other]) => (one < other ? -1 : 1))
      // The contents are added concurrently, but Promise.all returns the encoded entries in the
      // sorted order.
      const tree = entries.map(async ([relativePath, text]) => {
        const contentDigest = { value: await store.contents.add(Buffer.from(text)) }
        // The length counts bytes in UTF-8, not characters: "é" has a length of 2.
        const node = { case: 'file' as const, value: { contentDigest, byteLength: BigInt(Buffer.byteLength(text)) } }
        return codec.encodeWorkspaceTreeEntry(create(WorkspaceTreeEntrySchema, { relativePath, node }))
      })
      // The joined tree is stored as a content too, and the version refers to it by digest.
      const digest = await store.contents.add(codec.joinWorkspaceTree(await Promise.all(tree)))
      // Without a head the first revision is 0 + 1 = 1. A version holds just the texts of this
      // call, so files of earlier versions have to be passed again to remain.
      store.addVersion({ revision: (store.head()?.revision ?? 0) + 1, tree: digest, source: 0, principal: OWNER })
    },
    begin: () => void projects.change(project.id, { phase: HostedSharingPhase.ACTIVE }),
    member: (principalId) => connect(home, principalId),
  }
}

/**
 * These are the shapes that create accepts, so tests can pass plain objects instead of finished
 * messages.
 */
type Operation = NonNullable<MessageInitShape<typeof HostedProductRequestSchema>['operation']>
type Result = HostedProductReply['result']
type Query = NonNullable<MessageInitShape<typeof HostedFileQueryRequestSchema>['operation']>

export type TestMember = ReturnType<typeof connect>

/**
 * Both lanes are opened at once, so a home that refuses the principal throws here and not at the
 * first request.
 */
function connect(home: Home, principalId: string) {
  const control = home.open(Purpose.CONTROL, principalId)
  const content = home.open(Purpose.CONTENT, principalId)

  // The same request travels bare on the control lane and wrapped in a content record on the
  // content lane; isContent has to fit the lane.
  async function askOn(lane: Lane, operation: Operation, isContent = false): Promise<Result> {
    const requestId = { value: randomUUID() }
    const request = create(HostedProductRequestSchema, { schemaVersion: 1, requestId, operation })
    const record = toBinary(HostedProductRequestSchema, request)
    const reply = isContent ? await exchange(lane, 'productRequest', record) : await tell(lane, record)
    // The id that was just sent is passed along, so the reply is checked against this request.
    codec.validateHostedProductReply(reply, requestId.value)
    return fromBinary(HostedProductReplySchema, reply).result
  }

  return {
    control,
    ask: (operation: Operation) => askOn(control, operation),
    read: (operation: Operation) => askOn(content, operation, true),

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

    /** Answers the conversations that change, one after another. */
    async watch(): Promise<() => Promise<string>> {
      // Each watch has a lane of its own, so the changes that arrive there don't mix with replies
      // to other requests.
      const ledger = home.open(Purpose.LEDGER, principalId)
      onTestFinished(ledger.close)
      const { case: answer } = await askOn(ledger, { case: 'watch', value: {} })
      if (answer !== 'watching') throw new Error(`The home answers ${answer}`)
      // Each call takes one change from the lane, and waits if there is none yet.
      return async () => fromBinary(HostedProductChangedSchema, await ledger.receive()).conversationId!.value
    },
  }
}

/**
 * The next record on the lane counts as the answer, so a lane carries one request at a time and
 * the caller has to await it before sending another.
 */
function tell(lane: Lane, record: Uint8Array): Promise<Uint8Array> {
  if (!lane.send(record)) throw new Error('The lane is full')
  return lane.receive()
}

/**
 * Unwraps whatever body the reply carries without looking at its case. The caller decodes the
 * bytes as the kind of reply that fits its request.
 */
async function exchange(
  lane: Lane,
  name: 'productRequest' | 'fileQueryRequest' | 'workspaceRequest',
  inner: Uint8Array,
): Promise<Uint8Array> {
  const record = create(HostedContentRecordSchema, { schemaVersion: 1, body: { case: name, value: inner } })
  const reply = await tell(lane, toBinary(HostedContentRecordSchema, record))
  codec.validateHostedContentRecord(reply, false)
  return fromBinary(HostedContentRecordSchema, reply).body.value!
}
