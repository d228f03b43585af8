/*
 * Drives the installation of one skill version as a state machine, with a second layer for the
 * buttons of a user. A refresh comes first, since nothing can be installed from 'unloaded'. Each
 * request publishes its phase, asks the port, reads what is installed, and only then accepts the
 * answer if it fits the target and the command. When an answer is lost, the command id stays in
 * the state, so a refresh can ask about it and a retry can send it again. The action layer runs
 * one action at a time and reads the agent's access afterwards.
 */
import type { SkillAgentAccessPort } from '../owner/market-ports.ts'
import type { InstalledMarketSkill, SkillImportClient } from '../service/skill-import-client.ts'
import type { MarketSkillRef, SkillImportOperation } from '../service/skill-import-operation.ts'
import {
  assertSameSkillOperation,
  createFollowedState,
  createSingleRequest,
  type FollowedState,
  SkillInstallationError,
} from './skill-operations.ts'

/** Brings one version of a published skill into the skills of the account, and follows that to its end. */
export interface SkillInstallationController {
  current(): SkillInstallationState
  subscribe: FollowedState<SkillInstallationState>['subscribe']
  refresh(): Promise<void>
  /**
   * Rejects with 'not_recoverable' if a version is installed already or the phase is not settled.
   */
  install(): Promise<void>
  /** Sends the same command again. */
  retryUnaccepted(): Promise<void>
  /**
   * Only for a command that was accepted and has not ended.
   */
  resume(): Promise<void>
  close(): void
}

export interface SkillInstallationState {
  readonly target: MarketSkillRef
  readonly phase:
    | 'unloaded'
    | 'reading'
    | 'idle'
    | 'submitting'
    | SkillImportOperation['status']
    /** The service never got the command. */
    | 'unaccepted'
    /** Nobody knows whether it did. */
    | 'unknown'
    | 'error'
  /**
   * Published before the command is sent, so it is known even if no answer comes.
   */
  readonly commandId?: string
  readonly operation?: SkillImportOperation
  readonly installed?: InstalledMarketSkill
  readonly error?: unknown
}

type Intent = Parameters<SkillImportClient['import']>[0]

/** From these something new can begin. */
const SETTLED: ReadonlySet<SkillInstallationState['phase']> = new Set(['idle', 'completed', 'conflict'])

export function createSkillInstallationController(
  port: SkillImportClient,
  { marketSkillId, marketVersionId }: MarketSkillRef,
): SkillInstallationController {
  const target: MarketSkillRef = Object.freeze({ marketSkillId, marketVersionId })
  const state = createFollowedState<SkillInstallationState>({ target, phase: 'unloaded' })
  const { current, publish } = state
  const request = createSingleRequest()
  // Kept after a failure, so that a retry can send the same command id. It is undefined when the
  // operation was found by recover, and then a retry is refused.
  let intent: Intent | undefined

  const lose = (error: unknown) => publish({ phase: 'unknown', error })

  // Takes an answer into the state or throws, which leaves the phase 'unknown' or 'error'. Without
  // a commandId, as after recover, any command for the target will do.
  function accept(next: SkillImportOperation, commandId?: string): void {
    const { operation: known } = current()
    assertSameSkillOperation(known, next)
    // The publisher is compared only within one command. If command-1 was known with publisher A,
    // an answer for command-1 with publisher B is refused, while command-2 may have another one.
    const isExpected =
      next.marketSkillId === target.marketSkillId &&
      next.marketVersionId === target.marketVersionId &&
      (commandId === undefined || next.commandId === commandId) &&
      (!intent || next.disposition === intent.disposition) &&
      (known?.commandId !== next.commandId || next.marketPublisherId === known.marketPublisherId)
    if (!isExpected) throw new SkillInstallationError('invalid')
    publish({ phase: next.status, operation: next, commandId: next.commandId, error: undefined })
  }

  /** What has come of a command, and what the account has by now. */
  async function follow(
    commandId: string,
    send: (signal: AbortSignal) => Promise<SkillImportOperation>,
    change: Partial<SkillInstallationState> = {},
  ): Promise<void> {
    await request.run(async (signal) => {
      // A submit passes operation: undefined here, so the answer is not compared with an earlier
      // command. A resume passes nothing and is held to the operation already known.
      publish({ phase: 'submitting', commandId, ...change })
      const operation = await send(signal)
      const installed = await port.readInstalled(target, signal)
      // Nothing of the result is published until both calls have answered. The installed version
      // goes first, so it stays in the state even if accept refuses the operation.
      return () => {
        publish({ installed })
        accept(operation, commandId)
      }
    }, lose)
  }

  const submit = (wish: Intent) =>
    follow(wish.commandId, (signal) => port.import(wish, signal), { operation: undefined })

  return {
    current,
    subscribe: state.subscribe,

    async refresh() {
      const { commandId } = current()
      await request.run(
        async (signal) => {
          publish({ phase: 'reading' })
          // With no command id, as on the first refresh, the port is asked whether it knows an
          // operation for this target.
          const operation = await (commandId ? port.observe(commandId, signal) : port.recover(target, signal))
          const installed = await port.readInstalled(target, signal)
          // No answer for a known command means 'unaccepted', unless an operation was already seen
          // for it. One that was seen can't vanish, so that is 'invalid'.
          return () => {
            publish({ installed })
            if (operation) accept(operation, commandId)
            else if (current().operation) throw new SkillInstallationError('invalid')
            else publish({ phase: commandId ? 'unaccepted' : 'idle', error: undefined })
          }
        },
        (error) => publish({ phase: commandId ? 'unknown' : 'error', error }),
      )
    },

    async install() {
      const { installed, phase } = current()
      if (installed || !SETTLED.has(phase)) throw new SkillInstallationError('not_recoverable')
      // A new id is taken only after the checks, so a refused call uses none up.
      intent = Object.freeze({ ...target, commandId: port.newCommandId(), disposition: 'install' })
      await submit(intent)
    },

    async retryUnaccepted() {
      if (current().phase !== 'unaccepted' || !intent) throw new SkillInstallationError('not_recoverable')
      await submit(intent)
    },

    async resume() {
      const { phase, commandId } = current()
      if (phase !== 'accepted' || !commandId) throw new SkillInstallationError('not_recoverable')
      await follow(commandId, (signal) => port.resume(commandId, signal))
    },

    close() {
      request.close()
      state.close()
    },
  }
}

