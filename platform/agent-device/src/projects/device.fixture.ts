import { randomUUID } from 'node:crypto'
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { create, type MessageInitShape } from '@bufbuild/protobuf'
import { PrincipalKind } from '@quillstead/agent-protocol/common'
import { ConversationKind } from '@quillstead/agent-protocol/conversation_records'
import type { LocalHostedSharingRequestSchema } from '@quillstead/agent-protocol/local_hosted_sharing'
import { CreateConversationCommandSchema } from '@quillstead/agent-protocol/runtime'
import { createDeckDrawer } from '@quillstead/office-engine/deck/deck-drawer'
import { onTestFinished } from 'vitest'
import { openTestDevice } from '../conversations.fixture.ts'
import { DEVICE_PROGRAM } from '../device-program.fixture.ts'
import { createKeptTexts } from '../files/kept-texts.ts'
import { createSlidePreviews } from '../files/slide-previews.ts'
import { inMemoryClient } from '../in-memory-client.fixture.ts'
import { createWorkplaces } from '../tool-contract/workplaces.ts'
import { createProjects } from './projects.ts'
import type { startRelayService } from './relay/relay.fixture.ts'

type Person = Awaited<ReturnType<Awaited<ReturnType<typeof startRelayService>>['person']>>
type SharingAction = NonNullable<MessageInitShape<typeof LocalHostedSharingRequestSchema>['action']>

/** The device of somebody who has a folder to share. `pick` is what they choose to lend. */
export function openDevice(person: Person, pick: () => string | undefined = () => undefined) {
  const root = mkdtempSync(path.join(tmpdir(), 'sharing-'))
  const [folder, ownFolder] = ['folder', 'own'].map((name) => path.join(root, name)) as [string, string]
  for (const each of [folder, ownFolder]) mkdirSync(each)
  const conversations = openTestDevice()
  const workspaceId = randomUUID()
  const workplaces = createWorkplaces(ownFolder)
  workplaces.update({ workspaceRoots: [{ runtimeScopeId: workspaceId, path: folder }], commandPath: '' })
  const log = { info() {}, warn: (...words: unknown[]) => console.warn(...words) }
  const { deviceId, id: principalId } = person
  const documents = {
    texts: createKeptTexts(
      conversations.contents,
      conversations.journal,
      DEVICE_PROGRAM,
      path.join(ownFolder, 'read-files'),
    ),
    slides: createSlidePreviews(createDeckDrawer(DEVICE_PROGRAM, path.join(ownFolder, 'drawn')), () => {}),
  }
  const surroundings = {
    program: DEVICE_PROGRAM,
    deviceId,
    ownFolder,
    workplaces,
    documents,
    log,
    pick: async () => pick(),
  }
  const projects = createProjects({ ...surroundings, conversations })
  const actor = { tenantId: principalId, principalId, principalKind: 'USER' } as const
  projects.begin({ actor })
  const runtime = inMemoryClient(projects.handlers)
  onTestFinished(() => {
    projects.close()
    conversations.close()
    rmSync(root, { recursive: true })
  })

  return {
    conversations,
    projects,
    runtime,
    folder,
    workspaceId,
    connect: (service = person.address.service) =>
      runtime.hostedAccount({ relayUrl: person.address.url, credential: person.address.credential, service }),
    startConversation(title: string): string {
      const conversationId = { value: randomUUID() }
      const actorOf = { tenantId: { value: principalId }, principalId: { value: principalId } }
      const command = create(CreateConversationCommandSchema, {
        metadata: {
          commandId: conversationId,
          correlationId: conversationId,
          idempotencyKey: conversationId.value,
          actor: { ...actorOf, principalKind: PrincipalKind.USER },
          conversationGuard: { conversationId },
        },
        conversationId,
        kind: ConversationKind.DIRECT,
        title,
        workspaceId: { value: workspaceId },
      })
      void conversations.handlers.createConversation!(command, { signal: AbortSignal.any([]), idempotencyKey: '' })
      return conversationId.value
    },
    share: (operation: string | undefined, action: SharingAction) =>
      runtime.hostedSharing({
        workspaceId: { value: workspaceId },
        operationId: operation === undefined ? undefined : { value: operation },
        action,
      }),
  }
}
