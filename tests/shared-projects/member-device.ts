/*
 * Builds the member's whole side in one process, from the renderer's session down to the device's
 * handlers. A call goes from the session through the bridge to the client owner, then to the
 * in-memory runtime client and on to the hosted clients or local capabilities, whose lanes end in
 * the `openLane` that the test supplies. `openMemberDevice` makes the device and puts a shell over
 * it, while `openShell` can be used alone over another runtime client. Each layer registers its
 * own cleanup with the running test, so these functions have to be called from within one.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { create } from '@bufbuild/protobuf'
import { HostedProjectExecuteResponseSchema } from '@quillstead/agent-protocol/local_hosted_client'
import { bytesToBase64Url } from '@quillstead/agent-runtime-product-client/ledger-cursor'
import type { RuntimeServiceClient } from '@quillstead/native-device-host/runtime/runtime-service-client'
import { hostedProjectCodec } from '@quillstead/project-codec/codec'
import { readHomeBinding } from '@quillstead/project-codec/home-binding'
import { onTestFinished } from 'vitest'
import { openTestDevice } from '../../platform/agent-device/src/conversations.fixture.ts'
import { DEVICE_PROGRAM } from '../../platform/agent-device/src/device-program.fixture.ts'
import { inMemoryClient } from '../../platform/agent-device/src/in-memory-client.fixture.ts'
import { createHostedClients } from '../../platform/agent-device/src/projects/member/client.ts'
import type { Lane, LanePurpose } from '../../platform/agent-device/src/projects/contract.ts'
import { MEMBER } from '../../platform/agent-device/src/projects/home/home.fixture.ts'
import { createLocalCapabilities } from '../../platform/agent-device/src/projects/member/local-capabilities.ts'
import { projectFolders } from '../../platform/agent-device/src/projects/shared-projects.ts'
import { createTreesOnDisk } from '../../platform/agent-device/src/projects/tree-on-disk.ts'
import { connectSharedProject } from '../../renderer/features/shared-projects/hosted/session/connect-shared-project.ts'
import type { LocalHostedBridge } from '../../renderer/features/shared-projects/hosted/session/local-hosted-bridge.ts'
import { LocalHostedSession } from '../../renderer/features/shared-projects/hosted/session/local-hosted-session.ts'
import { HostedProjectClientOwner } from '../../shell/agent-runtime-device/hosted-project-client-owner.ts'

/**
 * The bridge passes this number with each call to the owner, so all sessions of a shell count as
 * the same page.
 */
const PAGE = 7
const DEVICE = '00000000-0000-4000-8000-00000000de1c'

export interface MemberDeviceOptions {
  /** Takes the place of the relay. */
  openLane(purpose: LanePurpose): Lane
  /** What the member chooses when they are asked. */
  pick?(): string | undefined
}

/** The shell and device of a member. Only the relay is missing between them and the home. */
export function openMemberDevice({ openLane, pick }: MemberDeviceOptions) {
  const root = mkdtempSync(path.join(tmpdir(), 'member-'))
  // The device keeps its own files below the root, beside whatever a test writes there. That is
  // why the root itself can serve as a folder that must not be lent.
  const ownFolder = path.join(root, 'device')
  const { store, close } = openTestDevice()
  const failures: unknown[] = []
  const local = createLocalCapabilities({
    store,
    deviceId: DEVICE,
    ownFolder,
    folders: projectFolders(ownFolder),
    trees: createTreesOnDisk(DEVICE_PROGRAM),
    // Without a `pick` option the answer is undefined, the same as a member who chooses nothing.
    pick: async () => pick?.(),
    openLane: async (_projectId, purpose) => openLane(purpose),
    // `clients` is declared only below, and it needs `local.all` in turn. The arrow function puts
    // off the lookup, so this works as long as no change is reported before both exist.
    onChange: () => clients.look(),
    // Failures are kept instead of thrown, so that a test can expect the list to be empty at its
    // end.
    onFailed: (error) => failures.push(error),
  })
  const clients = createHostedClients({
    homes: {
      // This device has no home of its own. Together with a `find` that knows no project, this
      // leaves the relay as the way to a project, and an attempt to open a home here fails loudly.
      open() {
        throw new Error('This is no project of the member')
      },
    },
    projects: { find: () => undefined },
    relay: { hold: () => () => {}, open: async (_projectId, purpose) => openLane(purpose) },
    capabilities: local.all,
  })
  // Both halves start for the same principal before a client exists that could call their
  // handlers.
  clients.begin(MEMBER)
  local.begin(MEMBER)
  // What a client asks that has ended is refused, which is no defect.
  const runtimeClient = inMemoryClient({ ...clients.handlers, ...local.handlers }, () => {})
  onTestFinished(() => {
    // The order matters: the local capabilities work with the store and the folder, so they are
    // turned away from the member first, then the store closes, and the files go last.
    local.begin('')
    close()
    rmSync(root, { recursive: true })
  })
  return { root, local, clients, runtimeClient, failures, ...openShell(runtimeClient) }
}

/** The shell of a member, over their device. */
export function openShell(runtimeClient: RuntimeServiceClient) {
  const shown: string[] = []
  const owner = new HostedProjectClientOwner({
    runtimeClient: () => runtimeClient,
    controlPlane: {
      // Takes the control plane's place by opening the client directly on the runtime, with the
      // caller's signal passed on so that an open can still be aborted.
      openHostedProjectClient: ({ runtimeClient: runtime, signal }) => runtime.hostedProjectOpen({}, { signal }),
    },
    revealWorkspaceDirectory: async (_page, directory) => void shown.push(directory),
  })
  onTestFinished(() => owner.closeAll())
  return {
    /** Folders that were opened in the system. */
    shown,
    openSession() {
      const session = new LocalHostedSession({
        bridge: bridgeTo(owner),
        loadCodec: async () => hostedProjectCodec,
        // The login stays the same, so a session never sees a change of user.
        currentLogin: () => 'login',
        connect: connectSharedProject,
      })
      onTestFinished(() => session.close())
      return session
    },
  }
}

/** By which a session acquires a project. */
export function projectOf(binding: Uint8Array) {
  // The project id is read out of the binding and not passed beside it, so the two cannot
  // disagree. A binding without scope or project id throws here.
  const projectId = readHomeBinding(binding).scope!.projectId!.value
  return { kind: 'hosted', projectId, canonicalHomeBinding: bytesToBase64Url(binding) } as const
}

/** What the page's bridge does, without a window. */
function bridgeTo(owner: HostedProjectClientOwner): LocalHostedBridge {
  // Answers are cloned as they would be on the way between processes. The session therefore cannot
  // share objects with the owner, and a value that cannot be cloned, such as a function, makes the
  // call fail.
  const copied = async <Value>(answer: Promise<Value>) => structuredClone(await answer)
  return {
    open: () => copied(owner.open(PAGE)),
    status: (client) => copied(owner.status(PAGE, client)),
    // Copied both ways: the action before the owner sees it, and the answer before the session
    // does.
    execute: async (client, action) =>
      create(
        HostedProjectExecuteResponseSchema,
        await copied(owner.execute(PAGE, client, structuredClone({ action }))),
      ),
    receive: async (client, lane) => (await copied(owner.receive(PAGE, client, lane))).records,
    revealWorkspaceEdit: (...edit) => owner.revealWorkspaceEdit(PAGE, ...edit),
    close: (client) => owner.close(PAGE, client),
  }
}
