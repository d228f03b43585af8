import type { DeviceToolDescriptor } from '@quillstead/native-device-host/device-tools/provider-runtime'
import { CANCEL_PRODUCT_READ } from '../../registry/agent-runtime-commands.ts'
import type { BackgroundOwners } from './background-owners.ts'
import { AgentRuntimeDeviceCommandError } from './command-error.ts'
import type { DeviceChanges } from './device-changes.ts'
import type { DeviceRuntime, GetProductPort } from './handler-state.ts'

export interface GenerationSwitchDependencies {
  runtime: DeviceRuntime
  port: GetProductPort
  owners: BackgroundOwners
  changes: DeviceChanges
  releaseAll(reason: string): void
  resolveDeviceProviderDescriptors(): Promise<readonly DeviceToolDescriptor[]> | readonly DeviceToolDescriptor[]
  logger: Pick<Console, 'error'>
}

export interface BootstrapMutationResult<Value> {
  value: Value
  /** False when no running device has taken the change up: the next one will. */
  runtimeReloaded: boolean
}

export interface GenerationSwitch {
  /** Runs a page's command, unless it must wait for the switch that is under way. */
  admit<Value>(command: string, run: () => Promise<Value>): Promise<Value>
  /** Fails while any run is active: it would die with the process. */
  assertDeviceProcessReloadable(): Promise<void>
  /**
   * Runs a change of what device processes are told at their start, and replaces the running process by a new one. One
   * that concerns workspaces or capabilities is told to the running process, which goes on with all that it does.
   */
  mutateDeviceProcessBootstrap<Value>(
    mutation: () => Promise<Value> | Value,
    options?: { reason?: string },
  ): Promise<BootstrapMutationResult<Value>>
  /** Tells the running process what else there is. Answers whether there was one. */
  reloadDeviceProcessCapabilities(): Promise<boolean>
  /** Exchanges the device tools of the running process. Answers whether there was one. */
  reloadDeviceProviders(): Promise<boolean>
}

