import { INVITATION_HASH_PREFIX, parseProjectInvitation } from './project-invitation.ts'

/** An invitation that has arrived and waits for whoever shows it. Only the page's memory ever holds it. */
export interface PendingProjectInvitation {
  /** Null for one that can't be read, so that the user hears of it too. */
  readonly address: string | null
  readonly receivedAt: number
}

let pending: PendingProjectInvitation | undefined
const listeners = new Set<() => void>()

/** Takes an invitation out of the page's own address. Answers whether there was a valid one. */
export function consumeProjectInvitation({ location, history }: Pick<Window, 'location' | 'history'>): boolean {
  const { href, hash, pathname, search } = location
  if (!hash.startsWith(INVITATION_HASH_PREFIX)) return false
  pending = undefined
  try {
    history.replaceState(history.state, '', pathname + search)
  } catch (error) {
    throw new Error('Could not remove the project invitation from navigation', { cause: error })
  }
  const isValid = isInvitation(href)
  pending = { address: isValid ? href : null, receivedAt: Date.now() }
  for (const listener of listeners) listener()
  return isValid
}

/** Undefined when nothing waits. */
export function takePendingProjectInvitation(): string | null | undefined {
  const taken = pending?.address
  pending = undefined
  return taken
}

/** Hears of every arrival. Answers how to stop. */
export function onPendingProjectInvitation(listener: () => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

/** Keeps what the user has typed while they sign in again. Nobody hears of it: it must still wait afterwards. */
export function rememberProjectInvitation(text: string): void {
  parseProjectInvitation(text)
  pending = { address: text, receivedAt: Date.now() }
}

function isInvitation(text: string): boolean {
  try {
    parseProjectInvitation(text)
    return true
  } catch {
    return false
  }
}
