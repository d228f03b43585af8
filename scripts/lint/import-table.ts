// Who may import whom. On top of this no file may import itself through others.

/** Which code each runtime may use. Tests and scripts may use everything. */
export const RUNTIMES: Record<string, string[]> = {
  'packages/quilloffice/': ['packages/quilloffice/'],
  'packages/': ['packages/'],
  'renderer/': ['renderer/', 'packages/'],
  'platform/window-host/in-page/': ['platform/window-host/', 'shell/host/known-to-pages.ts', 'packages/'],
  'platform/office-engine/': ['platform/office-engine/', 'platform/desktop-storage/', 'packages/'],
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

/** Only these bring in the rest of the page, which in turn never imports them. */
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

/** What came of tool calls, and the panels beside a conversation, which show it as the conversation does. */
export const SURFACE_ROOMS = [
  ['renderer/workbench-surfaces/tool-results/'],
  ['renderer/workbench-surfaces/surfaces/'],
  // Only the outermost room brings panels in.
  WORKBENCH_ROOMS.slice(0, -1).flat(),
  ['panels/', 'terminal/', 'mission-graph/'].map((room) => `renderer/workbench-surfaces/${room}`),
]

export const FEATURE_FOLDER = 'renderer/features/'

/**
 * Features are entered by their `index.ts`, and only by those that name them here: other features, or a folder or single
 * file outside. A feature without a row is refused.
 */
export const FEATURES: Record<string, string[]> = {
  'renderer/features/settings/': [FEATURE_FOLDER],
  'renderer/features/market/': [
    'renderer/features/computer-use/',
    'renderer/features/device-tools/',
    'renderer/features/plugins/',
  ],
  'renderer/features/shared-projects/': ['renderer/features/browser-runner/'],
  'renderer/features/browser-runner/': [],
  'renderer/artifacts/files/': ['renderer/features/browser-runner/'],
  'renderer/features/device-tools/': [],
  'renderer/features/automation/': [],
  'renderer/features/browser-use/': [],
  'renderer/features/computer-use/': [],
  'renderer/features/case-showcase/': [],
  'renderer/features/learning/': [],
  'renderer/features/plugins/': ['renderer/features/device-tools/'],
  'renderer/features/remote-connection/': [],
  'renderer/features/task-hub/': [],
  'renderer/shell/startup/overlay-window.ts': ['renderer/features/computer-use/'],
  'renderer/workbench-surfaces/panels/': [
    'renderer/features/browser-use/',
    'renderer/features/computer-use/',
    'renderer/features/device-tools/',
    'renderer/features/plugins/',
  ],
  'renderer/workbench-surfaces/': ['renderer/features/device-tools/'],
  'renderer/conversation/catalog/shared-projects.ts': ['renderer/features/shared-projects/'],
  'renderer/conversation/workbench/neighbours.ts': [
    'renderer/features/browser-use/',
    'renderer/features/case-showcase/',
    'renderer/features/device-tools/',
    'renderer/features/learning/',
    'renderer/features/plugins/',
    'renderer/features/shared-projects/',
    'renderer/features/task-hub/',
  ],
}
