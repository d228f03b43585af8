/*
 * Keeps the members and invitations of one project, changes them and follows what others do. Loads
 * and changes pass through attempt(), which admits one at a time, clears the last error and
 * records a new one. Beside it a timer reads the first pages again and again, and gives way to
 * anything started by hand. After a change to a member the list is read anew, so that it shows
 * what the service holds. Ending the scope stops the timer and aborts open requests.
 */
import { onScopeDispose, ref, shallowRef } from 'vue'
import { translate } from '../../../shell/text/translate.ts'
import {
  type CollaborationServiceClient,
  CollaborationServiceError,
  type InvitationRequest,
  type MemberChange,
  type ProjectDirectoryEntry,
  type ProjectInvitation,
  type ProjectMember,
  type ProjectMembership,
  type RecordPage,
} from '../hosted/cloud/collaboration-service-client.ts'
import { formatProjectInvitation } from '../hosted/cloud/project-invitation.ts'

export type MembershipService = Pick<
  CollaborationServiceClient,
  'members' | 'changeMember' | 'invitations' | 'createInvitation' | 'revokeInvitation' | 'invitationEntryPoint'
>

export type InvitationTerms = Pick<InvitationRequest, 'target' | 'role' | 'can_edit_files' | 'can_start_run'>
export type MemberRights = Pick<MemberChange, 'role' | 'can_edit_files' | 'can_start_run'>

const DAY_SECONDS = 86_400
const FOLLOW_EVERY_MS = 5000

