/*
 * Plays the member page against a fake service and checks both the requests sent and the state
 * left behind. start() lets a test replace single calls and choose whether the viewer may manage
 * the project. The member list has a further page, and the invitation list begins with one old
 * entry. Rights, failed changes, links, unclear invitations and overlapping calls each get a test.
 */
import { expect, test, vi } from 'vitest'
import { effectScope } from 'vue'
import {
  CollaborationServiceError,
  type MemberChange,
  type ProjectDirectoryEntry,
  type ProjectInvitation,
  type ProjectMember,
  type ProjectMembership,
} from '../hosted/cloud/collaboration-service-client.ts'
import { type InvitationTerms, type MembershipService, useProjectMembers } from './use-project-members.ts'

const secret = 'a'.repeat(43)
const guest = { principalId: 'bea', revision: 4 } as ProjectMembership
/**
 * Asks for both rights as a viewer on purpose: invite() has to take them away.
 */
const terms: InvitationTerms = { target: { kind: 'link' }, role: 'viewer', can_edit_files: true, can_start_run: true }

function start(changes: Partial<MembershipService> = {}, canManage = true) {
  const played = {
    members: vi.fn(async () => ({ items: [{ displayName: 'Ada' } as ProjectMember], nextAfter: '1' })),
    invitations: vi.fn(async () => ({ items: [{ id: 'old' } as ProjectInvitation] })),
    invitationEntryPoint: vi.fn(async () => 'https://desk.test/shared-projects'),
    createInvitation: vi.fn(async () => ({ invitation: { id: 'new' } as ProjectInvitation, secret })),
    changeMember: vi.fn(async (_project: string, _principal: string, _change: MemberChange) => guest),
    revokeInvitation: vi.fn(async () => {}),
  }
  const service = { ...played, ...changes } as typeof played
  const project = { id: 'novel', membership: { canManage } } as ProjectDirectoryEntry
  // The composable registers its cleanup on a scope, so it is run in one.
  return { service, page: effectScope().run(() => useProjectMembers(project, service))! }
}

test('whoever may only read gets no other right, and whoever is removed none', async () => {
  const { page, service } = start()
  await page.load()
  await page.changeRights(guest, { role: 'viewer', can_edit_files: true, can_start_run: true })
  await page.changeRights(guest, { role: 'collaborator', can_edit_files: true, can_start_run: false })
  await page.remove(guest)
  // What a viewer is left with. The revision 4 comes from the guest and has to be sent along each
  // time.
  const nothing = { expected_revision: 4, role: 'viewer', can_edit_files: false, can_start_run: false }
  expect(service.changeMember.mock.calls.map(([, , change]) => change)).toEqual([
    { ...nothing, can_read: true, revoke: false },
    { ...nothing, role: 'collaborator', can_read: true, can_edit_files: true, revoke: false },
    { ...nothing, can_read: false, revoke: true },
  ])
  // One read by load() and one after each of the three changes.
  expect(service.members).toHaveBeenCalledTimes(4)
})

test('a change that failed is shown over what there is now', async () => {
  const { page, service } = start({ changeMember: () => Promise.reject(new Error('Refused')) })
  await page.remove(guest)
  expect(page.error.value).toBe('Refused')
  // The list is read again even though the change failed, and that read must not wipe the message.
  expect(service.members).toHaveBeenCalledOnce()
})

test('a link is made of the new invitation, which stands above the others', async () => {
  const { page, service } = start()
  await page.load()
  await page.invite(terms)
  // Entry point, id and secret are joined into one link, with the id new from the fake.
  expect(page.createdLink.value).toBe(`https://desk.test/shared-projects#project-invitation=new.${secret}`)
  expect(page.invitations.value.items).toEqual([{ id: 'new' }, { id: 'old' }])
  const limits = { expires_in_seconds: 86_400, max_redemptions: 1 }
  // The later properties win, so both rights that the terms asked for are expected as false.
  const request = { ...terms, ...limits, can_edit_files: false, can_start_run: false }
  expect(service.createInvitation).toHaveBeenCalledWith('novel', request, expect.any(AbortSignal))
  await page.revoke(page.invitations.value.items[0]!)
  // The first item is the new invitation. Its id is part of the link, so revoking it clears the
  // link.
  expect(page.createdLink.value).toBe('')
})

test('after an invitation that may exist there is no other until the list has been read', async () => {
  const unclear = () => Promise.reject(new CollaborationServiceError('unclear', { outcomeUnknown: true }))
  const { page, service } = start({ createInvitation: unclear })
  await page.invite(terms)
  expect(page.isUnresolved.value).toBe(true)
  // Only the next read fails. That load ends before it can clear the flag, and the one after it
  // succeeds.
  service.invitations.mockRejectedValueOnce(new Error('Offline'))
  await page.load()
  expect([page.isUnresolved.value, page.error.value]).toEqual([true, 'Offline'])
  await page.load()
  expect(page.isUnresolved.value).toBe(false)
})

test('one thing happens at a time, and guests see members only', async () => {
  const { page, service } = start({}, false)
  // The first load marks itself as running before it waits, so the other two calls return at once.
  // Hence one read of members, no change, and no invitations for somebody who can't manage.
  await Promise.all([page.load(), page.remove(guest), page.load()])
  expect([service.members, service.changeMember, service.invitations].map((call) => call.mock.calls.length)).toEqual([
    1, 0, 0,
  ])
  await page.loadMoreMembers()
  // The fake returns the same single member again, and 1 + 1 makes 2.
  expect(page.members.value.items).toHaveLength(2)
  // The cursor is the one that the first page gave.
  expect(service.members).toHaveBeenLastCalledWith('novel', '1', expect.any(AbortSignal))
})
