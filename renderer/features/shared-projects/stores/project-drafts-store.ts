import { defineStore } from 'pinia'
import { onScopeDispose } from 'vue'
import { useAuthStore } from '../../../shell/session/auth-store.ts'
import { createDraftShelf } from '../drafts/draft-shelf.ts'
import { createProjectDrafts } from '../drafts/project-drafts.ts'
import { loadHostedProjectCodec } from '../hosted/hosted-codec-loader.ts'

/** What whoever is signed in does in shared projects, for as long as the window is open, and what they leave beyond. */
export const useProjectDraftsStore = defineStore('desktop-shared-project-drafts', () => {
  const auth = useAuthStore()
  const drafts = createProjectDrafts({
    accountId: () => auth.user?.id,
    shelf: createDraftShelf(),
    loadCodec: loadHostedProjectCodec,
    claim,
  })

  /** The engine asks before it closes a window in which something isn't kept yet. */
  function askBeforeClosing(event: BeforeUnloadEvent): void {
    if (drafts.isBehind()) event.preventDefault()
    drafts.flush()
  }
  const leaving = new AbortController()
  window.addEventListener('beforeunload', askBeforeClosing, { signal: leaving.signal })
  document.addEventListener('visibilitychange', drafts.flush, { signal: leaving.signal })
  onScopeDispose(() => leaving.abort())
  return drafts
})

/** The lock ends with the window, however that comes about. */
function claim(draftId: string): Promise<boolean> {
  const { promise, resolve, reject } = Promise.withResolvers<boolean>()
  const hold = (lock: Lock | null) => {
    resolve(lock !== null)
    return lock ? new Promise<never>(() => {}) : undefined
  }
  navigator.locks.request(`shared-draft:${draftId}`, { ifAvailable: true }, hold).catch(reject)
  return promise
}
