import { onScopeDispose, readonly, type Ref, ref, watch } from 'vue'
import { connectionError } from '../hosted/connection-error.ts'

export interface KeptSession {
  readonly isClosed: boolean
  close(): void
}

export interface HostedSessionKeeper<Session> {
  /** Grows when another login begins. Whatever was shown for the last one has to go. */
  readonly generation: Readonly<Ref<number>>
  /** The session of whoever is signed in, made anew when the last one has ended. */
  get(): Promise<Session>
}

/** Keeps one session for each login, as long as the calling scope lives. */
export function keepHostedSession<Session extends KeptSession>(
  /** Names the login, as long as somebody is signed in. */
  identity: () => string | undefined,
  create: () => Promise<Session>,
): HostedSessionKeeper<Session> {
  const generation = ref(0)
  let held: Session | undefined
  let creating: Promise<Session> | undefined
  let isDisposed = false

  async function createNow(): Promise<Session> {
    const startedAt = generation.value
    const session = await create()
    if (generation.value !== startedAt) {
      session.close()
      throw connectionError('loginReplaced')
    }
    held = session
    return session
  }

  function replace(): void {
    generation.value++
    creating = undefined
    held?.close()
    held = undefined
  }

  // At once, before anybody else can use the session of the last login.
  watch(identity, replace, { flush: 'sync' })
  onScopeDispose(() => {
    isDisposed = true
    replace()
  })

  return {
    generation: readonly(generation),
    async get() {
      if (isDisposed || identity() === undefined) throw connectionError('loginOver')
      if (held && !held.isClosed) return held
      const current = (creating ??= createNow())
      try {
        return await current
      } finally {
        if (creating === current) creating = undefined
      }
    },
  }
}
