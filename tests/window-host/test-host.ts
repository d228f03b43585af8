/*
 * Starts a real window host for tests, with its application served from a plain record of pages,
 * and plays the user's keys and mouse in its windows. startTestHost prepares a temporary folder,
 * lets the caller adjust the host before the engine is ready, and then answers both schemes. The
 * host it returns has its `close` replaced, so that closing also removes the folder. playUser
 * needs a window of such a host and sends input through the engine's debugging session.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { ProcessEnd } from '../../platform/window-host/application.ts'
import { launchWindowHost } from '../../platform/window-host/host-launch.ts'
import { createWindowHost, type WindowHost } from '../../platform/window-host/window-host.ts'
import { Window } from '../../platform/window-host/windows/window.ts'
import type { HostWindow, WindowOptions } from '../../shell/host/desktop-host.ts'

export interface TestHost extends WindowHost {
  open(url: string, options?: Partial<WindowOptions>): Promise<HostWindow>
  /** What the host would have done to this process. */
  process: { exitCode?: number | string | null; exited?: number }
  userDataPath: string
}

/** With these the engine hears of the keys that the page leaves to it. */
const KEY_CODES: Record<string, number> = { Tab: 9, Enter: 13, Escape: 27, F7: 118 }
/**
 * Bits of the engine's input protocol, which are added up: Control with Shift gives 10.
 */
const CONTROL = 2
const SHIFT = 8

/** What a page can't tell from the user's own doing. */
export async function playUser(window: HostWindow) {
  if (!(window instanceof Window)) throw new Error('Only the host itself reaches behind the contract')
  // The expression is of no interest. The call is made for the session that comes back with its
  // result.
  const { session } = await window.page.evaluateAside('0')
  return {
    session,
    async press(key: string, { control = false, shift = false } = {}) {
      const modifiers = (control ? CONTROL : 0) + (shift ? SHIFT : 0)
      const code = KEY_CODES[key]
      const pressed = { key, modifiers, windowsVirtualKeyCode: code, nativeVirtualKeyCode: code }
      // Enter needs its text "\r" to act as it does for a user, for example to submit a form. The
      // other keys go without text, so a letter sent this way would write nothing.
      const down = key === 'Enter' ? ({ type: 'keyDown', text: '\r' } as const) : ({ type: 'rawKeyDown' } as const)
      await session.send('Input.dispatchKeyEvent', { ...down, ...pressed })
      await session.send('Input.dispatchKeyEvent', { type: 'keyUp', ...pressed })
    },
    async click(x: number, y: number) {
      const at = { x, y, button: 'left', clickCount: 1 } as const
      await session.send('Input.dispatchMouseEvent', { type: 'mousePressed', ...at })
      await session.send('Input.dispatchMouseEvent', { type: 'mouseReleased', ...at })
    },
  }
}

/** Machines for tests have seldom anything that could keep them awake. */
function complain(...words: unknown[]): void {
  // Only the first word is searched. Errors come through here too and are printed as warnings.
  if (!String(words[0]).includes('kept awake')) console.warn(...words)
}

/** A real engine whose application consists of `pages`, by path. Its windows are shown only on a given display. */
export async function startTestHost(
  pages: Record<string, string>,
  beforeEngine: (host: WindowHost) => Promise<void> = async () => {},
  display: string | null = null,
  settings: NodeJS.ProcessEnv = {},
): Promise<TestHost> {
  const userDataPath = await mkdtemp(join(tmpdir(), 'window-host-'))
  // `exit` just notes the code, so the host can't end the test run. The name hides the global
  // `process`, hence `globalThis.process` further down.
  const process: TestHost['process'] & ProcessEnd = { exit: (code) => void (process.exited = code) }
  const launch = launchWindowHost({
    isPackaged: false,
    version: '1.0.0',
    appRoot: userDataPath,
    resourcesRoot: userDataPath,
    launchScript: null,
    headless: display === null,
    env: { ...globalThis.process.env, ...(display !== null && { DISPLAY: display, WAYLAND_DISPLAY: '' }), ...settings },
    applicationUrls: ['quillstead://app/'],
    process,
    log: { info() {}, warn: complain, error: complain },
  })
  const host = createWindowHost(launch)
  host.app.setUserDataPath(userDataPath)
  const schemes = ['quillstead', 'quillstead-preview']
  // Schemes get their privileges before `whenReady`, ahead of the engine's start. Their handlers
  // can follow afterwards.
  host.schemes.grantPrivileges(schemes.map((scheme) => ({ scheme, privileges: {} })))
  await beforeEngine(host)
  await host.app.whenReady()
  for (const scheme of schemes) {
    host.schemes.handle(scheme, async ({ url }) => {
      // Only a missing path is a 404. A page given as an empty string is served with 200.
      const page = pages[new URL(url).pathname]
      return new Response(page ?? 'Not found', {
        status: page === undefined ? 404 : 200,
        headers: { 'content-type': 'text/html; charset=utf-8' },
      })
    })
  }

  // Kept aside because `Object.assign` below overwrites `host.close`. Without it the new `close`
  // would call itself forever.
  const closeHost = host.close
  return Object.assign(host, {
    process,
    userDataPath,
    // The caller's options come last and replace these defaults. The promise settles only after
    // the page has loaded.
    async open(url: string, options?: Partial<WindowOptions>) {
      const window = host.windows.create({
        width: 800,
        height: 600,
        title: 'Test',
        backgroundColor: '#ffffff',
        spellcheck: false,
        backgroundThrottling: false,
        pageScript: 'messages.expose("bridge", messages)',
        ...options,
      })
      await window.load(url)
      return window
    },
    close: async () => {
      // The engine has to be gone first, since it may still write into the folder that is removed
      // next.
      await closeHost()
      await rm(userDataPath, { recursive: true, force: true })
    },
  })
}
