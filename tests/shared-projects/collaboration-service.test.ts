/*
 * Runs the page's collaboration client against a real relay service on this computer, to see that
 * both agree on answers, rights and refusals. Each test calls `start` for a service of its own,
 * creates persons there and makes one client for each with `clientOf`; `share` registers a project
 * for its owner. Members are changed by revision: a caller names the one it expects, so the
 * numbers in a test depend on the changes before them.
 */
import { startRelayService } from '@quillstead/agent-device/src/projects/relay/relay.fixture'
import { expect, test } from 'vitest'
import { readHomeBinding } from '../../renderer/features/shared-projects/hosted/cloud/home-binding.ts'
import {
  CollaborationServiceClient,
  type InvitationRequest,
} from '../../renderer/features/shared-projects/hosted/cloud/collaboration-service-client.ts'
import {
  formatProjectInvitation,
  parseProjectInvitation,
} from '../../renderer/features/shared-projects/hosted/cloud/project-invitation.ts'

type Person = Awaited<ReturnType<Awaited<ReturnType<typeof startRelayService>>['person']>>

/**
 * The base for the invitations here; tests spread it and replace single fields. It lasts a day,
 * 86,400 seconds, and can be used once.
 */
const request: InvitationRequest = {
  target: { kind: 'link' },
  role: 'collaborator',
  can_edit_files: true,
  can_start_run: false,
  expires_in_seconds: 86_400,
  max_redemptions: 1,
}
/**
 * Matches an error by its status, and demands that it doesn't leave open whether the request took
 * effect. Its other fields don't matter.
 */
const refused = (status: number) => expect.objectContaining({ status, outcomeUnknown: false }) as unknown

test('an owner invites, changes and removes, and the page reads every answer of the service', async () => {
  const { service, clientOf } = await start()
  const ada = await service.person('ada@example.com')
  const bea = await service.person('bea@example.com')
  const eve = await service.person('eve@example.com')
  const [owner, guest, stranger] = [ada, bea, eve].map(clientOf) as [Client, Client, Client]
  const { id: projectId } = await share(ada)

  const entry = await owner.project(projectId)
  expect(entry).toMatchObject({ name: 'Novel', status: 'active', membership: { role: 'owner', canManage: true } })
  expect(readHomeBinding(entry.ref!).record.scope.home?.deviceId?.value).toBe(ada.deviceId)
  expect(await guest.projects()).toEqual({ items: [] })
  // An outsider gets 404, as if there were no such project; 403 comes further down, for a member
  // who lacks the right.
  await expect(guest.members(projectId)).rejects.toEqual(refused(404))

  const { invitation, secret } = await owner.createInvitation(projectId, request)
  const link = formatProjectInvitation(await owner.invitationEntryPoint(), invitation.id, secret)
  const code = parseProjectInvitation(link)
  // Id, secret and entry point must come through the link unchanged, and the guest's client must
  // arrive at the same entry point as the owner's.
  expect(code).toMatchObject({ invitationId: invitation.id, secret, entryPoint: await guest.invitationEntryPoint() })
  expect(await guest.previewInvitation(invitation.id, secret)).toMatchObject({ name: 'Novel', ownerName: 'ada' })
  await expect(guest.acceptInvitation(invitation.id, 'a'.repeat(43))).rejects.toEqual(refused(404))

  // Owners who try their own link don't use it up, and whoever accepts twice has accepted once.
  expect((await owner.acceptInvitation(invitation.id, secret)).role).toBe('owner')
  const joined = await guest.acceptInvitation(invitation.id, secret)
  expect(await guest.acceptInvitation(invitation.id, secret)).toEqual(joined)
  expect(joined).toMatchObject({ role: 'collaborator', canEditFiles: true, canStartRun: false, canManage: false })
  // The guest has taken the only redemption, so a third person is refused, and the count stays at
  // 1 after four successful or repeated tries by others.
  await expect(stranger.acceptInvitation(invitation.id, secret)).rejects.toEqual(refused(404))
  expect((await owner.invitations(projectId)).items).toMatchObject([{ redemptions: 1, targetKind: 'link' }])

  const change = { role: 'viewer', can_read: true, can_edit_files: true, can_start_run: true, revoke: false } as const
  // Asks for editing and starting runs together with the role of a viewer, to see which of them
  // wins.
  const changeBea = (client: Client, expected_revision: number, revoke = false) =>
    client.changeMember(projectId, bea.id, { ...change, expected_revision, revoke })
  await expect(changeBea(guest, 1)).rejects.toEqual(refused(403))
  await expect(guest.invitations(projectId)).rejects.toEqual(refused(403))
  // The role wins: editing was asked for but isn't given. The refused try by the guest changed
  // nothing, so revision 1 still fits, and now it is 2.
  expect(await changeBea(owner, 1)).toMatchObject({ role: 'viewer', canRead: true, canEditFiles: false, revision: 2 })
  // The same change again names revision 1 while the member is at 2, so it's a conflict.
  await expect(changeBea(owner, 1)).rejects.toEqual(refused(409))

  expect(await changeBea(owner, 2, true)).toMatchObject({ canRead: false, revokedAt: expect.any(String) as string })
  // The owner goes on seeing the removed member in the list, while for the guest the project is
  // gone.
  expect((await owner.members(projectId)).items.map(({ displayName }) => displayName)).toEqual(['ada', 'bea'])
  expect(await guest.projects()).toEqual({ items: [] })
  await expect(guest.project(projectId)).rejects.toEqual(refused(404))
  await expect(guest.acceptInvitation(invitation.id, secret)).rejects.toEqual(refused(404))
})

