import type { WebFrame } from '../../../shell/host/desktop-host.ts'
import type { DevtoolsSession } from '../devtools/session.ts'
import type { ViewTarget } from './view-engine.ts'

export interface ViewFrames {
  /** Frames of other sites have processes, and so sessions, of their own; so may frames in those. */
  all(): readonly WebFrame[]
  readonly started: Promise<unknown>
}

/** `prepare` is called for the tab's own session and for that of each such frame, which begins when all is sent. */
export function followFrames(
  { session, frameSession }: ViewTarget,
  prepare: (session: DevtoolsSession) => Promise<unknown>,
  complain: (error: unknown) => void,
): ViewFrames {
  function follow(around: DevtoolsSession): ViewFrames {
    const frames = new Map<DevtoolsSession, WebFrame>()
    around.on('Target.attachedToTarget', ({ sessionId, targetInfo: { type, targetId: frameId } }) => {
      const target = frameSession(sessionId)
      if (type === 'iframe') {
        const { all, started } = follow(target)
        started.catch(complain)
        frames.set(target, { frameId, frames: all, devtools: devtoolsOf(target) })
        void target.closed.then(() => frames.delete(target))
      }
      // The engine holds workers too, so they must be attached to only to let them go.
      target.send('Runtime.runIfWaitingForDebugger').catch(complain)
    })
    const filter = [{ type: 'iframe' }, { type: 'worker' }]
    const started = Promise.all([
      prepare(around),
      around.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true, filter }),
    ])
    return { all: () => [...frames.values()], started }
  }
  return follow(session)
}

export function devtoolsOf(session: DevtoolsSession): WebFrame['devtools'] {
  return async <T>(method: string, params?: object) =>
    (await session.send(method as 'Page.enable', params as never)) as T
}
