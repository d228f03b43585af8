/*
 * Answers the page's desktop commands from a fixed table. `playShell` puts a bridge on `window`,
 * which looks up each command in `ANSWERS` and calls the entry with the payload. Nothing is
 * remembered between calls: a change is confirmed, but the next question gets the same answer as
 * before.
 */
import type { DesktopBridge } from '@quillstead/types/desktop-bridge'

const HOME = '/Users/mara'
const report = { id: 'c0ffee00-1234-4abc-8def-0123456789ab', size_bytes: 48_200, eventCount: 1284, omissions: [] }
/**
 * Also the base for the answer to stopping, which keeps these process fields and sets only `pid`
 * to null.
 */
const deviceStatus = { ready: true, process: { ready: true, pid: 1, runtimeInstanceId: 'sample', restartCount: 0 } }

const KEPT_ATTACHMENTS = {
  imageCount: 214,
  imageBytes: 386 * 1024 ** 2,
  otherCount: 58,
  otherBytes: 91.4 * 1024 ** 2,
  computerUseFrameCount: 1204,
  computerUseFrameBytes: 1.2 * 1024 ** 3,
}

const ANSWERS: Partial<Record<string, (payload: Partial<Record<string, unknown>>) => unknown>> = {
  desktop_get_system_information: () => ({
    application: { name: 'Quillstead Desktop', version: '1.0.0' },
    system: { platform: 'darwin', name: 'macOS', version: '26', kernelVersion: '25', architecture: 'arm64' },
    hardware: { chip: 'M', logicalCpuCount: 8, memoryBytes: 16 * 1024 ** 3 },
    dataFolder: `${HOME}/Library/Application Support/com.quillstead.client`,
  }),
  desktop_keep_awake_get: () => ({ enabled: true }),
  // Gives back what was asked for, while the matching get goes on saying `true`.
  desktop_keep_awake_set: ({ enabled }) => ({ enabled }),
  device_tool_provider_status: () => ({ enabled: true, configuration_revision: '3', current_version: '1.4.0' }),
  // One permission granted and one denied, so that both states can be seen together.
  computer_use_get_permissions_status: () => ({
    platform: 'darwin',
    screenRecording: { state: 'granted' },
    accessibility: { state: 'denied' },
  }),
  local_attachment_list: () => ({ items: [], rootPath: `${HOME}/attachments`, summary: KEPT_ATTACHMENTS }),
  // The summary is the same as before clearing, so the page goes on showing kept attachments.
  local_attachment_clear: () => ({ deletedBytes: 0, remainingSummary: KEPT_ATTACHMENTS }),
  browser_use_get_status: () => ({ available: true }),
  agent_runtime_device_status: () => deviceStatus,
  agent_runtime_device_stop: () => ({ ready: false, process: { ...deviceStatus.process, pid: null } }),
  // Three workspaces, two of them local: the test of the saved summary counts on exactly these
  // numbers.
  quillstead_workspace_list: () => [
    { id: '1', kind: 'local', name: 'Harbour Street', path: `${HOME}/Documents/Harbour Street` },
    { id: '2', kind: 'local', name: 'Studio', path: `${HOME}/Studio` },
    { id: '3', kind: 'default', name: 'Default workspace', path: `${HOME}/Documents/Quillstead` },
  ],
  // One command serves several operations, told apart by `op`; one that isn't named here gets an
  // empty object.
  desktop_diagnostic_report: ({ op }) => {
    if (op === 'collect') return { report }
    if (op === 'export') return { saved: true }
    return op === 'request' ? { status: 503, data: null } : {}
  },
}

/** Gives the page a shell on Mara's computer. */
export function playShell(): void {
  const bridge: Partial<DesktopBridge> = {
    // Entries take their payload apart, so a missing one becomes an empty object first. A command
    // without an entry gives null instead of an error.
    invokeResult: async (command, payload) => ANSWERS[command]?.((payload ?? {}) as Record<string, unknown>) ?? null,
    // No event is ever sent; the caller still gets a function to unsubscribe with.
    on: () => () => {},
  }
  Object.assign(window, { __QUILLSTEAD_DESKTOP__: bridge })
}
