import { randomUUID } from 'node:crypto'
import type { Protocol } from 'devtools-protocol'
import type { HostWindows, WindowOptions } from '../../../shell/host/desktop-host.ts'
import type { DevtoolsConnection } from '../devtools/connection.ts'
import { complainUnlessGone } from '../devtools/unawaited.ts'
import { PAGE_ORIGIN } from '../page-origin.ts'
import { Page, type PageDependencies } from '../pages/page.ts'
import { Window } from './window.ts'

export interface WindowCollection {
  host: HostWindows
  /** From here on windows are drawn; those created before have waited. */
  useEngine(connection: DevtoolsConnection): void
  /** The one with the keyboard, else the oldest. */
  inFront(): Window | null
  byPage(id: number): Window | null
}

export interface WindowCollectionDependencies {
  pageDependencies(options: WindowOptions): Omit<PageDependencies, 'openPermitted' | 'engineOpened' | 'guardian'>
  /** Once, also when the engine ends before there was a window. */
  allClosed(): void
  /** The engine has ended under its windows. */
  engineDied(): void
  log: Pick<Console, 'warn'>
}

export function createWindowCollection(dependencies: WindowCollectionDependencies): WindowCollection {
  const { log } = dependencies
  const complain = complainUnlessGone(log)
  const windows = new Map<number, Window>()
  let lastId = 0
  let connection: DevtoolsConnection | null = null
  let ended = false
  /** The window that the engine opens by itself: it goes to whoever comes first. */
  let firstTarget: 'awaited' | 'taken' | Protocol.Target.AttachedToTargetEvent = 'awaited'
  /** What each opener's next windows are for, in the order in which it has opened them; null is one to be refused. */
  const expected = new Map<string, (Window | null)[]>()
  const ordered = new Map<string, Window>()

  function create(options: WindowOptions, guardian?: Page): Window {
    const page = new Page(++lastId, {
      ...dependencies.pageDependencies(options),
      guardian,
      openPermitted,
      engineOpened,
    })
    const window = new Window(page, options, { gone: () => gone(window), complain })
    windows.set(page.id, window)
    if (ended) setImmediate(() => window.closed())
    else if (firstTarget === 'taken') void open(window)
    else if (firstTarget !== 'awaited') takeFirstTarget(firstTarget)
    return window
  }

  function takeFirstTarget(target: Protocol.Target.AttachedToTargetEvent): void {
    const [first, ...others] = windows.values()
    firstTarget = first ? 'taken' : target
    if (first) adopt(first, target)
    for (const window of others) void open(window)
  }

  function gone(window: Window): void {
    windows.delete(window.page.id)
    if (windows.size === 0 && firstTarget === 'taken') end()
  }

  /** With its last window the engine ends too. Told in a later turn: whoever destroys windows may be ending the process. */
  function end(): void {
    if (!ended) setImmediate(dependencies.allClosed)
    ended = true
  }

  function engineEnded(): void {
    if (windows.size > 0) dependencies.engineDied()
    for (const window of windows.values()) window.closed()
    end()
  }

  /** Any live page can open a window; it gets no opener and no browser controls. */
  async function open(window: Window): Promise<void> {
    const url = `about:blank#${randomUUID()}`
    ordered.set(url, window)
    for (const { page } of [...windows.values()].filter((other) => other.isAdopted())) {
      try {
        await page.evaluateAside(`void window.open('${url}', '_blank', 'popup,noopener')`)
        return
      } catch (error) {
        complain(error)
      }
    }
    ordered.delete(url)
    log.warn('[window-host] no page was left to open a window from')
    window.closed()
  }

  function engineOpened(opener: Page, targetId: string, url: string): void {
    const window = ordered.get(url) ?? null
    ordered.delete(url)
    expected.set(targetId, [...(expected.get(targetId) ?? []), window])
    if (!window) opener.newWindowWanted(url)
  }

  function openPermitted(opener: Page, url: string): void {
    const { x: _x, y: _y, ...options } = windows.get(opener.id)!.options
    create(options, opener).load(url).catch((error: unknown) => log.warn('[window-host] a new window stays empty', error))
  }

  function attached(event: Protocol.Target.AttachedToTargetEvent): void {
    const { openerId } = event.targetInfo
    if (!openerId && firstTarget === 'awaited') return takeFirstTarget(event)
    const window = openerId ? expected.get(openerId)?.shift() : null
    if (window && !window.isDestroyed()) adopt(window, event)
    else turnAway(event)
  }

  function adopt(window: Window, target: Protocol.Target.AttachedToTargetEvent): void {
    window.adopt(connection!, target).catch(complain)
  }

  /** It has to go on before it can be closed, or its opener would wait for it for ever. */
  function turnAway({ sessionId, targetInfo }: Protocol.Target.AttachedToTargetEvent): void {
    const { engine, session } = connection!
    session(sessionId).send('Runtime.runIfWaitingForDebugger').catch(complain)
    engine.send('Target.closeTarget', { targetId: targetInfo.targetId }).catch(complain)
  }

  return {
    host: {
      create: (options) => create(options),
      pageById: (id) => windows.get(id)?.page ?? null,
      windowOf: (page) => windows.get(page.id) ?? null,
    },
    useEngine(started) {
      connection = started
      void started.engine.closed.then(engineEnded)
      started.engine.on('Target.attachedToTarget', attached)
      // The application's pages may call services on this machine.
      started.engine.send('Browser.setPermission', {
        permission: { name: 'loopback-network' },
        setting: 'granted',
        origin: PAGE_ORIGIN,
      }).catch(complain)
      started.engine.send('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter: [{ type: 'page' }],
      }).catch(complain)
    },
    inFront: () => [...windows.values()].find((window) => window.isFocused()) ?? windows.values().next().value ?? null,
    byPage: (id) => windows.get(id) ?? null,
  }
}
