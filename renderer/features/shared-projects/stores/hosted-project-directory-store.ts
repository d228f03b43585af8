/*
 * Joins the list of shared projects with their homes, their activity and this device's folders.
 * The list is the source: homes derive from its entries, and the activity tracker watches both. If
 * a home fails to answer, the tracker has the list loaded again; if the list fails, the device is
 * asked which of its own sharings have ended, and those drop out of the local and standalone
 * views. Single projects are looked up apart from the list, and such lookups are aborted when the
 * login changes.
 */
import { defineStore } from 'pinia'
import { computed, markRaw, onScopeDispose, watch } from 'vue'
import { useAuthStore } from '../../../shell/session/auth-store.ts'
import { translate } from '../../../shell/text/translate.ts'
import { prepareConnection } from '../connection/connection-preparation.ts'
import type { ProjectDirectoryEntry } from '../hosted/cloud/collaboration-service-client.ts'
import { CollaborationServiceError } from '../hosted/cloud/collaboration-service-error.ts'
import { createPageCollaborationService } from '../hosted/cloud/page-collaboration-service.ts'
import { readSharingStatus } from '../sharing/read-sharing-status.ts'
import { useEndedSharings } from './ended-sharings.ts'
import { createHomeActivityTracker } from './home-activity-tracker.ts'
import { useHostedProjectSessionStore } from './hosted-project-session-store.ts'
import { useKnownMembership } from './known-membership.ts'
import { matchLocalOwnerProjects } from './local-owner-projects.ts'
import { useLocalProjectAddresses } from './project-address-store.ts'
import { createProjectDirectoryList } from './project-directory-list.ts'
import { useProjectHomes } from './project-homes.ts'

/** The shared projects of whoever is signed in, what goes on there, and which of them are folders of this device. */
export const useHostedProjectDirectoryStore = defineStore('desktop-hosted-project-directory', () => {
  const auth = useAuthStore()
  const session = useHostedProjectSessionStore()
  const addresses = useLocalProjectAddresses()
  // Its private members are out of reach for the proxy that a store puts around its objects.
  const metadata = markRaw(createPageCollaborationService())
  // Changes with the user and with the login, so the same user signing in again counts as somebody
  // new.
  const identity = () => {
    const login = auth.token && auth.loginSessionId
    return auth.user?.id ? JSON.stringify([auth.user.id, login]) : undefined
  }

  const list = createProjectDirectoryList({
    identity,
    prepare: prepareConnection,
    projects: (after, signal) => metadata.projects(after, undefined, signal),
  })
  const { entries } = list
  const homes = useProjectHomes(() => entries.value.flatMap(({ ref }) => ref ?? []))
  const activities = createHomeActivityTracker({
    // The generation is part of it, so that the tracker closes its connections and forgets its
    // aggregates when the session has been replaced.
    identity: () => identity() && JSON.stringify([identity(), session.generation]),
    entries: () => entries.value,
    homes: () => homes.value,
    acquire: session.acquire,
    homeActivityAccess: session.homeActivityAccess,
    onFailure: () => void list.refresh(),
  })
  // `ended` is declared further down. That works because a computed runs only when read, and
  // nothing reads this one before the setup is through.
  const shownEntries = computed(() => entries.value.filter(({ id }) => !ended.value.has(id)))
  const localOwners = computed(() => matchLocalOwnerProjects(shownEntries.value, homes.value, addresses.entries))
  const standaloneEntries = computed(() => {
    // Compared by identity: an entry is left out only if the very same object is among the local
    // owners.
    const local = new Set(localOwners.value.values())
    return shownEntries.value.filter((entry) => !local.has(entry))
  })
  const ended = useEndedSharings({
    failure: () => list.error.value,
    shared: () =>
      Array.from(localOwners.value.values(), ({ id, ref }) => ({
        projectId: id,
        workspaceId: homes.value.get(ref!.canonicalHomeBinding)!.workspaceId,
      })),
    readStatus: readSharingStatus,
  })

  const isMember = useKnownMembership({
    userId: () => auth.user?.id,
    // Before the first load the list is empty without meaning it. A count of 0 would erase the
    // stored sign of membership, so there is none yet.
    count: () => (list.hasLoaded.value ? entries.value.length : undefined),
  })

  let resolving = new AbortController()
  const stopResolving = () => {
    resolving.abort()
    // An aborted controller can't be used again, so later lookups need a new one.
    resolving = new AbortController()
  }
  // Sync, so that a lookup begun right after the login changes already gets the new signal.
  watch(identity, stopResolving, { flush: 'sync' })
  onScopeDispose(stopResolving)

  /** The project as it is now. Fails when it isn't the user's to read any more. */
  async function resolve(projectId: string): Promise<ProjectDirectoryEntry> {
    // Taken once at the start: `resolving` may be another controller after the first await, and
    // its signal would hide that this lookup was aborted.
    const { signal } = resolving
    await prepareConnection(signal)
    const project = await metadata.project(projectId, signal)
    // Given the status 404 so that hasProject takes a revoked project for one that is gone.
    if (project.status === 'revoked') throw new CollaborationServiceError('ended', { status: 404 })
    const isReadable = project.id === projectId && project.membership.canRead
    // A plain error, so a lookup cut off by another login doesn't make hasProject report the
    // project as lost.
    if (signal.aborted || !isReadable) throw new Error(translate('sharedProject.notReady'))
    return project
  }

  /** False once the service says so. While it is away, nobody knows. */
  async function hasProject(projectId: string): Promise<boolean> {
    try {
      await resolve(projectId)
      return true
    } catch (error) {
      // Only 403 and 404 count as an answer. A 503, a lost network or an abort gives true, and the
      // project stays.
      return !(error instanceof CollaborationServiceError && [403, 404].includes(error.status))
    }
  }

  return { ...list, metadata, activities, localOwners, standaloneEntries, isMember, resolve, hasProject }
})
