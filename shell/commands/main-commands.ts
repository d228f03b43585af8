/*
 * Gathers the registrars of the main commands and runs them as one unit. Those of the shell are
 * imported here, while those of other parts come in as an argument, which lets a caller choose or
 * replace them. All of them get the same registry and the same bag.
 */
import type { CommandRegistration, CommandRegistry } from '../registry/command-registry.ts'
import { registerAppUpdateCommands } from './app-update.ts'
import { registerDamageReportCommands } from './damage-reports.ts'
import { registerDesktopCommands } from './desktop.ts'
import type { MainCommandDependencies } from './main-command-dependencies.ts'
import { registerNodeSandboxCommands } from './node-sandbox.ts'

/**
 * Registration has to be finished when this returns. An async function would also fit the type,
 * but whatever it registers after an await falls outside `registerTogether`.
 */
export type MainCommandRegistrar = (registry: CommandRegistration, deps: MainCommandDependencies) => void

/** Registrars whose commands belong to other parts of the product. */
export interface NeighbourRegistrars {
  domainFallbacks: MainCommandRegistrar
  browserUse: MainCommandRegistrar
  workspaceFiles: MainCommandRegistrar
  hostedDeviceResources: MainCommandRegistrar
  computerUse: MainCommandRegistrar
  taskHubExternalLinks: MainCommandRegistrar
  deviceToolProviders: MainCommandRegistrar
  modelConnections: MainCommandRegistrar
  localAttachments: MainCommandRegistrar
}

/** Registers all of them or, when one fails, none, so that a retry meets the cause and not "already registered". */
export function registerQuillsteadMainCommands(
  registry: Pick<CommandRegistry, 'register' | 'registerFallback' | 'registerTogether'>,
  deps: MainCommandDependencies,
  neighbours: NeighbourRegistrars,
): void {
  const registrars: MainCommandRegistrar[] = [
    neighbours.domainFallbacks,
    registerDesktopCommands,
    neighbours.browserUse,
    neighbours.workspaceFiles,
    neighbours.hostedDeviceResources,
    registerAppUpdateCommands,
    registerDamageReportCommands,
    neighbours.computerUse,
    registerNodeSandboxCommands,
    neighbours.taskHubExternalLinks,
    neighbours.deviceToolProviders,
    neighbours.modelConnections,
    neighbours.localAttachments,
  ]
  // The whole loop sits inside one call: wrapping each registrar by itself would keep the commands
  // of those that ran before a failure.
  registry.registerTogether(() => {
    for (const register of registrars) register(registry, deps)
  })
}
