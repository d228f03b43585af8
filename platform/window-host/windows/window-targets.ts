import { randomUUID } from 'node:crypto'
import type { Protocol } from 'devtools-protocol'
import type { DevtoolsConnection } from '../devtools/connection.ts'
import type { Window } from './window.ts'

type Target = Protocol.Target.AttachedToTargetEvent

/** Gives each window a target of the engine, and turns away targets that belong to none. */
export interface WindowTargets {
  useEngine(connection: DevtoolsConnection): void
  /** At once, or as soon as the engine has one. */
  findTargetFor(window: Window): void
  /** The page has opened a window of the engine's own, which comes next. Answers whether the shell had ordered it. */
  engineOpened(openerTargetId: string, url: string): boolean
}

export interface WindowTargetsDependencies {
  /** Windows that may open others, best first. */
  openers(): Window[]
  complain(error: unknown): void
}

export function createWindowTargets({ openers, complain }: WindowTargetsDependencies): WindowTargets {
  let connection: DevtoolsConnection | null = null
  /** The engine opens the first window by itself: it goes to whoever comes first. */
  let firstTarget: 'awaited' | 'taken' | Target = 'awaited'
  let waiting: Window[] = []
  /** Blank addresses of windows that the shell has ordered. */
  const ordered = new Map<string, Window>()
  /** Whose window comes next, by the target that opens it. It stands still meanwhile, so there is never a second. */
  const next = new Map<string, Window>()

  function findTargetFor(window: Window): void {
    if (firstTarget === 'taken') {
      void open(window)
    } else {
      waiting.push(window)
      if (firstTarget !== 'awaited') takeFirst(firstTarget)
    }
  }

  function takeFirst(target: Target): void {
    const [first, ...others] = waiting.filter((window) => !window.isDestroyed())
    waiting = []
    firstTarget = first ? 'taken' : target
    if (first) adopt(first, target)
    for (const window of others) void open(window)
  }

  /** Any live page can open a window; it gets no opener and no browser controls. */
  async function open(window: Window): Promise<void> {
    for (const call of [openNow, openInNextTurn]) {
      for (const { page } of openers()) {
        const url = `about:blank#${randomUUID()}`
        ordered.set(url, window)
        await page.evaluateAside(call(url)).catch(complain)
        if (window.isAdopted() || window.isDestroyed()) return
        forgetOrder(url, window)
      }
    }
    window.closed()
  }

  function forgetOrder(url: string, window: Window): void {
    ordered.delete(url)
    for (const [openerId, awaited] of next) if (awaited === window) next.delete(openerId)
  }

  function attached(target: Target): void {
    const { openerId } = target.targetInfo
    if (!openerId && firstTarget === 'awaited') return takeFirst(target)
    const window = next.get(openerId ?? '')
    next.delete(openerId ?? '')
    if (window && !window.isDestroyed()) adopt(window, target)
    else turnAway(target)
  }

  function adopt(window: Window, target: Target): void {
    window.adopt(connection!, target).catch(complain)
  }

  /** It has to go on before it can be closed, or its opener would wait for it for ever. */
  function turnAway({ sessionId, targetInfo }: Target): void {
    const { engine, session } = connection!
    session(sessionId).send('Runtime.runIfWaitingForDebugger').catch(complain)
    engine.send('Target.closeTarget', { targetId: targetInfo.targetId }).catch(complain)
  }

  return {
    findTargetFor,
    useEngine(started) {
      connection = started
      firstTarget = 'awaited'
      ordered.clear()
      next.clear()
      started.engine.on('Target.attachedToTarget', attached)
      started.engine
        .send('Target.setAutoAttach', {
          autoAttach: true,
          waitForDebuggerOnStart: true,
          flatten: true,
          filter: [{ type: 'page' }],
        })
        .catch(complain)
    },
    engineOpened(openerTargetId, url) {
      const window = ordered.get(url)
      ordered.delete(url)
      if (window) next.set(openerTargetId, window)
      return window !== undefined
    },
  }
}

/** At once, so that the page can't use up the right to a window that the call brings along. */
function openNow(url: string): string {
  return `void window.open('${url}', '_blank', 'popup,noopener')`
}

/** Amid a call of the page that opens a window itself the engine refuses another. */
function openInNextTurn(url: string): string {
  return `new Promise((done) => setTimeout(() => done(${openNow(url)})))`
}
