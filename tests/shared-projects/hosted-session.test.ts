/*
 * Drives a session against a test home through the lanes of a member's device: it reads the
 * catalog and the activity, loses the client, and connects anew. The first connection has to stop
 * and its session close before a second session is opened.
 */
import type { LocalHostedLanePurpose } from '@quillstead/agent-protocol/local_hosted_client'
import { SAMPLE_SCOPE } from '@quillstead/project-codec/records.fixture'
import { expect, test, vi } from 'vitest'
import { MEMBER, openTestHome } from '../../platform/agent-device/src/projects/home/home.fixture.ts'
import { openMemberDevice, projectOf } from './member-device.ts'

test('a page reaches the home by its shell and device, and again after its client was lost', async () => {
  const shared = openTestHome()
  const chat = await shared.conversation(true, 'Shall we write a novel?')
  shared.begin()
  const { clients, openSession } = openMemberDevice({
    openLane: (purpose) => shared.home.open(purpose as LocalHostedLanePurpose, MEMBER),
  })
  const project = projectOf(shared.binding)

  const session = openSession()
  const { port: connection } = await session.acquire(project)
  const { conversations } = await connection.catalog()
  expect(conversations.map(({ conversationId }) => conversationId?.value)).toEqual([chat])
  const [activity] = await connection.homeActivity(await session.homeActivityAccess([project]))
  expect(activity?.scope.projectId).toMatchObject(SAMPLE_SCOPE.projectId)

  // Somebody else uses the device for a moment.
  clients.begin('another')
  // The same member is back at once, yet the old connection must still stop: it belonged to the
  // client that ended in between.
  clients.begin(MEMBER)
  await connection.stopped
  await vi.waitFor(() => expect(session.isClosed).toBe(true))
  // The first session is closed for good, so a new one acquires the project.
  const again = await openSession().acquire(project)
  expect((await again.port.catalog()).conversations).toHaveLength(1)
  await again.port.openConversation(chat)
})
