// Who may import whom. On top of this no file may import itself through others.

/** Which code each runtime may use. Tests and scripts may use everything. */
export const RUNTIMES: Record<string, string[]> = {
  'packages/quilloffice/': ['packages/quilloffice/'],
  'packages/': ['packages/'],
  'renderer/': ['renderer/', 'packages/'],
  'platform/window-host/in-page/': ['platform/window-host/', 'shell/host/known-to-pages.ts', 'packages/'],
  'platform/office-engine/': ['platform/office-engine/', 'platform/desktop-host-storage/', 'packages/'],
  'platform/': ['platform/', 'shell/host/', 'packages/'],
  // What the shell serves to frames of the page.
  'shell/': ['shell/', 'platform/', 'packages/', 'renderer/features/browser-runner/frame/'],
}

/** Files with few visitors: only those named may import them. */
export const VISITORS: Record<string, string[]> = {
  'platform/window-host/': ['platform/', 'shell/main.ts'],
  'platform/memory-host/': ['platform/memory-host/'],
  // These texts are larger than all others together.
  'renderer/locales/personal-agent/': ['renderer/locales/', 'renderer/features/settings/capabilities/'],
  // Whatever others need of the device lies in its `wire/`.
  'platform/agent-device/src/': ['platform/agent-device/'],
  // The page loads the engine as it was built, and knows but its types.
  'packages/quilloffice/': ['packages/quilloffice/', 'platform/office-engine/', 'renderer/artifacts/playback/'],
  // The page loads it when somebody opens a shared project.
  'packages/project-codec/': ['packages/project-codec/', 'platform/', 'renderer/features/shared-projects/hosted/'],
}

/** Imports go down this list. Rooms of one line may use one another. */
export const SHELL_ROOMS = [
  ['shell/main.ts'],
  ['shell/start-up/'],
  ['shell/commands/'],
  ['shell/bridge/', 'shell/windows/', 'shell/owners/'],
  ['shell/registry/', 'shell/protocols/'],
  ['shell/environment/', 'shell/quit/', 'shell/tracing/'],
  ['shell/host/'],
]

/** Every other folder of the shell holds a capability, such as files or the agent device. */
export const CAPABILITIES = {
  visitors: ['shell/start-up/neighbours.ts', 'shell/commands/'],
  mayImport: ['shell/registry/', 'shell/environment/', 'shell/quit/', 'shell/tracing/', 'shell/host/'],
}

/** The frame of the page. A room imports only from lines above its own. */
export const PAGE_FRAME = 'renderer/shell/'
export const PAGE_FRAME_ROOMS = [
  ['kit/', 'text/', 'diagnostics/', 'archive/', 'bridge/'],
  ['support/', 'state/', 'cache/'],
  ['http/'],
  ['feedback/'],
  ['telemetry/', 'markdown/'],
  ['session/', 'updates/'],
  ['account/', 'sign-in/'],
  ['frame/'],
  ['startup/'],
].map((line) => line.map((room) => PAGE_FRAME + room))

/** Only these bring in the rest of the page. */
export const PAGE_FRAME_TOP = ['renderer/shell/frame/', 'renderer/shell/startup/']

/** The one other way out of the frame. */
export const PAGE_TEXTS = { room: 'renderer/shell/text/', catalogs: 'renderer/locales/' }

/** The screen of a conversation. A room imports only from those before its own. */
export const WORKBENCH_ROOMS = [
  'definitions/',
  'services/',
  'media/',
  'tool-items/',
  'timeline/',
  'templates/',
  'composer/',
  'docks/',
  'state/',
  'layout/',
  'landing/',
  'route/',
].map((room) => [`renderer/conversation/workbench/${room}`])

/** Documents and what else the agent makes. A room imports only from its own line and those before it. */
export const ARTIFACT_ROOMS = [
  ['controls/', 'model/'],
  ['playback/'],
  ['reading/', 'formats/', 'publication/'],
  ['presentation/'],
  ['editors/'],
  ['repositories/'],
  ['files/'],
  ['preview/'],
].map((line) => line.map((room) => `renderer/artifacts/${room}`))