test('no link that somebody knows gives back what the owner has taken from them', async () => {
  const { service, clientOf } = await start()
  const ada = await service.person('ada@example.com')
  const bea = await service.person('bea@example.com')
  const [owner, guest] = [clientOf(ada), clientOf(bea)]
  const { id: projectId } = await share(ada)
  // Nine redemptions, so that a refusal further down can't come from a link that is used up.
  const invite = () => owner.createInvitation(projectId, { ...request, max_redemptions: 9 })
  const accept = ({ invitation, secret }: Awaited<ReturnType<typeof invite>>) =>
    guest.acceptInvitation(invitation.id, secret)
  // Both exist before the rights are changed, but only the first is used before that; the second
  // tests a link kept in reserve.
  const links = [await invite(), await invite()] as const
  await accept(links[0])
  const asViewer = { role: 'viewer', can_read: true, can_edit_files: false, can_start_run: false } as const
  await owner.changeMember(projectId, bea.id, { ...asViewer, expected_revision: 1, revoke: false })
  // Accepting again returns the membership as it now is; the links offer "collaborator" but don't
  // raise it.
  for (const link of links) expect(await accept(link)).toMatchObject({ role: 'viewer', canEditFiles: false })

  // Expects revision 2, so accepting the links in between hasn't counted as a change.
  await owner.changeMember(projectId, bea.id, { ...asViewer, expected_revision: 2, revoke: true })
  for (const link of links) await expect(accept(link)).rejects.toEqual(refused(404))
  // Only an invitation made after the removal lets the member in again, with the full rights it
  // offers.
  expect(await accept(await invite())).toMatchObject({ role: 'collaborator', canEditFiles: true })
})

test('an invitation counts for its address only, until it is revoked', async () => {
  const { service, clientOf } = await start()
  const ada = await service.person('ada@example.com')
  const owner = clientOf(ada)
  const guest = clientOf(await service.person('bea@example.com'))
  const stranger = clientOf(await service.person('eve@example.com'))
  const { id: projectId } = await share(ada)
  // Written with spaces and capitals, since the service is expected to store the address trimmed
  // and in lower case.
  const target = { kind: 'verified_email', email: ' Bea@Example.com ' } as const
  const { invitation, secret } = await owner.createInvitation(projectId, { ...request, role: 'viewer', target })
  expect(invitation).toMatchObject({ targetEmail: 'bea@example.com', canEditFiles: false })
  await expect(stranger.previewInvitation(invitation.id, secret)).rejects.toEqual(refused(403))
  // Previewing somebody else's invitation gives 403, but revoking it gives 404 to a person outside
  // the project.
  await expect(stranger.revokeInvitation(invitation.id)).rejects.toEqual(refused(404))
  await owner.revokeInvitation(invitation.id)
  await expect(guest.acceptInvitation(invitation.id, secret)).rejects.toEqual(refused(404))
})

