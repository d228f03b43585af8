import { WINDOW_HOST_LABEL, WINDOW_HOST_NAME } from '../host/host-name.ts'
import type { CommandRegistration } from '../registry/command-registry.ts'

/** Pages ask whether their runtime has been set up. Here it comes with the application. */
export function registerNodeSandboxCommands(registry: CommandRegistration): void {
  registry.register('node_sandbox_get_init_state', () => ({
    in_progress: false,
    completed: true,
    ready: true,
    current_step: WINDOW_HOST_NAME,
    message: `${WINDOW_HOST_LABEL} desktop runtime ready`,
    progress: 100,
  }))
}
