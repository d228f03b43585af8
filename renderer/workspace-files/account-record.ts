import { readStoredSignIn } from '../shell/session/stored-sign-in.ts'
import { readStoredRecord, type StoredRecord, writeStoredRecord } from '../shell/state/stored-record.ts'

/**
 * What an account has chosen of this computer's folders: members belong to those who read them. Nothing is kept in
 * memory, so all windows agree.
 */
export const accountRecord = {
  read: (): StoredRecord => readStoredRecord(localStorage, keyOfAccount()) ?? {},

  change(members: StoredRecord): void {
    writeStoredRecord(localStorage, keyOfAccount(), { ...accountRecord.read(), ...members })
    window.dispatchEvent(new Event(CHANGED))
  },

  /** Those of the other accounts that have signed in on this computer. */
  ofOthers(): StoredRecord[] {
    const keys = Object.keys(localStorage).filter(
      (key) => key.startsWith(KEY_PREFIX) && ![KEY_PREFIX, keyOfAccount()].includes(key),
    )
    return keys.map((key) => readStoredRecord(localStorage, key) ?? {})
  },

  /** Tells of every change, in this window or another one. Answers how to stop. */
  subscribe(listener: () => void): () => void {
    if (typeof window === 'undefined') return () => {}
    const hearOtherWindows = ({ key }: StorageEvent) => {
      // Without a key everything was cleared.
      if (key === null || key === keyOfAccount()) listener()
    }
    window.addEventListener(CHANGED, listener)
    window.addEventListener('storage', hearOtherWindows)
    return () => {
      window.removeEventListener(CHANGED, listener)
      window.removeEventListener('storage', hearOtherWindows)
    }
  },
}

const KEY_PREFIX = 'quillstead.workspaces.'
const CHANGED = 'quillstead:account-workspaces-changed'

function keyOfAccount(): string {
  return KEY_PREFIX + (readStoredSignIn().user?.id ?? '')
}