/** The members and invitations of a project, as long as somebody looks at them. One thing at a time. */
export function useProjectMembers(project: ProjectDirectoryEntry, service: MembershipService) {
  const { id: projectId, membership } = project
  const canManage = membership.canManage
  const members = shallowRef<RecordPage<ProjectMember>>({ items: [] })
  const invitations = shallowRef<RecordPage<ProjectInvitation>>({ items: [] })
  const isLoading = ref(false)
  const isChanging = ref(false)
  const error = ref('')
  /** Nobody knows whether the last invitation exists. Another one must wait until the list has been read. */
  const isUnresolved = ref(false)
  const createdLink = ref('')
  let hasLoadedMore = false
  /** Whatever a slow answer says of the time before the latest one is over. */
  let attempts = 0
  const closing = new AbortController()
  // A failed round is dropped silently, so following doesn't put an error on the page. The next
  // round tries again.
  const following = setInterval(() => void follow().catch(() => {}), FOLLOW_EVERY_MS)
  onScopeDispose(() => {
    clearInterval(following)
    closing.abort()
  })

  async function attempt(running: typeof isLoading, work: () => Promise<void>): Promise<void> {
    // A call that comes while another runs is dropped, not queued. Its promise resolves as if it
    // had finished.
    if (isLoading.value || isChanging.value) return
    running.value = true
    // Makes the answer of a follow() that is already under way outdated.
    attempts += 1
    error.value = ''
    try {
      await work()
    } catch (failure) {
      // Requests fail when the scope ends and aborts them. That is no error to show.
      if (!closing.signal.aborted) error.value = messageOf(failure)
    } finally {
      running.value = false
    }
  }

  async function readMembers(): Promise<void> {
    members.value = await service.members(projectId, undefined, closing.signal)
  }

  async function readInvitations(): Promise<void> {
    // Without the right to manage, the service isn't asked and the list stays empty.
    if (canManage) invitations.value = await service.invitations(projectId, undefined, closing.signal)
  }

  function load(): Promise<void> {
    return attempt(isLoading, async () => {
      await Promise.all([readMembers(), readInvitations()])
      hasLoadedMore = false
      // Reached only when both reads succeeded. After a failed one the question of the last
      // invitation stays open.
      isUnresolved.value = false
    })
  }

  /** People join while somebody looks. Whoever has asked for further pages keeps them. */
  async function follow(): Promise<void> {
    const isIdle = () => !isLoading.value && !isChanging.value && !document.hidden
    // Replacing the lists by their first pages would take away further pages already loaded.
    if (!isIdle() || hasLoadedMore) return
    const begun = attempts
    const { signal } = closing
    const [nextMembers, nextInvitations] = await Promise.all([
      service.members(projectId, undefined, signal),
      canManage ? service.invitations(projectId, undefined, signal) : invitations.value,
    ])
    // If attempts was 3 at the start and a change has made it 4, the answer may predate that
    // change and is dropped, even when the change is already over.
    if (!isIdle() || attempts !== begun) return
    members.value = nextMembers
    invitations.value = nextInvitations
  }

  function loadMore<Item>(page: typeof members | typeof invitations, read: () => Promise<RecordPage<Item>>) {
    return attempt(isLoading, async () => {
      // Set before the read, so even a failed one stops the following until load() succeeds.
      hasLoadedMore = true
      const { items, nextAfter } = await read()
      // Appends to what is there and takes over the new cursor. The cast is needed because page
      // may be either of two lists.
      page.value = { items: [...page.value.items, ...items] as never[], nextAfter }
    })
  }

  function change({ principalId, revision }: ProjectMembership, changes: Omit<MemberChange, 'expected_revision'>) {
    return attempt(isChanging, async () => {
      try {
        // Sends the revision that the reader saw, so the service can tell if the member has
        // changed since.
        await service.changeMember(projectId, principalId, { expected_revision: revision, ...changes }, closing.signal)
      } catch (failure) {
        // It may have happened all the same, or somebody else was faster.
        await readMembers().catch(() => {})
        // The first failure is the one to show. One from reading the list again is swallowed
        // above.
        throw failure
      }
      await readMembers()
    })
  }

  return {
    canManage,
    members,
    invitations,
    isLoading,
    isChanging,
    error,
    isUnresolved,
    createdLink,
    load,
    loadMoreMembers: () => loadMore(members, () => service.members(projectId, members.value.nextAfter, closing.signal)),
    loadMoreInvitations: () =>
      loadMore(invitations, () => service.invitations(projectId, invitations.value.nextAfter, closing.signal)),
    changeRights: (member: ProjectMembership, rights: MemberRights) =>
      change(member, { ...within(rights), can_read: true, revoke: false }),
    remove: (member: ProjectMembership) =>
      change(member, { ...within({ role: 'viewer' }), can_read: false, revoke: true }),

    invite(terms: InvitationTerms) {
      return attempt(isChanging, async () => {
        // Fetched before anything is created: if this fails, no invitation exists whose link can't
        // be built.
        const entryPoint = await service.invitationEntryPoint(closing.signal)
        const limits = { expires_in_seconds: DAY_SECONDS, max_redemptions: 1 }
        // The order matters, since within() has to override the terms: a viewer with
        // can_edit_files true is sent with false.
        const request = { ...terms, ...within(terms), ...limits }
        try {
          const { invitation, secret } = await service.createInvitation(projectId, request, closing.signal)
          createdLink.value = formatProjectInvitation(entryPoint, invitation.id, secret)
          const { items, nextAfter } = invitations.value
          // Put on top by hand, without a new read, so further pages and the cursor are kept.
          invitations.value = { items: [invitation, ...items], nextAfter }
        } catch (failure) {
          // A plain refusal gives false. Only a service error that leaves the outcome open gives
          // true.
          isUnresolved.value = failure instanceof CollaborationServiceError && failure.outcomeUnknown
          throw failure
        }
      })
    },

    revoke({ id }: ProjectInvitation) {
      return attempt(isChanging, async () => {
        await service.revokeInvitation(id, closing.signal)
        // The link contains the id of its invitation. It goes before the list is read, so it is
        // gone even if that read fails.
        if (createdLink.value.includes(id)) createdLink.value = ''
        await readInvitations()
      })
    },
  }
}

/** Whoever may only read can't do anything else, whatever was ticked before. */
function within({ role, can_edit_files = false, can_start_run = false }: Partial<MemberRights>): MemberRights {
  // A collaborator keeps the rights that were ticked, so true and false stay true and false. For a
  // viewer or a missing role both become false.
  const mayAct = role === 'collaborator'
  return {
    role: role ?? 'viewer',
    can_edit_files: mayAct && can_edit_files,
    can_start_run: mayAct && can_start_run,
  }
}

/**
 * Something thrown that isn't an Error has no message to rely on and gets a general text.
 */
function messageOf(failure: unknown): string {
  return failure instanceof Error ? failure.message : translate('sharedProject.memberFailed')
}
