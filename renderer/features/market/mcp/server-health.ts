/*
 * Judges a server by its record and, if given, its snapshot: under which filter it is listed, its
 * coarse status and its finer health. `isConnected` decides for filter and status, while health
 * reads the probe state itself. Nothing is kept here, so the caller has to pass the snapshot of
 * that same server.
 */
import type { McpManagementSnapshot, McpServerRecord } from '../../plugins/index.ts'

/** How a server is. Of the one that is looked at, its snapshot knows more. */

export type ServerFilter = 'all' | 'connected' | 'available' | 'attention'
export type ServerStatus = 'connected' | 'disabled' | 'available' | 'attention'
export type ServerHealth =
  | 'ready'
  | 'connecting'
  | 'awaitingAuth'
  | 'connectedEmpty'
  | 'failed'
  | 'notReady'
  | 'notConnected'

type Snapshot = McpManagementSnapshot | undefined

export function isConnected(server: McpServerRecord, snapshot?: Snapshot): boolean {
  // With a snapshot, `connected` of the record no longer counts.
  if (!snapshot) return server.connected
  return snapshot.probeState === 'ready' || snapshot.probeState === 'connected_empty'
}

export function needsAttention(server: McpServerRecord, snapshot?: Snapshot): boolean {
  const { installed, enabled, missingEnvironment, runtimeState } = server
  if (!installed) return false
  // Connecting excuses only the lack of a connection. A server that is off or lacks environment
  // values is listed here all the same.
  return !enabled || missingEnvironment.length > 0 || (!isConnected(server, snapshot) && runtimeState !== 'connecting')
}

export function isListedBy(filter: ServerFilter, server: McpServerRecord, snapshot?: Snapshot): boolean {
  if (filter === 'all') return true
  if (filter === 'available') return !server.installed
  // Installed servers fall under exactly one of 'connected' and 'attention', so one that is still
  // connecting without other trouble is listed as 'connected'.
  return server.installed && needsAttention(server, snapshot) === (filter === 'attention')
}

export function statusOf(server: McpServerRecord, snapshot?: Snapshot): ServerStatus {
  if (!server.installed) return 'available'
  if (!server.enabled) return 'disabled'
  return server.missingEnvironment.length > 0 || !isConnected(server, snapshot) ? 'attention' : 'connected'
}

export function healthOf(server: McpServerRecord, snapshot?: Snapshot): ServerHealth {
  if (!server.installed) return 'notConnected'
  // A probe state that is null or not in the table gives 'notReady'. The record's `runtimeState`
  // isn't asked then.
  if (snapshot) return HEALTH_BY_STATE[snapshot.probeState ?? ''] ?? 'notReady'
  if (server.runtimeState === 'connecting') return 'connecting'
  if (server.connected) return 'ready'
  if (server.runtimeState === 'failed') return 'failed'
  return server.authType === 'oauth' ? 'awaitingAuth' : 'notReady'
}

const HEALTH_BY_STATE: Partial<Record<string, ServerHealth>> = {
  ready: 'ready',
  connected_empty: 'connectedEmpty',
  failed: 'failed',
  awaiting_authorization: 'awaitingAuth',
}
