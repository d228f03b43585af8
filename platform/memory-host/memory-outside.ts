/*
 * Plays what lies outside the process: network, dialogs, screen, programs, clipboard and power.
 * Questions are passed to `answers`, which is read at each call so that a test can swap a function
 * at any time, while requests for an effect are noted in `record`. The defaults describe a machine
 * without network or programs, whose user cancels every dialog. Fetches and dialogs race their
 * answer against an abort or the closing of the owner, so an answer that never settles can still
 * be ended.
 */
import { spawn } from 'node:child_process'
import { nearestDisplay } from '@quillstead/window-host/screen/nearest-display'
import type {
  CaptureSource,
  DesktopHost,
  Display,
  HostDialogs,
  HostNotice,
  HostWindow,
  MenuItem,
} from '../../shell/host/desktop-host.ts'
import type { MemoryViewAnswers } from './memory-views.ts'

export interface MemoryAnswers extends MemoryViewAnswers {
  /** The network. Unreachable until a test answers. */
  fetch(request: Request): Response | Promise<Response>
  /** The page at this address; a promise that isn't settled keeps the page loading. */
  load(url: string): void | Promise<void>
  /** The user in a dialog. Cancels until a test answers. */
  save(...question: Parameters<HostDialogs['save']>): string | null | Promise<string | null>
  /**
   * An empty list means that the user cancelled.
   */
  open(...question: Parameters<HostDialogs['open']>): string[] | Promise<string[]>
  openPath(path: string): string
  cursor(): { x: number; y: number }
  /** The primary one first. */
  displays(): Display[]
  /** None exists until a test answers. */
  sources(...question: Parameters<DesktopHost['screen']['sources']>): CaptureSource[] | Promise<CaptureSource[]>
  /** Programs. None exists until a test answers. */
  run: DesktopHost['processes']['run']
  spawn: DesktopHost['processes']['spawn']
}

export interface MemoryRecord {
  name: string
  /**
   * Stays null until the shell sets a path.
   */
  userDataPath: string | null
  engineSwitches: Record<string, string>
  privilegedSchemes: string[]
  menu: MenuItem[]
  refusesLaunches: boolean
  /** `exit(code)`, and a 0 for each `quit()` that nobody cancelled. */
  exitCodes: number[]
  openedUrls: string[]
  openedPaths: string[]
  shownPaths: string[]
  clipboard: string
  /** Those that nobody has taken away. */
  notices: HostNotice[]
}

/** Everything of the host that would reach beyond the process. */
export function createOutside(): Pick<DesktopHost, 'dialogs' | 'system' | 'screen' | 'power' | 'processes'> & {
  answers: MemoryAnswers
  record: MemoryRecord
  fetch: typeof fetch
} {
  const answers: MemoryAnswers = {
    fetch: () => {
      throw new TypeError('failed to connect')
    },
    load: () => undefined,
    // A view's `navigate` catches this and shows `ERR_INTERNET_DISCONNECTED` as the code, with the
    // whole text as the message.
    visit() {
      throw new Error('net::ERR_INTERNET_DISCONNECTED')
    },
    devtools: () => ({}),
    save: () => null,
    open: () => [],
    openPath: () => '',
    cursor: () => ({ x: 0, y: 0 }),
    displays: () => [
      { id: 1, bounds: { x: 0, y: 0, width: 1280, height: 900 }, scaleFactor: 1, rotation: 0, internal: false },
    ],
    sources: () => [],
    // Carries the `code` that Node gives for a missing program, so callers that check for ENOENT
    // take their usual path.
    run: async (file) => {
      throw Object.assign(new Error(`spawn ${file} ENOENT`), { code: 'ENOENT' })
    },
    // Starts a name that no program is expected to have, which yields a real child process object
    // whose `error` event follows later.
    spawn: () => spawn('memory-host-has-no-programs', { stdio: 'pipe' }),
  }
  const record: MemoryRecord = {
    name: '',
    userDataPath: null,
    engineSwitches: {},
    privilegedSchemes: [],
    menu: [],
    refusesLaunches: false,
    exitCodes: [],
    openedUrls: [],
    openedPaths: [],
    shownPaths: [],
    clipboard: '',
    notices: [],
  }
  const blockers = new Set<number>()
  // Ids are never reused: start, stop and start again give 1 and then 2, so an old id can't refer
  // to a newer blocker.
  let lastBlocker = 0

  return {
    answers,
    record,
    async fetch(input, init) {
      const request = new Request(input, init)
      // A signal that has already aborted fires no further event, so the listener below would wait
      // in vain.
      request.signal.throwIfAborted()
      const aborted = new Promise<never>((_, reject) => {
        request.signal.addEventListener('abort', () => reject(request.signal.reason), { once: true })
      })
      // The async wrapper turns an answer that throws at once into a rejection. An abort ends only
      // the wait; the answer function itself runs on.
      return Promise.race([aborted, (async () => answers.fetch(request))()])
    },
    dialogs: {
      save: (owner, options) => untilClosed(owner, null, () => answers.save(owner, options)),
      open: (owner, options) => untilClosed(owner, [], () => answers.open(owner, options)),
      notice(_owner, notice) {
        record.notices.push(notice)
        // Removes by identity and puts a new array in place, so read `record.notices` afresh
        // instead of holding on to an earlier array.
        return () => void (record.notices = record.notices.filter((other) => other !== notice))
      },
    },
    system: {
      openExternal: async (url) => void record.openedUrls.push(url),
      async openPath(path) {
        record.openedPaths.push(path)
        return answers.openPath(path)
      },
      showInFolder: (path) => void record.shownPaths.push(path),
      writeClipboardText: async (text) => void (record.clipboard = text),
    },
    screen: {
      cursor: () => answers.cursor(),
      available: () => true,
      connect: async () => {},
      displays: () => answers.displays(),
      // `displays` must answer with at least one entry, since the first is taken without a check.
      primary: () => answers.displays()[0]!,
      nearest: (point) => nearestDisplay(answers.displays(), point),
      sources: async (options) => answers.sources(options),
    },
    power: {
      start() {
        blockers.add(++lastBlocker)
        return lastBlocker
      },
      stop: (id) => void blockers.delete(id),
      isStarted: (id) => blockers.has(id),
    },
    processes: {
      run: async (...call) => answers.run(...call),
      spawn: (...call) => answers.spawn(...call),
    },
  }
}

/** A dialog counts as cancelled once its window has gone. */
async function untilClosed<Answer>(
  owner: HostWindow | null,
  cancelled: Answer,
  ask: () => Answer | Promise<Answer>,
): Promise<Answer> {
  // A window that is already gone won't report `closed` again, so the user isn't asked at all.
  if (owner?.isDestroyed()) return cancelled
  const { promise: closed, resolve } = Promise.withResolvers<Answer>()
  // Listens before `ask()` runs, so an answer that itself destroys the owner counts as cancelled.
  // Without an owner `off` is undefined, `closed` never resolves and the answer alone decides.
  const off = owner?.on('closed', () => resolve(cancelled))
  return Promise.race([closed, ask()]).finally(off)
}