test('members learn that a project has ended, and its owner sees the folder alone again', async () => {
  const { service, clientOf } = await start()
  const ada = await service.person('ada@example.com')
  const bea = await service.person('bea@example.com')
  const { relay } = ada.connect()
  const project = ada.project()
  await relay.register(project)
  await service.invite(ada, bea, project.id)
  await relay.end(project.id)
  // The member still finds the ended project in the list, marked as revoked. The owner's list
  // leaves it out, though asking for it by id still gives an answer.
  expect((await clientOf(bea).projects()).items).toMatchObject([{ id: project.id, status: 'revoked' }])
  expect(await clientOf(ada).projects()).toEqual({ items: [] })
  expect(await clientOf(ada).project(project.id)).toMatchObject({ status: 'revoked' })
})

test('a deleted account is in no project any more, and neither are its own', async () => {
  const { service, clientOf } = await start()
  const ada = await service.person('ada@example.com')
  const bea = await service.person('bea@example.com')
  const [owner, guest] = [clientOf(ada), clientOf(bea)]
  const { id: projectId } = await share(ada)
  const { id: othersId } = await share(bea)
  await service.invite(ada, bea, projectId)
  // Each is a member of the other's project, so deleting one account tests both sides: leaving a
  // project and taking one's own along.
  await service.invite(bea, ada, othersId)
  expect((await owner.projects()).items.map(({ id }) => id)).toEqual([projectId, othersId])
  await service.ask(bea, 'POST', '/me/erasure', { scope: 'account_full' })
  // Unlike a removed member, who stays in the owner's list, a deleted account is no longer named
  // there.
  expect((await owner.members(projectId)).items.map(({ displayName }) => displayName)).toEqual(['ada'])
  expect((await owner.projects()).items.map(({ id }) => id)).toEqual([projectId])
  // The token of the deleted account is no longer accepted at all, hence 401 and not an empty
  // list.
  await expect(guest.projects()).rejects.toEqual(refused(401))
})

test('long lists come in pages, and what has no payer or policy says so', async () => {
  const { service, clientOf } = await start()
  const ada = await service.person('ada@example.com')
  const owner = clientOf(ada)
  const { id: projectId } = await share(ada)
  // One more than fits on a page of 50, so the second page holds a single entry and names no
  // further one.
  for (let count = 0; count < 51; count++) await owner.createInvitation(projectId, request)
  const first = await owner.invitations(projectId)
  const second = await owner.invitations(projectId, first.nextAfter)
  expect([first.items.length, second.items.length, second.nextAfter]).toEqual([50, 1, undefined])
  // 51 different ids over both pages: none is repeated or skipped where they meet.
  expect(new Set([...first.items, ...second.items].map(({ id }) => id)).size).toBe(51)

  expect(await owner.environment()).toBe('local')
  expect(await owner.sponsors(projectId)).toEqual({ items: [] })
  expect(await owner.mySponsors()).toEqual({ items: [] })
  expect(await owner.defaultSponsor(projectId)).toEqual({ sponsorId: null, revision: 0 })
  // Lists without entries come back empty, but a single thing that was never set comes back as
  // null.
  expect([await owner.capabilityBinding(projectId), await owner.executionPolicy(projectId)]).toEqual([null, null])
})

test('whoever opens an invitation in a browser reads what to do with it', async () => {
  const { service } = await start()
  // Fetched without a token, as a browser would that only follows the link.
  const response = await fetch(`http://127.0.0.1:${service.port}/shared-projects`)
  // With "inline" the browser shows the page and doesn't offer it as a download.
  expect(response.headers.get('content-disposition')).toBe('inline')
  expect(await response.text()).toContain('Join a project')
})

type Client = CollaborationServiceClient

async function start() {
  const service = await startRelayService()
  // The client takes a function for the token; here it gives the person's own token each time.
  const clientOf = ({ token }: Person) =>
    new CollaborationServiceClient({ controlOrigin: `http://127.0.0.1:${service.port}`, token: () => token })
  return { service, clientOf }
}

async function share(owner: Person) {
  const { relay } = owner.connect()
  const project = owner.project()
  // The service learns of the project through the owner's relay connection, so this has to be done
  // before a client can ask for it.
  await relay.register(project)
  return project
}