/** Two switches never overlap, and no run begins in between. */
export function createGenerationSwitch(dependencies: GenerationSwitchDependencies): GenerationSwitch {
  const { runtime, port, owners, changes, releaseAll, logger } = dependencies
  let processSwitch: Promise<unknown> | null = null
  let providerSwitch: Promise<boolean> | null = null
  /** Commands that may start a run on the device any moment. */
  const admissions = new Set<Promise<unknown>>()

  async function admit<Value>(command: string, run: () => Promise<Value>): Promise<Value> {
    if (processSwitch && !PROCESS_GENERATION_SWITCH_ALLOWED_COMMANDS.has(command)) {
      throw switching('PROCESS', 'Agent Runtime is activating updated local process capabilities')
    }
    if (providerSwitch && PROVIDER_GENERATION_SWITCH_BLOCKED_COMMANDS.has(command)) {
      throw switching('PROVIDER', 'Agent Runtime is activating an updated device provider')
    }
    const running = run()
    if (!RUN_STARTING_COMMANDS.has(command)) return running
    admissions.add(running)
    try {
      return await running
    } finally {
      admissions.delete(running)
    }
  }

  async function assertDeviceProcessReloadable(): Promise<void> {
    if (!runtime.status().ready) return
    const blocking: { conversationId: string; title: string }[] = []
    let after: object | undefined
    do {
      const page = await port().listConversations({ lifecycle: 'active', page_size: 100, ...(after && { after }) })
      for (const { has_active_run, conversation_id, title } of page.conversations) {
        if (has_active_run === true) blocking.push({ conversationId: conversation_id, title: title ?? '' })
      }
      after = page.next_cursor
    } while (after)
    if (blocking.length === 0) return
    throw new AgentRuntimeDeviceCommandError('DEVICE_PROCESS_ACTIVE_RUN_CONFLICT', {
      message: 'Agent Runtime process capability reload is waiting for active tasks to finish',
      retryable: true,
      retryAfterMs: 1000,
      details: { blockingConversationCount: blocking.length, blockingConversations: blocking.slice(0, 10) },
    })
  }

  async function mutateDeviceProcessBootstrap<Value>(
    mutation: () => Promise<Value> | Value,
    { reason = 'device_process_bootstrap_mutation' }: { reason?: string } = {},
  ): Promise<BootstrapMutationResult<Value>> {
    if (typeof mutation !== 'function') {
      throw new AgentRuntimeDeviceCommandError('INVALID_DEVICE_PROCESS_BOOTSTRAP_MUTATION')
    }
    // After each wait another switch may have begun.
    for (let current = processSwitch ?? providerSwitch; current; current = processSwitch ?? providerSwitch) {
      await current
    }
    if (!runtime.status().ready) {
      const value = await mutation()
      changes.bootstrap[TOLD_TO_RUNNING_PROCESS.has(reason) ? 'told' : 'needingProcess'] += 1
      if (!runtime.status().ready) return { value, runtimeReloaded: false }
      // A device has started meanwhile, perhaps too early for the change.
      return mutateDeviceProcessBootstrap(() => value, { reason })
    }
    if (TOLD_TO_RUNNING_PROCESS.has(reason)) return tellRunningProcess(await mutation())
    const switched = switchProcess(mutation, reason).finally(() => {
      processSwitch = null
    })
    processSwitch = switched
    return switched
  }

  function tellRunningProcess<Value>(value: Value): Promise<BootstrapMutationResult<Value>> {
    return changes.inOrder(async () => {
      try {
        return { value, runtimeReloaded: await runtime.renewBootstrap() }
      } catch (error) {
        // The change stands, and counts from the next start.
        logger.error('The running agent device did not take up a change', error)
        return { value, runtimeReloaded: false }
      }
    })
  }

  function switchProcess<Value>(
    mutation: () => Promise<Value> | Value,
    reason: string,
  ): Promise<BootstrapMutationResult<Value>> {
    return changes.inOrder(async (isOvertaken) => {
      // The device may have been stopped before.
      if (!runtime.status().ready) return { value: await mutation(), runtimeReloaded: false }
      return restoringOwners(isOvertaken, async () => {
        await owners.pause()
        await Promise.allSettled(admissions)
        await assertDeviceProcessReloadable()
        const value = await mutation()
        releaseAll(reason)
        await owners.drop()
        await runtime.stop()
        // Whoever has stopped the device meanwhile wants it to stay so.
        if (isOvertaken()) return { value, runtimeReloaded: false }
        await runtime.start()
        await owners.ensure(true)
        return { value, runtimeReloaded: true }
      })
    })
  }

  function switchProviders(): Promise<boolean> {
    return changes.inOrder(async (isOvertaken) => {
      if (!runtime.status().ready) return false
      return restoringOwners(isOvertaken, async () => {
        await owners.pause()
        await runtime.activateDeviceProviderGeneration(await dependencies.resolveDeviceProviderDescriptors())
        owners.resume()
        return true
      })
    })
  }

  /** After a failure the device may well work on, and then its background owners must, too. */
  async function restoringOwners<Value>(isOvertaken: () => boolean, change: () => Promise<Value>): Promise<Value> {
    try {
      return await change()
    } catch (error) {
      if (runtime.status().ready && !isOvertaken()) {
        await owners.ensure(false).catch((failure: unknown) => {
          logger.error('Agent Runtime background owners could not be restored', failure)
        })
        owners.resume()
      }
      throw error
    }
  }

  return {
    admit,
    assertDeviceProcessReloadable,
    mutateDeviceProcessBootstrap,

    async reloadDeviceProcessCapabilities() {
      if (!runtime.status().ready) return false
      const { runtimeReloaded } = await mutateDeviceProcessBootstrap(() => true, { reason: CAPABILITIES_CHANGED })
      return runtimeReloaded
    },

    async reloadDeviceProviders() {
      while (processSwitch) await processSwitch
      providerSwitch ??= switchProviders().finally(() => {
        providerSwitch = null
      })
      return providerSwitch
    },
  }
}

const CAPABILITIES_CHANGED = 'device_process_capability_reload'
const TOLD_TO_RUNNING_PROCESS: ReadonlySet<string> = new Set(['workspace_catalog_changed', CAPABILITIES_CHANGED])

/** Start a run or answer a question, for which the agent may need the very tools that are being exchanged. */
const PROVIDER_GENERATION_SWITCH_BLOCKED_COMMANDS: ReadonlySet<string> = new Set([
  'agent_runtime_product_submit_message',
  'agent_runtime_product_edit_and_resubmit_message',
  'agent_runtime_product_retry_run',
  'agent_runtime_product_respond_interaction',
  'agent_runtime_product_cancel_interaction',
])

/** Need no device process, so they are answered while it is being exchanged. */
const PROCESS_GENERATION_SWITCH_ALLOWED_COMMANDS: ReadonlySet<string> = new Set([
  CANCEL_PRODUCT_READ,
  'agent_runtime_device_cancel_vault_authorization',
  'agent_runtime_device_status',
  'agent_runtime_device_diagnostics',
  'agent_runtime_product_readiness',
])

const RUN_STARTING_COMMANDS: ReadonlySet<string> = new Set([
  ...PROVIDER_GENERATION_SWITCH_BLOCKED_COMMANDS,
  'agent_runtime_product_resume_run',
])

function switching(what: 'PROCESS' | 'PROVIDER', message: string): AgentRuntimeDeviceCommandError {
  return new AgentRuntimeDeviceCommandError(`DEVICE_${what}_GENERATION_SWITCHING`, {
    message,
    retryable: true,
    retryAfterMs: 250,
  })
}
