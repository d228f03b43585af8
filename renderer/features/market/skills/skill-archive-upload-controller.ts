/*
 * Leads one archive at a time from choice through upload to its outcome, and keeps a paged list of
 * earlier uploads. Picking, uploading, resuming and refreshing share a single request and hand
 * back a function that applies the result, while the history has its own abort controller. The
 * command id ties it together: it is published before sending, so that an upload with an unclear
 * end can be looked up by it. A chosen archive belongs to the controller until it is released to
 * the port.
 */
import type { SkillArchiveSelection, SkillArchiveUploadPort, UploadedSkillOperation } from '../owner/market-ports.ts'
import {
  assertSameSkillOperation,
  createFollowedState,
  createSingleRequest,
  type FollowedState,
  SkillInstallationError,
} from './skill-operations.ts'

/** An archive on its way into the skills of the account, and those that went before it. */
export interface SkillArchiveUploadController {
  subscribe: FollowedState<SkillArchiveUploadState>['subscribe']
  pick(): Promise<void>
  upload(): Promise<void>
  refresh(): Promise<void>
  resume(): Promise<void>
  /** Looks at an earlier upload. */
  select(commandId: string): Promise<void>
  /** The first page, or else the next one. */
  loadRecent(more?: boolean): Promise<void>
  close(): void
}

export interface SkillArchiveUploadState {
  readonly phase: SkillArchiveUploadPhase
  readonly selection?: SkillArchiveSelection
  readonly commandId?: string
  readonly operation?: UploadedSkillOperation
  readonly error?: unknown
  /** The newest first. */
  readonly recent: readonly UploadedSkillOperation[]
  /**
   * Separate from `phase`, as the history can load while an upload is under way.
   */
  readonly readingHistory: boolean
  readonly historyError?: unknown
  /**
   * Where the next page starts. Absent when there is none, or before the first page has come.
   */
  readonly cursor?: string
}

export type SkillArchiveUploadPhase =
  | 'idle'
  | 'picking'
  | 'selected'
  | 'submitting'
  | 'reading'
  | UploadedSkillOperation['status']
  /** The service never got it. It can be sent again. */
  | 'unaccepted'
  /** Nobody knows whether it has arrived. */
  | 'unknown'
  | 'error'

/** In these the user can choose another archive. */
export const PICKING_PHASES: ReadonlySet<SkillArchiveUploadPhase> = new Set([
  'idle',
  'selected',
  'completed',
  'conflict',
  'error',
])

