import { desktopSessionRuntime, invokeAgentCommand } from '../../agent-runtime/runtime.ts'
import { createTerminalClient, type TerminalClient } from './terminal-client.ts'
import { TerminalSessionLifecycle } from './terminal-lifecycle.ts'
import { TerminalOutputStore } from './terminal-output-store.ts'

/** What all panels with terminals share, for as long as the page stands. */
export interface TerminalStores {
  readonly client: TerminalClient
  readonly output: TerminalOutputStore
  readonly lifecycle: TerminalSessionLifecycle
}

/** The output of another user's terminals is gone before anybody sees it. */
export function terminalStoresOf(userId: string): TerminalStores {
  stores ??= createStores()
  if (owner !== userId) {
    stores.output.clear()
    stores.lifecycle.clear()
    owner = userId
  }
  return stores
}

let stores: TerminalStores | undefined
let owner = ''

function createStores(): TerminalStores {
  const client = createTerminalClient({ invoke: invokeAgentCommand, runtime: desktopSessionRuntime })
  return {
    client,
    output: new TerminalOutputStore(client.readTerminalOutput),
    lifecycle: new TerminalSessionLifecycle(),
  }
}
