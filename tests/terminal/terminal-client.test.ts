import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { inMemoryClient } from '../../platform/agent-device/src/in-memory-client.fixture.ts'
import { terminalHandlers } from '../../platform/agent-device/src/terminals/terminal-handlers.ts'
import { createTerminalSessions } from '../../platform/agent-device/src/terminals/terminal-sessions.ts'
import { createWorkplaces } from '../../platform/agent-device/src/tool-contract/workplaces.ts'
import { createTerminalClient } from '../../renderer/workbench-surfaces/terminal/terminal-client.ts'
import {
  concatTerminalChunks,
  TerminalOutputStore,
} from '../../renderer/workbench-surfaces/terminal/terminal-output-store.ts'
import { routeOf } from '../../shell/commands/agent-runtime/handler-state.ts'
import { terminalRoutes } from '../../shell/commands/agent-runtime/terminal-sessions.ts'

test('what a page types runs on the device, and its output comes back whole', async () => {
  vi.stubEnv('SHELL', '/bin/sh')
  const folder = mkdtempSync(path.join(tmpdir(), 'terminals-'))
  const workplaces = createWorkplaces(folder)
  workplaces.update({ workspaceRoots: [{ runtimeScopeId: 'w', path: folder }], commandPath: '/usr/bin:/bin' })
  const sessions = createTerminalSessions()
  onTestFinished(async () => {
    await sessions.closeAll()
    vi.unstubAllEnvs()
    rmSync(folder, { recursive: true })
  })

  const device = inMemoryClient(terminalHandlers(sessions, workplaces))
  const routes = terminalRoutes({
    runtime: { runtimeServiceClient: () => device as never },
    terminalDiagnostics: { enabled: false, record() {} },
  })
  const client = createTerminalClient({
    invoke: async (command, ...[payload]) => (await routeOf(routes, command)!(payload as never)) as never,
    runtime: { getSnapshot: () => ({ state: 'ready' }) as never, ensureControlPlaneReadyForRead: vi.fn() },
  })
  const target = { conversationId: 'c', runtimeWorkspaceId: 'w', workspacePath: folder }
  const { sessionId } = await client.openTerminalSession(target)
  await client.resizeTerminalSession(target, sessionId, { rows: 10, cols: 50 })
  await client.writeTerminalInput(target, sessionId, 'stty size; printf "%s" 你好 | wc -c; exit 3\r')

  const store = new TerminalOutputStore(client.readTerminalOutput)
  await vi.waitFor(async () => {
    const { output } = await store.refresh(target, sessionId)
    expect(output).toMatchObject({ state: 'exited', exitCode: 3 })
  })
  const text = new TextDecoder().decode(concatTerminalChunks(store.snapshot('c', sessionId).chunks))
  expect(text).toMatch(/10 50\r\n\s*6\r\n/)
  expect(await client.listTerminalSessions(target)).toMatchObject([{ sessionId, state: 'exited', selected: true }])
  await client.closeTerminalSession(target, sessionId)
  expect(await client.listTerminalSessions(target)).toEqual([])
})
