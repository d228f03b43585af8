import { createTurns } from '@quillstead/desktop-host-storage/turns'
import type { RuntimeServiceClient } from '@quillstead/native-device-host/runtime/runtime-service-client'
import type {
  AutomationSupervisor,
  AutomationSupervisorOptions,
} from '../../agent-runtime-device/automation-supervisor.ts'
import type {
  DeviceConversationProvisioningReconciler,
  ProvisioningReconcilerOptions,
} from '../../agent-runtime-device/conversation-provisioning-reconciler.ts'
import type { SeenConversationsStore } from '../../agent-runtime-device/seen-conversations.ts'
import { AgentRuntimeDeviceCommandError } from './command-error.ts'
import type { ArtifactDelivery, GetProductPort } from './handler-state.ts'

type Supervisor = Pick<AutomationSupervisor, 'start' | 'stop' | 'stopAndDrain' | 'wake'>
type ProvisioningReconciler = Pick<DeviceConversationProvisioningReconciler, 'start' | 'stop' | 'enqueue'>

export interface BackgroundOwnerDependencies {
  runtime: { runtimeServiceClient(): RuntimeServiceClient }
  port: GetProductPort
  automationSupervisorFactory(options: AutomationSupervisorOptions): Supervisor
  conversationProvisioningReconcilerFactory(options: ProvisioningReconcilerOptions): ProvisioningReconciler
  /** What the service of this device has heard of conversations before. */
  seenByService(): SeenConversationsStore | undefined
  /** Resolves when pages leave room for work that nobody waits for. */
  waitForPages(): Promise<void>
  /** Null when artifacts stay where they are. */
  createArtifactDelivery(): ArtifactDelivery | null
  logger: Pick<Console, 'warn'>
}

/** Work for the user that no page asks for. Each of these belongs to one generation of the device. */
export interface BackgroundOwners {
  /** `fresh` replaces them all; otherwise only those that are missing are made. */
  ensure(fresh: boolean): Promise<void>
  drop(): Promise<void>
  /** For good: the shell ends. Nobody waits for what is under way, which the end of the device cuts off. */
  end(): void
  /** Waits for the automations that are being started, and keeps the others from starting. */
  pause(): Promise<void>
  resume(): void
  /** Has the supervisor look for due automations now. */
  wake(): void
  /** Tells of a private conversation that was just created. */
  enqueue(conversationId: string): void
  /** Another number after each change. */
  generation(): number
}

export function createBackgroundOwners(dependencies: BackgroundOwnerDependencies): BackgroundOwners {
  const { runtime, port, logger } = dependencies
  // One window may start the device while another one stops it.
  const takeTurn = createTurns()
  let supervisor: Supervisor | null = null
  let provisioning: ProvisioningReconciler | null = null
  let delivery: ArtifactDelivery | null = null
  let generation = 0
  let isOver = false

  function startSupervisor(): void {
    supervisor = dependencies.automationSupervisorFactory({
      runtimeClient: runtime.runtimeServiceClient(),
      productPort: port(),
    })
    supervisor.start()
  }

  /** At each start there may be thousands of conversations to tell of. */
  function patientPort(): ProvisioningReconcilerOptions['productPort'] {
    const productPort = port()
    return {
      listConversations: (options) => productPort.listConversations(options),
      async reconcileDesktopConversationProvisioning(conversationId) {
        await dependencies.waitForPages()
        return productPort.reconcileDesktopConversationProvisioning(conversationId)
      },
    }
  }

  async function startReconcilers(): Promise<void> {
    await stopReconcilers()
    if (isOver) return
    const seen = dependencies.seenByService()
    const made = dependencies.conversationProvisioningReconcilerFactory({
      productPort: patientPort(),
      ...(seen && { seen }),
      logger,
    })
    if (typeof made?.start !== 'function' || typeof made.stop !== 'function') {
      throw new AgentRuntimeDeviceCommandError('INVALID_DEVICE_CONVERSATION_PROVISIONING_RECONCILER')
    }
    made.start()
    provisioning = made
    delivery = dependencies.createArtifactDelivery()
    delivery?.start()
  }

  function stopSupervisor(): void {
    supervisor?.stop()
    supervisor = null
  }

  async function stopReconcilers(): Promise<void> {
    generation += 1
    const stopped = [delivery, provisioning]
    delivery = null
    provisioning = null
    for (const owner of stopped) await owner?.stop()
  }

  return {
    ensure: (fresh) =>
      takeTurn(async () => {
        if (isOver) return
        if (fresh) stopSupervisor()
        if (!supervisor) startSupervisor()
        if (fresh || !provisioning) await startReconcilers()
      }),
    drop: () =>
      takeTurn(async () => {
        stopSupervisor()
        await stopReconcilers()
      }),
    end() {
      isOver = true
      stopSupervisor()
      void Promise.allSettled([delivery?.stop(), provisioning?.stop()])
    },
    pause: () => takeTurn(async () => supervisor?.stopAndDrain()),
    resume: () => supervisor?.start(),
    wake: () => supervisor?.wake(),
    enqueue: (conversationId) => provisioning?.enqueue(conversationId),
    generation: () => generation,
  }
}
