import { create } from '@bufbuild/protobuf'
import {
  HostedProjectExecuteResponseSchema,
  type LocalHostedLanePurpose,
} from '@quillstead/agent-protocol/local_hosted_client'
import { bytesToBase64Url } from '@quillstead/agent-runtime-product-client/ledger-cursor'
import { hostedProjectCodec } from '@quillstead/project-codec/codec'
import { SAMPLE_SCOPE } from '@quillstead/project-codec/records.fixture'
import { expect, onTestFinished, test, vi } from 'vitest'
import { inMemoryClient } from '../../platform/agent-device/src/in-memory-client.fixture.ts'
import { createHostedClients } from '../../platform/agent-device/src/projects/client.ts'
import { MEMBER, openTestHome } from '../../platform/agent-device/src/projects/home.fixture.ts'
import { connectSharedProject } from '../../renderer/features/shared-projects/hosted/connect-shared-project.ts'
import type { LocalHostedBridge } from '../../renderer/features/shared-projects/hosted/local-hosted-bridge.ts'
import { LocalHostedSession } from '../../renderer/features/shared-projects/hosted/local-hosted-session.ts'
import { HostedProjectClientOwner } from '../../shell/agent-runtime-device/hosted-project-client-owner.ts'

const PAGE = 7

/** The member's shell and device. Only the relay is missing between them and the home. */
function openMembersDevice(shared: ReturnType<typeof openTestHome>) {
  const clients = createHostedClients({
    homes: {
      open() {
        throw new Error('This is no project of the member')
      },
    },
    projects: { find: () => undefined },
    relay: {
      hold: () => () => {},
      open: async (_projectId: string, purpose: LocalHostedLanePurpose) => shared.home.open(purpose, MEMBER),
    },
    capabilities: [],
  })
  clients.begin(MEMBER)
  // What a client asks that has ended is refused, which is no defect.
  const runtimeClient = inMemoryClient(clients.handlers, () => {})
  const owner = new HostedProjectClientOwner({
    runtimeClient: () => runtimeClient,
    controlPlane: {
      openHostedProjectClient: ({ runtimeClient: runtime, signal }) => runtime.hostedProjectOpen({}, { signal }),
    },
  })
  onTestFinished(() => owner.closeAll())
  return { clients, owner }
}

/** What the page's bridge does, without a window. */
function bridgeTo(owner: HostedProjectClientOwner): LocalHostedBridge {
  const copied = async <Value>(answer: Promise<Value>) => structuredClone(await answer)
  return {
    open: () => copied(owner.open(PAGE)),
    status: (client) => copied(owner.status(PAGE, client)),
    execute: async (client, action) =>
      create(
        HostedProjectExecuteResponseSchema,
        await copied(owner.execute(PAGE, client, structuredClone({ action }))),
      ),
    receive: async (client, lane) => (await copied(owner.receive(PAGE, client, lane))).record,
    revealWorkspaceEdit: (...edit) => owner.revealWorkspaceEdit(PAGE, ...edit),
    close: (client) => owner.close(PAGE, client),
  }
}

test('a page reaches the home by its shell and device, and again after its client was lost', async () => {
  const shared = openTestHome()
  const chat = await shared.conversation(true, 'Shall we write a novel?')
  shared.begin()
  const { clients, owner } = openMembersDevice(shared)
  const openSession = () => {
    const session = new LocalHostedSession({
      bridge: bridgeTo(owner),
      loadCodec: async () => hostedProjectCodec,
      currentLogin: () => 'login',
      connect: connectSharedProject,
    })
    onTestFinished(() => session.close())
    return session
  }
  const project = {
    kind: 'hosted',
    projectId: SAMPLE_SCOPE.projectId.value,
    canonicalHomeBinding: bytesToBase64Url(shared.binding),
  } as const

  const session = openSession()
  const { port: connection } = await session.acquire(project)
  const { conversations } = await connection.catalog()
  expect(conversations.map(({ conversationId }) => conversationId?.value)).toEqual([chat])
  const [activity] = await connection.homeActivity(await session.homeActivityAccess([project]))
  expect(activity?.scope.projectId).toMatchObject(SAMPLE_SCOPE.projectId)

  // Somebody else uses the device for a moment.
  clients.begin('another')
  clients.begin(MEMBER)
  await connection.stopped
  await vi.waitFor(() => expect(session.isClosed).toBe(true))
  const again = await openSession().acquire(project)
  expect((await again.port.catalog()).conversations).toHaveLength(1)
  await again.port.openConversation(chat)
})
