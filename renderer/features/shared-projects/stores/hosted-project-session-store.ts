/*
 * Ties the hosted session to the login in the auth store. Each call first gets the current session
 * from the keeper, which makes one when needed, and then passes the request on to it. As no
 * session is held here, a call after a new login or a closed session reaches the new one.
 */
import { defineStore } from 'pinia'
import { useAuthStore } from '../../../shell/session/auth-store.ts'
import { throwIfReadAborted } from '../../../shell/support/abortable-read.ts'
import type { HostedProjectReference } from '../hosted/cloud/project-reference.ts'
import type { HostedSession } from '../hosted/session/create-hosted-session.ts'
import { keepHostedSession } from './hosted-session-keeper.ts'

/** By this all screens reach shared projects, as whoever is signed in. */
export const useHostedProjectSessionStore = defineStore('desktop-hosted-project-session', () => {
  const auth = useAuthStore()
  // An empty or missing token or login id becomes undefined, which the keeper takes for signed
  // out.
  const currentLogin = () => (auth.token && auth.loginSessionId) || undefined
  const identity = () => currentLogin() && JSON.stringify([auth.user?.id, currentLogin()])
  const { generation, get } = keepHostedSession(identity, async () => {
    const { createHostedSession } = await import('../hosted/session/create-hosted-session.ts')
    // Passed as a function, so the session can read the login at the time of use. The import above
    // waits until a session is first needed.
    return createHostedSession(currentLogin)
  })

  async function sessionFor(signal?: AbortSignal): Promise<HostedSession> {
    throwIfReadAborted(signal)
    const session = await get()
    // Getting a session takes no signal, so an abort during the wait is noticed only here, before
    // anything is asked of the session.
    throwIfReadAborted(signal)
    return session
  }

  return {
    generation,

    /** The connection stays open until the last of its holders has released it. */
    async acquire(reference: HostedProjectReference, signal?: AbortSignal) {
      return (await sessionFor(signal)).acquire(reference, signal)
    },

    async homeActivityAccess(references: readonly HostedProjectReference[], signal?: AbortSignal) {
      return (await sessionFor(signal)).homeActivityAccess(references, signal)
    },

    /** What this device lends, to whatever project. */
    async localResources() {
      return (await sessionFor()).localDeviceResources()
    },
  }
})
