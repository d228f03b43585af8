import type { Display, HostScreen } from '../../../shell/host/desktop-host.ts'
import { nearestDisplay } from './nearest-display.ts'
import type { XScreen } from './x-screen.ts'

export interface Screen extends Omit<HostScreen, 'cursor'> {
  /** Where others connect as well. Fails where the system refuses. */
  displayName(): string
  /** The window that has the keyboard. Null, too, where nobody can know. */
  activeWindow(): Promise<number | null>
  close(): void
}

export interface ScreenDependencies {
  env: NodeJS.ProcessEnv
  complain: (error: unknown) => void
}

/** The screens as X11 shows them. Few starts ask for them, so everything is loaded at the first question. */
export function createScreen({ env, complain }: ScreenDependencies): Screen {
  let opened: Promise<XScreen> | null = null
  let current: XScreen | null = null
  let isClosed = false

  /** Under Wayland X11 reaches only some of the windows, and on other systems none of theirs. */
  const available = () => process.platform === 'linux' && Boolean(env.DISPLAY) && !env.WAYLAND_DISPLAY

  function displayName(): string {
    if (isClosed || !available()) throw unavailable()
    return env.DISPLAY!
  }
  async function open(): Promise<XScreen> {
    const display = displayName()
    opened ??= import('./x-screen.ts').then(async ({ openXScreen }) => {
      const screen = await openXScreen(display, { complain, ended: forget })
      if (isClosed) {
        screen.close()
        throw unavailable()
      }
      return (current = screen)
    })
    const attempt = opened
    try {
      return await attempt
    } catch (error) {
      if (opened === attempt) opened = null
      throw unavailable(error)
    }
  }
  /** The next question connects anew. */
  function forget(): void {
    opened = null
    current = null
  }
  function displays(): Display[] {
    if (!current) throw unavailable()
    return current.displays()
  }

  return {
    available,
    displayName,
    connect: async () => void (await open()),
    displays,
    primary: () => displays()[0]!,
    nearest: (point) => nearestDisplay(displays(), point),
    activeWindow: async () =>
      available()
        ? open()
            .then((screen) => screen.activeWindow())
            .catch(() => null)
        : null,
    sources: async (options) => (await open()).sources(options),
    close() {
      isClosed = true
      current?.close()
      forget()
    },
  }
}

function unavailable(cause?: unknown): Error {
  const error = new Error('The screens of this system can’t be reached', { cause })
  return Object.assign(error, { code: 'CAPABILITY_UNAVAILABLE' })
}
