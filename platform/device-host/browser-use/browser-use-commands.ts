import { BROWSER_USE_COMMANDS } from '../command-names.ts'
import type { CommandRegistrar } from '../command-registrar.ts'
import type { BrowserUseStatus } from './browser-use-controller.ts'

export interface BrowserUseCommandDependencies {
  browserUse: {
    status(): BrowserUseStatus
    perform(command: string, payload: unknown): Promise<unknown>
  }
}

export function registerBrowserUseCommands(registry: CommandRegistrar, deps: BrowserUseCommandDependencies): void {
  const { browserUse } = deps
  const answered: Partial<Record<string, () => unknown>> = {
    browser_use_get_status: () => browserUse.status(),
    browser_use_list_sessions: () => ({ sessions: browserUse.status().sessions }),
  }
  for (const name of BROWSER_USE_COMMANDS) {
    registry.register(name, answered[name] ?? ((payload) => browserUse.perform(name, payload)))
  }
}
