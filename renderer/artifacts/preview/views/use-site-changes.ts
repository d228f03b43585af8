import type { WorkspaceFileChange } from '@quillstead/types/workspace-files'
import { shallowRef, watch } from 'vue'
import { watchWorkspaceDirectoryChanges } from '../../../workspace-files/workspace-directory-watch.ts'

export interface SitePlace {
  /** From the workspace on. */
  folder: string
  /** On this computer. Else a change brings another address. */
  isLocal: boolean
  workspacePath: string
}

/**
 * Tells when files have changed that the site may be made of, once for all that change together. A page that is shown
 * before `isWatched` may miss a change.
 */
export function useSiteChanges(place: SitePlace, changed: () => void) {
  const isWatched = shallowRef(false)

  watch(
    [() => place.folder, () => place.workspacePath, () => place.isLocal],
    ([folder, workspacePath, isLocal], _, onCleanup) => {
      isWatched.value = !isLocal
      if (!isLocal) return
      let isOver = false
      let gathering: ReturnType<typeof setTimeout> | undefined
      const watching = watchWorkspaceDirectoryChanges(workspacePath, (change) => {
        if (!concerns(folder, change)) return
        clearTimeout(gathering)
        gathering = setTimeout(changed, GATHERING_MS)
      })
      const settled = () => {
        if (!isOver) isWatched.value = true
      }
      // Without a watch the site stays as it was opened.
      watching.then(settled, settled)
      onCleanup(() => {
        isOver = true
        clearTimeout(gathering)
        void watching.then(
          ({ stop }) => stop(),
          () => {},
        )
      })
    },
    { immediate: true },
  )

  return { isWatched }
}

const GATHERING_MS = 150
/** What a page also finds in the folders above its site. */
const PART_OF_PAGE = /\.(css|m?js|png|jpe?g|gif|svg|webp|avif|ico|woff2?|ttf|otf|mp3|wav|m4a|mp4|webm|mov)$/i

function concerns(folder: string, { name }: WorkspaceFileChange): boolean {
  const path = name.replaceAll('\\', '/')
  if (/(^|\/)\./.test(path)) return false
  return folder === '' || path.startsWith(`${folder}/`) || PART_OF_PAGE.test(path)
}
