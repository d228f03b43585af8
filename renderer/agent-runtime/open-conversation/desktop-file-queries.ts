import type { ProductFilePort } from '@quillstead/types/product-file-port'
import { onScopeDispose, watch } from 'vue'
import { getLogger } from '../../shell/diagnostics/logger.ts'
import { networkStatusMonitor } from '../../shell/http/network-status.ts'
import { useAuthStore } from '../../shell/session/auth-store.ts'
import { abortableRead } from '../../shell/support/abortable-read.ts'
import { createFileQueryContext, provideFileQueryContext } from '../../workspace-files/file-query-context.ts'

/** What reads of files need of the page's agent. */
export interface FileRuntime {
  readonly files: ProductFilePort
  /** Resolves once the agent can be asked. */
  ensureReady(scope: string): Promise<unknown>
}

/** The agent's files for whoever doesn't know whether the agent runs already. */
export class DesktopFileQueries implements ProductFilePort {
  readonly #loadRuntime: () => Promise<FileRuntime>

  constructor(loadRuntime: () => Promise<FileRuntime>) {
    this.#loadRuntime = loadRuntime
  }

  listFiles: ProductFilePort['listFiles'] = async (target, query, options) =>
    (await this.#readyFiles(options?.signal)).listFiles(target, query, options)

  inspectFile: ProductFilePort['inspectFile'] = async (target, file, options) =>
    (await this.#readyFiles(options?.signal)).inspectFile(target, file, options)

  readFile: ProductFilePort['readFile'] = async (target, query, options) =>
    (await this.#readyFiles(options?.signal)).readFile(target, query, options)

  openFile: ProductFilePort['openFile'] = async (target, file, options) =>
    (await this.#readyFiles(options?.signal)).openFile(target, file, options)

  readContent: ProductFilePort['readContent'] = async (target, file, content, options) =>
    (await this.#readyFiles(options?.signal)).readContent(target, file, content, options)

  async #readyFiles(signal: AbortSignal | undefined): Promise<ProductFilePort> {
    signal?.throwIfAborted()
    return abortableRead(this.#waitForFiles(), signal)
  }

  async #waitForFiles(): Promise<ProductFilePort> {
    const { files, ensureReady } = await this.#loadRuntime()
    await ensureReady('file_query:read')
    return files
  }
}

/** What the page knows of the agent's files. The agent's client is loaded with the first read. */
export const desktopFileQueryContext = createFileQueryContext(
  new DesktopFileQueries(async () => {
    const { desktopAgentRuntimeClient, desktopSessionRuntime } = await import('../runtime.ts')
    const { ensureControlPlaneReadyForRead: ensureReady } = desktopSessionRuntime
    return { files: desktopAgentRuntimeClient.files, ensureReady }
  }),
)

/**
 * Binds the files that the page knows to whoever is signed in, for as long as the calling component stands, and hands
 * them to the components below it.
 */
export function installDesktopFileQueryAuthority(context = desktopFileQueryContext): void {
  const signIn = useAuthStore()
  provideFileQueryContext(context)
  const stopWatching = watch(
    [() => signIn.user?.id, () => signIn.loginSessionId, () => Boolean(signIn.token)] as const,
    ([userId, loginSessionId, hasToken], before) => {
      const authenticated = Boolean(userId) && hasToken
      const reason = reasonOf(authenticated, userId, before)
      logger().info('file query authority changed', { reason, authenticated })
      context.reset(authenticated ? JSON.stringify(['device', userId, loginSessionId]) : null)
    },
    { immediate: true, flush: 'sync' },
  )

  const refresh = () => {
    context.ensureFresh().catch((error: unknown) => logger().warn('Refreshing the files failed', { error }))
  }
  const invalidate = () => context.invalidate(() => true)
  const listeners = new AbortController()
  const { signal } = listeners
  window.addEventListener('focus', refresh, { signal })
  document.addEventListener('visibilitychange', () => document.hidden || refresh(), { signal })
  window.addEventListener('online', invalidate, { signal })
  const stopFollowingRecovery = networkStatusMonitor.onRecovery(invalidate)

  onScopeDispose(() => {
    logger().info('file query authority released', { reason: 'surface_disposed' })
    stopWatching()
    context.dispose()
    stopFollowingRecovery()
    listeners.abort()
  })
}

type Identity = readonly [userId: string | undefined, loginSessionId: string | null | undefined, hasToken?: boolean]

/** Why there is another identity than before. At first there was none at all. */
function reasonOf(authenticated: boolean, userId: string | undefined, [userBefore, , hadToken]: Identity): string {
  if (hadToken === undefined) return 'initialized'
  if (!authenticated) return 'signed_out'
  if (!userBefore || !hadToken) return 'signed_in'
  return userBefore === userId ? 'login_session_changed' : 'account_changed'
}

const logger = () => getLogger('DesktopFileQueries')
