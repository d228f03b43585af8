/*
 * Opens the members dialog as the owner sees it, or as the second sample member does in guest. An
 * address is typed into the invitation form after mounting, which lets the invite states press an
 * enabled submit button. The fake service then decides whether the invitation is created or its
 * outcome stays unknown.
 */
import { defineComponent, h, nextTick, onMounted } from 'vue'
import { CollaborationServiceError } from '../../../../renderer/features/shared-projects/hosted/cloud/collaboration-service-client.ts'
import ProjectMembersDialog from '../../../../renderer/features/shared-projects/membership/ProjectMembersDialog.vue'
import type { MembershipService } from '../../../../renderer/features/shared-projects/membership/use-project-members.ts'
import type { Scene } from '../../../kit-gallery/page/show-scenes.ts'
import { FORMER_MEMBER, invitation, INVITATIONS, MEMBERS, STUDIOS } from '../sample-members.ts'

/**
 * Matches only while the form holds a valid email address and its button is enabled, so it depends
 * on enterAddress having run.
 */
const INVITE = '.invite-form:has(:valid[type="email"]) [type="submit"]:enabled'
const PRESSES: Readonly<Record<string, readonly string[]>> = {
  invited: [INVITE, '.invite-form [readonly]'],
  unclear: [INVITE, '.quillstead-inline-alert--warning'],
  editing: ['li:nth-child(2) .quillstead-button--ghost:enabled'],
}

/** Who works on a project, and who may come. */
export default {
  states: ['usual', 'invited', 'unclear', 'editing', 'guest', 'unavailable'],
  open(state) {
    const isGuest = state === 'guest'
    const project = isGuest ? { ...STUDIOS, membership: MEMBERS[1]!.membership } : STUDIOS
    return defineComponent(() => {
      // Waits one more tick after mounting, so that updates already queued reach the page before
      // the field is looked up.
      onMounted(() => nextTick(enterAddress))
      return () => h(ProjectMembersDialog, { project, metadata: play(state) })
    })
  },
  presses: (state) => PRESSES[state] ?? [],
} satisfies Scene

/** Whom the owner is about to invite. */
function enterAddress(): void {
  const field = document.querySelector<HTMLInputElement>('.invite-form [type="email"]')
  // Where no email field has been rendered there is nothing to fill in.
  if (!field) return
  field.value = 'karin@sund.example'
  // Setting value from code fires no event, so without this one the form would not learn of the
  // address.
  field.dispatchEvent(new Event('input'))
}

function play(state: string): MembershipService {
  return {
    async members() {
      if (state === 'unavailable') throw new CollaborationServiceError('unavailable')
      // Guests get the former member in the list as well. The cursor is set in every state, so the
      // list counts as having more to read.
      return { items: state === 'guest' ? [...MEMBERS, FORMER_MEMBER] : [...MEMBERS], nextAfter: '4' }
    },
    invitations: async () => ({ items: [...INVITATIONS] }),
    invitationEntryPoint: async () => 'http://127.0.0.1:8011/shared-projects',
    async createInvitation() {
      // Marked as outcomeUnknown: the invitation may or may not exist, which is different from a
      // plain refusal.
      if (state === 'unclear') throw new CollaborationServiceError('unclear', { outcomeUnknown: true })
      return { invitation: invitation(42), secret: '7Kq4Tz9mWc2RxLhB0vNf3sYd8PqHn5GtJwXe6UaMi1o' }
    },
    changeMember: async () => MEMBERS[1]!.membership,
    revokeInvitation: async () => {},
  }
}
