import type { DesktopBridge } from '@quillstead/types/desktop-bridge'

declare global {
  interface Window {
    /** Whoever opens the page may put a device behind it. */
    inspectGrowth?(request: unknown): Promise<unknown>
  }
}

/** Gives the page a shell that knows only what the agent has learned. */
export function playShell(): void {
  const ready = { ready: true, process: { ready: true, pid: 1, runtimeInstanceId: 'sample', restartCount: 0 } }
  const bridge: Partial<DesktopBridge> = {
    async invokeResult(command, payload) {
      if (command === 'agent_runtime_product_readiness') return { ready: true, identity: null }
      if (command !== 'agent_runtime_evolution_inspect_agent') return ready
      return window.inspectGrowth?.((payload as { request: unknown }).request)
    },
    on: () => () => {},
  }
  Object.assign(window, { __QUILLSTEAD_DESKTOP__: bridge })
}