/** Where people find skills, plug-ins and tool servers. A room imports only from its own line and those before it. */
export const MARKET_ROOMS = [
  ['base/'],
  ['service/'],
  ['owner/'],
  ['connections/'],
  ['extensions/', 'mcp/', 'plug-ins/', 'skills/'],
  ['screens/'],
  ['entry/'],
].map((line) => line.map((room) => `renderer/features/market/${room}`))

/** Messengers by which people reach the agent. A room imports only from those before its own. */
export const REMOTE_CONNECTION_ROOMS = ['records/', 'runtime/', 'controller/', 'page/', 'entry/'].map((room) => [
  `renderer/features/remote-connection/${room}`,
])

/** Shared projects: the way to their homes knows nothing of the screens. */
export const SHARED_PROJECT_ROOMS = [
  ['renderer/features/shared-projects/hosted/'],
  ['renderer/features/shared-projects/'],
]

/**
 * The whole page from its foundations up. Imports go back in this list, or stay on a line; of several entries for a file
 * the longest counts. Features of one line know nothing of each other, and others enter them by their `index.ts`.
 */
export const PAGE_ORDER = [
  ['shell/', 'locales/'],
  ['agent-runtime/port/', 'agent-runtime/messages/'],
  ['artifacts/model/'],
  ['workspace-files/'],
  ['conversation/domain/', 'conversation/ledger/', 'conversation/projections/'],
  ['model-connections/'],
  ['agent-runtime/'],
  ['features/browser-runner/'],
  ['artifacts/'],
  ['features/device-tools/'],
  ['tool-results/', 'surfaces/', 'browsing/', 'reading/'].map((room) => `workbench-surfaces/${room}`),
  ['features/task-hub/'],
  ['conversation/workbench/'],
  ['browser-use/', 'case-showcase/', 'computer-use/', 'learning/', 'plugins/', 'remote-connection/'].map(
    (feature) => `features/${feature}`,
  ),
  ['features/market/', 'features/shared-projects/'],
  ['features/settings/'],
  ['conversation/catalog/', 'workbench-surfaces/', 'conversation/workbench/neighbours.ts'],
  [
    'conversation/workbench/landing/',
    'conversation/workbench/route/',
    'conversation/workbench/routes.ts',
    'features/automation/',
  ],
  // These bring in everything else.
  ['shell/frame/', 'shell/startup/'],
].map((line) => line.map((room) => `renderer/${room}`))

export const FEATURE_FOLDER = 'renderer/features/'

/**
 * The agent device from its foundations up. Imports go back in this list, and rooms of one line know nothing of each
 * other; of several entries for a file the longest counts.
 */
export const DEVICE_FOLDER = 'platform/agent-device/src/'
export const DEVICE_ORDER = [
  ['error-trace.ts', 'failure.ts', 'handlers.ts', 'surroundings.ts'],
  ['storage/', 'attachments/', 'tool-contract/'],
  ['content/', 'vault/', 'terminals/', 'application/'],
  ['ledger/'],
  ['artifacts/', 'automations/', 'goals/'],
  ['files/', 'learning/', 'projection/'],
  // It checks what it has put right as pages would.
  ['ledger/recovery/'],
  ['documents/', 'skills/', 'mcp/'],
  ['presentations/', 'commands/'],
  ['tools/'],
  ['loop/'],
  // These set models to work.
  ['goals/pursuit/', 'learning/dreaming/', 'tools/pictures/'],
  ['conversations.ts'],
  ['channels/', 'projects/', 'skills/user-skills.ts', 'empty-capabilities.ts'],
  ['product.ts', 'execution-grants.ts', 'server.ts', 'socket-server.ts'],
  ['serve/'],
  ['main.ts'],
].map((line) => line.map((room) => DEVICE_FOLDER + room))
