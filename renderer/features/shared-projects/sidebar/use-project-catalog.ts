import { reactive, ref, shallowRef, watch } from 'vue'
import { translate } from '../../../shell/text/translate.ts'
import type { ProjectDirectoryEntry } from '../hosted/cloud/collaboration-service-client.ts'

export interface ProjectCatalogOptions {
  entries(): readonly ProjectDirectoryEntry[]
  /** Who is signed in. */
  loginIdentity(): string | undefined
  resolve(projectId: string): Promise<ProjectDirectoryEntry>
  onOpen(projectId: string, conversationId?: string): void
}

/** What the user does with a list of shared projects. Nothing of it outlives another sign-in, or a change of rights. */
export function useProjectCatalog({ entries, loginIdentity, resolve, onOpen }: ProjectCatalogOptions) {
  const error = ref('')
  /** Whose members are shown, with the rights that held when they were asked for. */
  const membersOf = shallowRef<{ project: ProjectDirectoryEntry; authority: string }>()
  const expandedIds = reactive(new Set<string>())
  /** These have been expanded once, and stay connected from then on. */
  const connectedIds = reactive(new Set<string>())
  let action: { authority: string } | undefined

  /** The latest action counts. */
  async function act(entry: ProjectDirectoryEntry, perform: (project: ProjectDirectoryEntry) => void): Promise<void> {
    const current = (action = { authority: authorityOf(entry) })
    error.value = ''
    try {
      const project = await resolve(entry.id)
      if (action === current) perform(project)
    } catch (failure) {
      if (action !== current) return
      error.value = (failure instanceof Error && failure.message) || translate('sharedProject.operationFailed')
    } finally {
      if (action === current) action = undefined
    }
  }

  const open = (entry: ProjectDirectoryEntry, conversationId?: string) =>
    act(entry, (project) => {
      if (!project.ref || !isOpen(project)) throw notReady()
      onOpen(project.id, conversationId)
    })

  watch(loginIdentity, () => {
    action = undefined
    expandedIds.clear()
    connectedIds.clear()
    membersOf.value = undefined
    error.value = ''
  })
  watch(entries, (current) => {
    const authorities = new Set(current.map(authorityOf))
    if (action && !authorities.has(action.authority)) action = undefined
    if (membersOf.value && !authorities.has(membersOf.value.authority)) membersOf.value = undefined
    const openIds = new Set(current.filter(isOpen).map(({ id }) => id))
    for (const ids of [expandedIds, connectedIds]) for (const id of ids) if (!openIds.has(id)) ids.delete(id)
  })

  return {
    error,
    membersOf,
    expandedIds,
    connectedIds,
    open,

    showMembers: (entry: ProjectDirectoryEntry) =>
      act(entry, (project) => {
        if (project.status === 'revoked' || !project.membership.canRead) throw notReady()
        membersOf.value = { project, authority: authorityOf(entry) }
      }),

    /** A project that can't be looked into says why. */
    toggle(entry: ProjectDirectoryEntry): void {
      if (!isOpen(entry)) void open(entry)
      else if (!expandedIds.delete(entry.id)) {
        expandedIds.add(entry.id)
        connectedIds.add(entry.id)
      }
    },
  }
}

/** Whether there is something to see for the user. */
export function isOpen({ status, membership }: ProjectDirectoryEntry): boolean {
  return status === 'active' && membership.canRead
}

/** Another text as soon as the user may do something else there. */
function authorityOf({ id, status, ref: reference, membership }: ProjectDirectoryEntry): string {
  return JSON.stringify([id, status, reference, membership])
}

function notReady(): Error {
  return new Error(translate('sharedProject.notReady'))
}
