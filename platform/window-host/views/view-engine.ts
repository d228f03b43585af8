import { mkdir } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { startEngine, type EngineProcess } from '../devtools/engine-process.ts'
import type { DevtoolsSession } from '../devtools/session.ts'
import { moveToFreeName } from '../schemes/downloads.ts'

/** The engine of the websites. It shares neither a process nor a folder with that of the application's own pages. */
export interface ViewEngine {
  /** Tabs of one private profile share what their sites store; it goes away with the last of them. */
  openTab(privateProfile: string | null): Promise<ViewTarget>
  /** From now on files go there. */
  saveDownloadsTo(folder: string): void
  close(): Promise<void>
  readonly closed: Promise<void>
}

export interface ViewTarget {
  engine: DevtoolsSession
  targetId: string
  session: DevtoolsSession
  /** For frames that run in processes of their own, as soon as the tab's session tells of them. */
  frameSession(sessionId: string): DevtoolsSession
  close(): Promise<void>
}

export interface ViewEngineOptions {
  executable: string
  profilePath: string
  /** Of the screen: the engine draws no finer than this. */
  scale: number
  /** As the application's own engine calls itself. */
  userAgent: string
  env: NodeJS.ProcessEnv
  log: Pick<Console, 'info' | 'warn' | 'error'>
  complain(error: unknown): void
}

export async function startViewEngine(options: ViewEngineOptions): Promise<ViewEngine> {
  const { complain } = options
  const process = await startEngine({
    ...options,
    headless: true,
    switches: new Map([
      ['force-device-scale-factor', String(options.scale)],
      ['user-agent', options.userAgent],
    ]),
    firstWindow: null,
  })
  const { engine } = process
  const sessions = followTargets(process, complain)
  const contexts = new Map<string, { id: string; tabs: number }>()
  const downloads = moveDownloads(engine, join(options.profilePath, 'unfinished-downloads'), options.log)
  await downloads.allow()

  async function contextOf(name: string): Promise<{ id: string; tabs: number }> {
    const known = contexts.get(name)
    if (known) return known
    const { browserContextId: id } = await engine.send('Target.createBrowserContext')
    const context = contexts.get(name) ?? { id, tabs: 0 }
    contexts.set(name, context)
    await downloads.allow(id)
    return context
  }

  return {
    closed: engine.closed,
    saveDownloadsTo: downloads.moveTo,
    async openTab(privateProfile) {
      const context = privateProfile === null ? null : await contextOf(privateProfile)
      if (context) context.tabs += 1
      const { targetId } = await engine.send('Target.createTarget', {
        url: 'about:blank',
        browserContextId: context?.id,
      })
      const session = await sessions(targetId)
      void session.closed.then(() => {
        if (!context || --context.tabs > 0) return
        contexts.delete(privateProfile!)
        engine.send('Target.disposeBrowserContext', { browserContextId: context.id }).catch(complain)
      })
      return {
        engine,
        targetId,
        session,
        frameSession: process.session,
        async close() {
          await engine.send('Target.closeTarget', { targetId })
          await session.closed
        },
      }
    },
    async close() {
      process.close()
      await process.exited
    },
  }
}

/** Answers the session of a tab that was ordered. Windows that sites open are turned away: the shell opens tabs. */
function followTargets(
  { engine, session: openSession }: EngineProcess,
  complain: (error: unknown) => void,
): (targetId: string) => Promise<DevtoolsSession> {
  const awaited = new Map<string, PromiseWithResolvers<DevtoolsSession>>()
  const slot = (targetId: string) => {
    const known = awaited.get(targetId) ?? Promise.withResolvers<DevtoolsSession>()
    awaited.set(targetId, known)
    return known
  }
  engine.on('Target.attachedToTarget', ({ sessionId, targetInfo: { targetId, openerId } }) => {
    const session = openSession(sessionId)
    // The shell's tab asks for the page, and this one must not do so as well.
    if (openerId) session.send('Fetch.enable').catch(complain)
    // A site's window has to go on before it can be closed, or its opener would wait for it for ever.
    const released = session.send('Runtime.runIfWaitingForDebugger').catch(complain)
    if (openerId) engine.send('Target.closeTarget', { targetId }).catch(complain)
    // Told anything else before, the tab may stand still for ever.
    else void released.then(() => slot(targetId).resolve(session))
  })
  engine
    .send('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: 'page' }],
    })
    .catch(complain)
  return async (targetId) => {
    const session = await Promise.race([
      slot(targetId).promise,
      engine.closed.then(() => {
        throw new Error('The engine of the websites has ended')
      }),
    ])
    awaited.delete(targetId)
    return session
  }
}

/** A file lies in the engine's own folder until it is whole, so that none is ever replaced or left half done. */
function moveDownloads(engine: DevtoolsSession, unfinished: string, log: Pick<Console, 'warn'>) {
  const files = new Map<string, { name: string; folder: string }>()
  let folder = ''
  engine.on('Browser.downloadWillBegin', ({ guid, suggestedFilename }) => {
    files.set(guid, { name: basename(suggestedFilename) || 'download', folder })
  })
  engine.on('Browser.downloadProgress', ({ guid, state }) => {
    const file = files.get(guid)
    if (!file || state === 'inProgress') return
    files.delete(guid)
    if (state !== 'completed') return
    mkdir(file.folder, { recursive: true })
      .then(() => moveToFreeName(join(unfinished, guid), file.folder, file.name))
      .catch((error: unknown) => log.warn('[window-host] a download could not be put into its folder', error))
  })
  return {
    moveTo: (next: string) => void (folder = next),
    async allow(browserContextId?: string): Promise<void> {
      await mkdir(unfinished, { recursive: true })
      await engine.send('Browser.setDownloadBehavior', {
        behavior: 'allowAndName',
        downloadPath: unfinished,
        eventsEnabled: true,
        browserContextId,
      })
    },
  }
}
