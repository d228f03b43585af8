import { useAuthStore } from '../../../shell/session/auth-store.ts'
import { throwIfReadAborted } from '../../../shell/support/abortable-read.ts'
import { CollaborationServiceError } from '../hosted/cloud/collaboration-service-error.ts'

/** Comes before whatever asks for shared projects. Whoever isn't signed in learns here that they have to be. */
export async function prepareConnection(signal?: AbortSignal): Promise<void> {
  throwIfReadAborted(signal)
  const { token, loginSessionId } = useAuthStore()
  if (!token) throw new CollaborationServiceError('signedOut', { status: 401 })
  if (!loginSessionId) throw new CollaborationServiceError('loginMissing', { status: 401 })
}