/** The same with what the user presses, and with the access of one agent to the skill. */
export interface SkillInstallationActions {
  subscribe: FollowedState<SkillInstallationActionState>['subscribe']
  run(action: SkillInstallationAction): Promise<void>
  close(): void
}

export type SkillInstallationAction = 'refresh' | 'install' | 'resume' | 'retry' | 'toggle'

export interface SkillInstallationActionState {
  readonly installation: SkillInstallationState
  readonly busy: boolean
  readonly failed: boolean
  readonly action?: SkillInstallationAction
  /** Whether the agent may use it. Undefined where nobody can say. */
  readonly enabled?: boolean
}

export function createSkillInstallationActions(
  port: SkillImportClient,
  target: MarketSkillRef,
  access?: SkillAgentAccessPort,
): SkillInstallationActions {
  const controller = createSkillInstallationController(port, target)
  const state = createFollowedState<SkillInstallationActionState>({
    installation: controller.current(),
    busy: false,
    failed: false,
  })
  const { current, publish } = state
  // Covers the calls to access, which the controller's own requests know nothing of.
  const closing = new AbortController()
  const { signal } = closing
  controller.subscribe((installation) => publish({ installation }))

  const work: Record<SkillInstallationAction, (wasEnabled: boolean | undefined) => Promise<void>> = {
    refresh: controller.refresh,
    install: controller.install,
    resume: controller.resume,
    retry: controller.retryUnaccepted,
    // wasEnabled is handed in because run has already cleared enabled in the state. run has also
    // checked that access and installed exist. The refresh picks up what the account has after the
    // change.
    async toggle(wasEnabled) {
      const { installed } = current().installation
      await (wasEnabled ? access!.disable(installed!, signal) : access!.enable(installed!, signal))
      await controller.refresh()
    },
  }

  return {
    subscribe: state.subscribe,

    async run(action) {
      const { busy, failed, enabled: wasEnabled, installation } = current()
      // A press while another action runs is dropped, not queued or rejected.
      if (signal.aborted || busy) return
      // After a failure the access is not known for certain, so toggling waits until another
      // action has gone through.
      const canToggle = installation.installed?.available && access && wasEnabled !== undefined && !failed
      if (action === 'toggle' && !canToggle) return
      // enabled is cleared until it is read again, so an old answer is not shown during the action
      // or after a failure.
      publish({ busy: true, action, failed: false, enabled: undefined })
      try {
        await work[action](wasEnabled)
        // Read from the controller again, because the action may have changed both.
        const { installed, phase } = controller.current()
        // A lost request ends in one of these phases and need not throw, so the phase has to be
        // checked here too.
        const canRead = installed?.available && access && phase !== 'unknown' && phase !== 'error'
        if (canRead && !signal.aborted) publish({ enabled: await access.read(installed, signal) })
      } catch {
        publish({ failed: true })
      } finally {
        publish({ busy: false, action: undefined })
      }
    },

    close() {
      // Aborted first, so that a run still waiting for the controller does not go on to read the
      // access.
      closing.abort()
      controller.close()
      state.close()
    },
  }
}
