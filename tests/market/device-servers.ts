/*
 * Joins a real device store, its secrets and its tool servers to the shell's MCP commands, all in
 * one process and in a temporary folder. What a test gets back as `access` stands in for the
 * page's connection: a command goes through the shell's handler to the in-memory service, and
 * events come back through a shared set of listeners. Clean-up is registered with the running
 * test, so callers open this inside a test or its beforeEach.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { DesktopBridgeEvent } from '@quillstead/types/desktop-bridge'
import { onTestFinished } from 'vitest'
import { openTestDevice } from '../../platform/agent-device/src/conversations.fixture.ts'
import { inMemoryClient } from '../../platform/agent-device/src/in-memory-client.fixture.ts'
import { mcpHandlers } from '../../platform/agent-device/src/mcp/mcp-handlers.ts'
import { createServerStore } from '../../platform/agent-device/src/mcp/server-store.ts'
import { createToolServers } from '../../platform/agent-device/src/mcp/tool-servers.ts'
import { createServerSecrets } from '../../platform/agent-device/src/vault/server-secrets.ts'
import type { InvokeCommand } from '../../renderer/agent-runtime/port/device-commands.ts'
import type { McpWatchDependencies } from '../../renderer/features/plugins/mcp/mcp-watch.ts'
import { createMcpManagementCommands } from '../../shell/commands/agent-runtime/mcp-management.ts'

const PAGE = { senderWebContentsId: 1 }

/** The tool servers of a device, which answers the page by the shell's own commands. */
export function openToolServers() {
  const folder = mkdtempSync(path.join(tmpdir(), 'servers-'))
  const device = openTestDevice({ folder })
  const secrets = createServerSecrets(folder)
  const store = createServerStore(device.store, secrets)
  const servers = createToolServers(store, { info() {}, warn() {} })
  servers.begin(process.env.PATH!)
  const service = inMemoryClient(mcpHandlers(store, servers))

  // Shared by sendToRenderer, which calls them, and by access.listen, which adds them and hands
  // back the way to remove them.
  const listeners = new Set<(event: DesktopBridgeEvent) => void>()
  const commands = createMcpManagementCommands({
    runtime: { runtimeServiceClient: () => service },
    sendToRenderer(_, event, payload) {
      for (const listener of listeners) listener({ event, payload })
      return true
    },
  })
  // From the outside in: first the page's subscriptions, then the running servers, then the
  // stores. The folder goes last, since the secrets and the device are opened on it.
  onTestFinished(async () => {
    commands.releaseSender(PAGE.senderWebContentsId)
    await servers.close()
    secrets.close()
    device.close()
    rmSync(folder, { recursive: true, force: true })
  })
  const opened = {
    /** Changes what the page gets of a command's answer. */
    alter: (_command: string, answer: object) => answer,
    restartShell: () => commands.releaseAll(),
  }
  // Looks up opened.alter at each call, so a test can replace it midway. PAGE is spread last, so a
  // payload can't pass for another sender.
  const invoke = async (command: string, payload?: object) => {
    const { value } = (await commands.handle(command, { ...payload, ...PAGE }, undefined!)) as { value: object }
    return opened.alter(command, value)
  }
  const access: McpWatchDependencies = {
    invoke: invoke as InvokeCommand,
    async listen(_, handler) {
      listeners.add(handler)
      return () => listeners.delete(handler)
    },
    runtime: {
      getSnapshot: () => ({ state: 'ready', reason: '', status: null }),
      // The snapshot already says ready, so code that still waits for the control plane fails here
      // with a clear message.
      ensureControlPlaneReadyForRead: () => Promise.reject(new Error('It is ready')),
    },
  }
  // Adds to the same object instead of copying it. With a copy, a test's new `alter` would never
  // reach invoke, which reads it from `opened`.
  return Object.assign(opened, { access })
}
