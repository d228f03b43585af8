/**
 * The one door to capabilities that are built elsewhere, a line for each module. While one doesn't exist yet, a
 * stand-in with the same face takes its place: it can be made, knows nothing, and refuses to act.
 */
export * from './stand-ins/agent-runtime.ts'
export * from './stand-ins/artifacts.ts'
export * from './stand-ins/attachments.ts'
export * from './stand-ins/channels.ts'
export * from './stand-ins/computer-use.ts'
export * from './stand-ins/conversation-probe.ts'
export * from './stand-ins/local-state.ts'
export * from './stand-ins/model-connections.ts'
export * from './stand-ins/skill-archives.ts'
export * from './stand-ins/task-hub.ts'
export * from './stand-ins/workspace-files.ts'
export * from './stand-ins/workspaces.ts'
export * from '../probes/baseline-probe.ts'
