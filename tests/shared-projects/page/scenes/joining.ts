/*
 * Opens the invitation dialog with an address already filled in and a fake invitation service
 * behind it. Four of the states differ by that address alone; signed-out keeps the good code but
 * has the preview fail.
 */
import { defineComponent, h } from 'vue'
import { CollaborationServiceError } from '../../../../renderer/features/shared-projects/hosted/cloud/collaboration-service-client.ts'
import SharedProjectInvitationDialog from '../../../../renderer/features/shared-projects/membership/SharedProjectInvitationDialog.vue'
import type { InvitationService } from '../../../../renderer/features/shared-projects/membership/use-joining.ts'
import type { Scene } from '../../../kit-gallery/page/show-scenes.ts'
import { MEMBERS } from '../sample-members.ts'

const CODE = '019cd7a0-52bd-7f10-8c3e-6a9d04e7b215.Hn5vPq8sYd3BtWm6ZkRc1LxQ9fJg7NuTa0VeXo4iMbC'
/**
 * The states offered and signed-out have no entry and so start with the bare code. The address for
 * elsewhere wraps that same code in a link whose host is not the one invitationEntryPoint names.
 */
const ADDRESSES: Readonly<Record<string, string>> = {
  empty: '',
  wrong: 'an invitation',
  elsewhere: `https://other.example/shared-projects#project-invitation=${CODE}`,
}

/** An invitation on its way into a project. */
export default {
  states: ['offered', 'empty', 'wrong', 'elsewhere', 'signed-out'],
  open: (state) =>
    defineComponent(
      () => () =>
        h(SharedProjectInvitationDialog, {
          metadata: play(state),
          loginIdentity: 'mara@lindqvist.example',
          initialAddress: ADDRESSES[state] ?? CODE,
        }),
    ),
} satisfies Scene

/**
 * The preview echoes the invitation id and reuses it as the project id, so any id that reaches it
 * gets the same offer.
 */
function play(state: string): InvitationService {
  return {
    invitationEntryPoint: async () => 'http://127.0.0.1:8011/shared-projects',
    async previewInvitation(invitationId) {
      // Only the preview fails with 401; the entry point still answers.
      if (state === 'signed-out') throw new CollaborationServiceError('loginOver', { status: 401 })
      return {
        invitationId,
        projectId: invitationId,
        name: 'Garden plots by the old mill',
        ownerName: 'Greta Lund',
        role: 'collaborator',
        canEditFiles: true,
        canStartRun: true,
        expiresAt: '2026-03-11T09:00:00Z',
      }
    },
    acceptInvitation: async () => MEMBERS[1]!.membership,
  }
}