export function createSkillArchiveUploadController(port: SkillArchiveUploadPort): SkillArchiveUploadController {
  const state = createFollowedState<SkillArchiveUploadState>({ phase: 'idle', recent: [], readingHistory: false })
  const { current, publish } = state
  const request = createSingleRequest()
  let reading = new AbortController()
  let isClosed = false

  const canPick = () => !request.isRunning() && PICKING_PHASES.has(current().phase)
  // A failed request does not tell whether the service acted. 'unknown' is no picking phase, so
  // the user has to refresh before choosing another archive.
  const lose = (error: unknown) => publish({ phase: 'unknown', error })

  // Gives the archive back to the port and forgets it, so a second call finds nothing to release.
  function release(): void {
    const { selection } = current()
    if (selection) port.release(selection)
    publish({ selection: undefined })
  }

  // Takes over an answer only if it concerns the same command and the same archive. The checks
  // come before any change, so a mismatch leaves selection and history untouched.
  function accept(next: UploadedSkillOperation, commandId: string): void {
    const { selection, operation: known, recent } = current()
    assertSameSkillOperation(known, next)
    const isExpected =
      next.commandId === commandId &&
      (!selection || next.archiveSha256 === selection.sha256) &&
      (known?.commandId !== commandId || next.archiveSha256 === known.archiveSha256)
    if (!isExpected) throw new SkillInstallationError('invalid')
    // While the operation is merely accepted the selection is kept; any other status ends the need
    // for it.
    if (next.status !== 'accepted') release()
    // Takes the older entry of this command out, so that the new one stands first and just once.
    const others = recent.filter((operation) => operation.commandId !== commandId)
    publish({ phase: next.status, operation: next, commandId, error: undefined, recent: [next, ...others] })
  }

  // Guards a step that needs a value, and optionally a fitting phase; otherwise it throws
  // 'not_recoverable'.
  function require<Value>(value: Value | undefined, isAllowed = true): Value {
    if (value === undefined || !isAllowed) throw new SkillInstallationError('not_recoverable')
    return value
  }

  async function refresh(): Promise<void> {
    const commandId = require(current().commandId)
    const asked = request.run(async (signal) => {
      publish({ phase: 'reading' })
      const operation = await port.observe(commandId, signal)
      return () => {
        if (operation) accept(operation, commandId)
        else if (current().operation) throw new SkillInstallationError('invalid')
        else publish({ phase: 'unaccepted', error: undefined })
      }
    }, lose)
    await asked
  }

  return {
    subscribe: state.subscribe,
    refresh,

    async pick() {
      if (!canPick()) throw new SkillInstallationError('not_recoverable')
      // Remembered ahead of 'picking', so that a cancelled choice returns to where the user was.
      const { phase: before } = current()
      await request.run(
        async (signal) => {
          publish({ phase: 'picking' })
          const selection = await port.pick(signal)
          // The choice came after the request was aborted, so the archive is given back here.
          if (selection && signal.aborted) port.release(selection)
          return () => {
            if (!selection) return publish({ phase: before })
            // Releases the previous archive, and has to come before the new one is published, or
            // it would give back the new one.
            release()
            publish({ phase: 'selected', selection, commandId: undefined, operation: undefined, error: undefined })
          }
        },
        (error) => publish({ phase: 'error', error }),
      )
    },

    async upload() {
      const { phase, selection: picked, commandId: known } = current()
      const selection = require(picked, phase === 'selected' || phase === 'unaccepted')
      await request.run(async (signal) => {
        // Sending again after 'unaccepted' reuses the command id, so both attempts count as one
        // command. A fresh pick has cleared it and gets a new one.
        const commandId = known ?? port.newCommandId()
        publish({ phase: 'submitting', commandId })
        const operation = await port.upload(selection, commandId, signal)
        return () => accept(operation, commandId)
      }, lose)
    },

    async resume() {
      const { commandId: known, phase } = current()
      // Just for an accepted upload; the port gets the command id and no archive.
      const commandId = require(known, phase === 'accepted')
      await request.run(async (signal) => {
        publish({ phase: 'submitting' })
        const operation = await port.resume(commandId, signal)
        return () => accept(operation, commandId)
      }, lose)
    },

    async select(commandId) {
      const operation = require(current().recent.find((one) => one.commandId === commandId), canPick())
      // Drops a chosen archive first, since `accept` would otherwise hold the earlier upload
      // against its digest.
      release()
      publish({ commandId, operation })
      await refresh()
    },

    async loadRecent(more = false) {
      const { cursor } = current()
      if (isClosed || (more && cursor === undefined)) return
      // A newer call replaces the one still running. The aborted one publishes nothing more, so it
      // cannot switch off the newer one's `readingHistory`.
      reading.abort()
      reading = new AbortController()
      const { signal } = reading
      publish({ readingHistory: true, historyError: undefined })
      try {
        const page = await port.list(more ? cursor : undefined, signal)
        if (signal.aborted) return
        const listed = new Set(page.operations.map((operation) => operation.commandId))
        // The first page replaces the list. A further page is appended, and an entry on both sides
        // is kept in its newer form: a, b followed by b, c gives a, b, c.
        const others = more ? current().recent.filter((operation) => !listed.has(operation.commandId)) : []
        publish({ recent: [...others, ...page.operations], cursor: page.cursor })
      } catch (historyError) {
        if (!signal.aborted) publish({ historyError })
      } finally {
        if (!signal.aborted) publish({ readingHistory: false })
      }
    },

    close() {
      // Set first, so that no history can be loaded from here on.
      isClosed = true
      reading.abort()
      request.close()
      // Still publishes, and therefore comes before the state is closed.
      release()
      state.close()
    },
  }
}
