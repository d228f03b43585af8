/*
 * Builds a room for tests in which a page's bridge talks to the shell's request handlers, sender
 * scope, diagnostics and dispatcher, over a host in memory. A command travels from the page
 * through host.messages to the handlers, then to the registry or to answerAgentRuntime. Tests
 * steer the room by replacing its members, and read from seen what was released, given back or
 * reported.
 */
import type { DesktopBridge } from '@quillstead/types/desktop-bridge'
import { createMemoryHost } from '../../platform/memory-host/memory-host.ts'
import type { HostWindow, WindowOptions } from '../host/desktop-host.ts'
import { createAnyCommandRegistry } from '../registry/any-commands.fixture.ts'
import type { HandledEnvelope } from '../registry/command-results.ts'
import { createQuillsteadIpcCommandDiagnostics } from './command-diagnostics.ts'
import { createCommandDispatcher } from './dispatcher.ts'
import pageObject from './page-object.ts?script'
import { createRequestHandlers } from './request-handlers.ts'
import { createQuillsteadIpcCommandScope } from './sender-scope.ts'

export const TRACE_ID = '6f1c1d3e-8a55-4b0e-9c1f-0a2b3c4d5e6f'

/** The whole road from a page to the registry, wired as at start-up, over a host in memory. */
export function createBridgeRoom({ isStarted = true } = {}) {
  const host = createMemoryHost({ platform: 'linux', env: { QUILLSTEAD_STARTUP_TRACE_ID: TRACE_ID } })
  const registry = createAnyCommandRegistry()
  const applicationWindows = new Set<HostWindow>()
  const seen = { released: [] as number[], givenBack: [] as [command: string, payload: object][], interactive: 0 }
  const room = {
    host,
    registry,
    seen,
    isStarted,
    // Sets the flag that isRegistryFilled reads, so commands after a finished start no longer ask
    // for one.
    startRegistryPhase: async () => void (room.isStarted = true),
    // Handles nothing until a test puts its own answer here.
    answerAgentRuntime: (_command: string, _payload: unknown): HandledEnvelope | Promise<HandledEnvelope> => ({
      handled: false,
    }),
    openPage,
    bridgeOf: (page: { exposed<T>(name: string): T }) => page.exposed<DesktopBridge>('__QUILLSTEAD_DESKTOP__'),
  }

  const { handleCommand } = createCommandDispatcher({
    registry,
    // These closures look the member up on room at each call. Passing room.answerAgentRuntime
    // itself would pin the default and ignore what a test assigns later.
    isRegistryFilled: () => room.isStarted,
    startupPhases: () => ({ start: () => room.startRegistryPhase() }),
    agentRuntimeCommands: () => ({ handleCommand: (command, payload) => room.answerAgentRuntime(command, payload) }),
  })
  const quiet = { info: () => undefined, warn: () => undefined }
  const { registerIpcHandlerForStartup } = createRequestHandlers({
    messages: host.messages,
    scope: createQuillsteadIpcCommandScope({
      releaseAgentRuntimeSender: (pageId) => void seen.released.push(pageId),
      handleAgentRuntimeCommand: (command, payload) => void seen.givenBack.push([command, payload]),
    }),
    handleQuillsteadIpcCommand: createQuillsteadIpcCommandDiagnostics({ handleCommand, logger: quiet }),
    // Pages are compared by identity. A foreign page loads like the others but its window is left
    // out of the set, so it fails here.
    isApplicationPage: (page) => [...applicationWindows].some((window) => window.page === page),
    startupTraceId: TRACE_ID,
    processStartedAtMs: Date.now(),
    onShellInteractive: () => void seen.interactive++,
    logger: quiet,
  })
  // Registration runs twice in each room, so a second call that threw would fail the tests that
  // build one.
  registerIpcHandlerForStartup()
  registerIpcHandlerForStartup()

  async function openPage({ isForeign = false } = {}) {
    const window = host.windows.create(WINDOW_OPTIONS)
    if (!isForeign) applicationWindows.add(window)
    await window.load('quillstead://app/')
    return { window, page: window.page, bridge: room.bridgeOf(window.page) }
  }

  return room
}

/**
 * The page script is the page object's code followed by the call that installs it, which is how
 * the bridge comes to be exposed in the page.
 */
const WINDOW_OPTIONS: WindowOptions = {
  width: 800,
  height: 600,
  title: 'Quillstead',
  backgroundColor: 'white',
  pageScript: `${pageObject}; exported.installPageObject(messages)`,
  spellcheck: false,
  backgroundThrottling: false,
}
