import { defineStore } from 'pinia'
import { computed, reactive, ref, watch } from 'vue'
import { useAuthStore } from '../shell/session/auth-store.ts'
import { emptyFileListPosition, type FileListPosition } from './file-list-position.ts'
import { useOpenFiles } from './open-files.ts'
import { RecentValues } from './recent-values.ts'

/** The files that a conversation has brought forth, or those of its project. */
export type WorkspaceFilePanelTab = 'outputs' | 'workspace'

export interface WorkspaceFilePanelState {
  tab: WorkspaceFilePanelTab
  /** What is typed into the search field of each tab. */
  queries: Record<WorkspaceFilePanelTab, string>
  positions: Record<WorkspaceFilePanelTab, FileListPosition>
}

/** Remembers how the user left each file panel, until somebody else signs in. */
export const useWorkspaceFilePanelState = defineStore('workspace-file-panel-state', () => {
  const auth = useAuthStore()
  const identity = computed(() => JSON.stringify([auth.user?.id, auth.loginSessionId]))
  /** Part of the panels' keys, so that none meets what an earlier login has left. */
  const generation = ref(0)
  const panels = new RecentValues(MAX_PANELS, createPanelState)
  const openFiles = useOpenFiles()
  let openedIn = ''

  /** They stay open while something else takes the panel's place, until another panel shows. */
  function openFilesOf(key: string) {
    if (key !== openedIn) openFiles.closeAll()
    openedIn = key
    return openFiles
  }

  function forgetEverything() {
    panels.clear()
    openFiles.closeAll()
    generation.value++
  }
  watch(identity, forgetEverything, { flush: 'sync' })

  return { identity, generation, get: (key: string) => panels.get(key), openFilesOf }
})

const MAX_PANELS = 32

function createPanelState(): WorkspaceFilePanelState {
  return reactive({
    tab: 'outputs',
    queries: { outputs: '', workspace: '' },
    positions: { outputs: emptyFileListPosition(), workspace: emptyFileListPosition() },
  })
}
