/*
 * Leads from a pasted invitation to its preview and, on a second submit of the same text, to
 * membership. The preview is what tells the two steps apart: without one, submit fetches it, and
 * with one, submit accepts. Editing the address or changing the login aborts the running attempt
 * and clears the preview. Each attempt has its own signal, checked after each wait, so late
 * answers leave the state alone.
 */
import { computed, onScopeDispose, ref, shallowRef, watch } from 'vue'
import { translate } from '../../../shell/text/translate.ts'
import {
  type CollaborationServiceClient,
  CollaborationServiceError,
  type InvitationPreview,
} from '../hosted/cloud/collaboration-service-client.ts'
import { type ProjectInvitationAddress, parseProjectInvitation } from '../hosted/cloud/project-invitation.ts'

export type InvitationService = Pick<
  CollaborationServiceClient,
  'invitationEntryPoint' | 'previewInvitation' | 'acceptInvitation'
>

export interface JoiningOptions {
  service: InvitationService
  loginIdentity(): string | undefined
  prepareConnection(signal: AbortSignal): Promise<void> | undefined
  onBusy(isBusy: boolean): void
  onJoined(projectId: string): void
}

/** From a pasted invitation to what it offers, and from there into the project. Whatever is edited begins anew. */
export function useJoining({ service, loginIdentity, prepareConnection, onBusy, onJoined }: JoiningOptions) {
  const address = ref('')
  const text = computed(() => address.value.trim())
  const isBusy = ref(false)
  const error = ref('')
  const isSignInNeeded = ref(false)
  const preview = shallowRef<InvitationPreview | null>(null)
  // Exists from the start, so reset() has something to abort before the first submit.
  let attempt = new AbortController()

  function reset(): void {
    attempt.abort()
    preview.value = null
    error.value = ''
    isSignInNeeded.value = false
    // An aborted submit leaves this flag alone, so it has to be cleared here.
    isBusy.value = false
  }

  watch(isBusy, (busy) => onBusy(busy), { flush: 'sync' })
  // Synchronous, because a submit right after an edit would otherwise still find the old preview
  // and accept an invitation that nobody has seen.
  watch(address, reset, { flush: 'sync' })
  watch(loginIdentity, () => {
    address.value = ''
    // Needed besides the line above: if the address was empty already, its watcher doesn't run.
    reset()
  })
  onScopeDispose(() => {
    attempt.abort()
    // Told directly, since the busy watcher ends with the scope and an aborted submit no longer
    // clears the flag.
    onBusy(false)
  })

  async function submit(): Promise<void> {
    if (text.value === '' || isBusy.value) return
    // Keeps the signal of this attempt, even when a later submit replaces the controller.
    const { signal } = (attempt = new AbortController())
    error.value = ''
    isBusy.value = true
    try {
      const invitation = readAddress(text.value)
      await prepareConnection(signal)
      if (signal.aborted) return
      await requireSameWorkbench(invitation, signal)
      if (signal.aborted) return
      const { invitationId, secret } = invitation
      // Read after the waits. An edit in between would have aborted the attempt.
      const accepted = preview.value
      if (!accepted) {
        const offered = await service.previewInvitation(invitationId, secret, signal)
        if (!signal.aborted) preview.value = offered
        return
      }
      const { projectId } = await service.acceptInvitation(invitationId, secret, signal)
      if (signal.aborted) return
      // Joining novel by preview and getting another back is an error, not a success.
      if (projectId !== accepted.projectId) throw new Error(translate('sharedProject.inviteMismatch'))
      onJoined(projectId)
    } catch (failure) {
      if (signal.aborted) return
      error.value = messageOf(failure)
      isSignInNeeded.value = failure instanceof CollaborationServiceError && failure.status === 401
    } finally {
      // An aborted attempt must not end the busy state of the one that followed it.
      if (!signal.aborted) isBusy.value = false
    }
  }

  async function requireSameWorkbench({ entryPoint }: ProjectInvitationAddress, signal: AbortSignal): Promise<void> {
    // One that came by the window's own address was meant for this workbench.
    if (entryPoint === undefined || entryPoint.startsWith(`${window.location.origin}/`)) return
    // Asks the service only when the origin differs from the window's. The match must be exact.
    if (entryPoint === (await service.invitationEntryPoint(signal))) return
    throw new Error(translate('sharedProject.inviteDifferentWorkbench'))
  }

  return {
    address,
    text,
    isBusy,
    error,
    isSignInNeeded,
    preview,
    submit,
    /** An invitation that has just arrived is shown at once. One that couldn't be read is empty. */
    async open(invitation: string): Promise<void> {
      address.value = invitation
      // Comes after the assignment, whose synchronous reset would wipe the message.
      if (invitation === '') error.value = translate('sharedProject.invalidCode')
      else await submit()
    },
  }
}

function readAddress(text: string): ProjectInvitationAddress {
  try {
    return parseProjectInvitation(text)
  } catch {
    // Replaces whatever the parser throws with a text for the reader.
    throw new Error(translate('sharedProject.invalidCode'))
  }
}

/** Of an invitation the service says less than of a project that one belongs to. */
function messageOf(failure: unknown): string {
  if (!(failure instanceof Error)) return translate('sharedProject.operationFailed')
  // False for other failures, which then match neither number and show their own message.
  const status = failure instanceof CollaborationServiceError && failure.status
  if (status === 403) return translate('sharedProject.inviteForOther')
  if (status === 404) return translate('sharedProject.inviteOver')
  return failure.message
}
