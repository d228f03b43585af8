/*
 * Declares which start-up phases exist, what each waits for, and what pages show meanwhile. Apart
 * from the first, which logs and returns the runtime environment, the phases only call a function
 * of the context, so the work itself can be supplied from elsewhere. Order comes from the
 * dependencies and not from the position in the list: when everything is started at once, phases
 * without a common chain overlap. A failed phase holds back those that depend on it, directly or
 * through others.
 */
import type { QuillsteadRuntimeEnvironment } from '../environment/runtime-environment.ts'
import { AGENT_DEVICE_LANGUAGE, WINDOW_HOST_LABEL } from '../host/host-name.ts'
import type { StartupPhaseContext, StartupPhaseDefinition } from './phase-runner.ts'

/**
 * These three names are constants because they are exported; the table uses them for the phases
 * themselves and, in the case of the command registry, for dependencies too.
 */
export const QUILLSTEAD_WINDOW_CREATE_PHASE = 'window-create'
export const QUILLSTEAD_COMMAND_REGISTRY_PHASE = 'command-registry'
export const QUILLSTEAD_AGENT_RUNTIME_DEVICE_PHASE = 'agent-runtime-device'

/** The work of each phase, in the order of the table below. */
export interface QuillsteadStartupContext extends StartupPhaseContext {
  runtimeEnv: QuillsteadRuntimeEnvironment
  applyLoginShellEnv(): unknown
  registerIpcHandler(): unknown
  appReady(): unknown
  registerWindowProtocols(): unknown
  migrateRuntimeStorage(): unknown
  prewarmStateDb(): unknown
  prepareDesktopLocalState(): unknown
  initializeDomains(): unknown
  registerCommands(): unknown
  initializeProductCapabilities(): unknown
  installWindowLifecycle(): unknown
  openMainWindow(): unknown
  ensureDefaultBrowserSession(): unknown
  migrateDefaultWorkspace(): unknown
  activateAgentRuntimeDevice(): unknown
}

/**
 * The first window waits for five short phases only. The login shell, the storage migration, the database engine and
 * the device start run beside it. Whatever starts programs waits for the login shell's PATH.
 */
export const QUILLSTEAD_STARTUP_PHASE_DEFINITIONS: readonly StartupPhaseDefinition<QuillsteadStartupContext>[] = [
  {
    name: 'runtime-env',
    label: '运行时目录解析',
    progress: 5,
    // Returns the environment so that it becomes the result kept for this phase.
    run: ({ logger, runtimeEnv }) => {
      const { channel, userDataRoot, workspaceRoot } = runtimeEnv
      logger?.info?.('[startup] Quillstead runtime environment resolved', { channel, userDataRoot, workspaceRoot })
      return runtimeEnv
    },
  },
  {
    name: 'login-shell-env',
    label: '用户 Shell 环境',
    progress: 6,
    // Has no dependencies, so it can begin at once, and a slow shell holds up only the phases that
    // name it or follow from them.
    run: (context) => context.applyLoginShellEnv(),
  },
  {
    name: 'ipc-handler',
    deps: ['runtime-env'],
    label: '主进程 IPC',
    progress: 8,
    run: (context) => context.registerIpcHandler(),
  },
  {
    name: 'app-ready',
    deps: ['runtime-env'],
    label: `${WINDOW_HOST_LABEL} ready`,
    progress: 10,
    run: (context) => context.appReady(),
  },
  {
    name: 'protocol-handlers',
    deps: ['app-ready'],
    label: '窗口协议',
    progress: 12,
    run: (context) => context.registerWindowProtocols(),
  },
  {
    name: 'storage-migration',
    deps: ['runtime-env'],
    label: '存储目录迁移',
    progress: 14,
    run: (context) => context.migrateRuntimeStorage(),
  },
  {
    name: 'state-db-prewarm',
    label: '本地数据库运行时',
    progress: 15,
    // Needs nothing from the storage migration and may run beside it; the local state is the first
    // to wait for both.
    run: (context) => context.prewarmStateDb(),
  },
  {
    name: 'desktop-local-state',
    deps: ['storage-migration', 'state-db-prewarm'],
    label: '桌面本地状态',
    progress: 20,
    run: (context) => context.prepareDesktopLocalState(),
  },
  {
    name: 'domains',
    deps: ['desktop-local-state'],
    label: '桌面命令域',
    progress: 24,
    run: (context) => context.initializeDomains(),
  },
  {
    name: QUILLSTEAD_COMMAND_REGISTRY_PHASE,
    deps: ['domains', 'ipc-handler', 'login-shell-env'],
    label: '命令注册表',
    progress: 28,
    // All three are named because none of them brings in another: the chain behind the domains
    // covers storage and database, but neither the IPC handler nor the shell environment.
    run: (context) => context.registerCommands(),
  },
  {
    name: 'product-capabilities',
    deps: ['domains', 'login-shell-env'],
    label: '产品能力',
    progress: 30,
    run: (context) => context.initializeProductCapabilities(),
  },
  {
    name: 'window-lifecycle',
    deps: ['ipc-handler'],
    label: '窗口生命周期',
    progress: 16,
    // Progress is a fixed number for each phase, not a running total. This one reports 16 although
    // it stands after a phase with 30, and it can run as soon as the IPC handler is there, so the
    // numbers pages receive need not rise steadily.
    run: (context) => context.installWindowLifecycle(),
  },
  {
    name: QUILLSTEAD_WINDOW_CREATE_PHASE,
    deps: ['app-ready', 'protocol-handlers', 'window-lifecycle'],
    label: '主窗口创建',
    progress: 32,
    run: (context) => context.openMainWindow(),
  },
  {
    name: 'default-browser-session',
    deps: [QUILLSTEAD_COMMAND_REGISTRY_PHASE, 'app-ready'],
    label: '浏览器默认会话',
    progress: 34,
    // Readiness is named separately because nothing in the chain behind the command registry waits
    // for it.
    run: (context) => context.ensureDefaultBrowserSession(),
  },
  {
    name: 'workspace-migration',
    deps: [QUILLSTEAD_COMMAND_REGISTRY_PHASE],
    label: '默认工作区迁移',
    progress: 36,
    // The domains that this migration reads are covered indirectly, since the command registry
    // waits for them.
    run: (context) => context.migrateDefaultWorkspace(),
  },
  {
    name: QUILLSTEAD_AGENT_RUNTIME_DEVICE_PHASE,
    deps: ['domains', 'login-shell-env'],
    label: `${AGENT_DEVICE_LANGUAGE} Agent Runtime Device Owner`,
    stage: 'agent-runtime-device',
    progress: 40,
    // Does not wait for the window or the command registry, so a failure of either leaves the
    // device start untouched. It reports under its own stage, where the other phases fall back to
    // the runner's default.
    run: (context) => context.activateAgentRuntimeDevice(),
  },
]
