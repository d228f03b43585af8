/*
 * Fills the command registry in a single step once the domains are there, and remembers the
 * result. The registrars get one bag of dependencies, made from the fixed facilities, the domains
 * and the slots. The remembered inventory also serves as the sign that the phase has succeeded,
 * and it decides which commands the log may follow.
 */
import { registerBrowserUseCommands } from '@quillstead/native-device-host/browser-use/browser-use-commands'
import {
  registerDeviceToolProviderCommands,
  registerHostedDeviceResourceCommands,
} from '@quillstead/native-device-host/device-tools/provider-management'
import { registerDesktopHttpCommands } from '../commands/desktop-http.ts'
import { registerDomainFallbackCommands } from '../commands/domain-fallbacks.ts'
import { registerLocalAttachmentCommands } from '../commands/local-attachments.ts'
import type { MainCommandDependencies } from '../commands/main-command-dependencies.ts'
import { type NeighbourRegistrars, registerQuillsteadMainCommands } from '../commands/main-commands.ts'
import { registerModelConnectionCommands } from '../commands/model-connections.ts'
import { registerTaskHubExternalLinkCommands } from '../commands/task-hub-external-links.ts'
import { registerWorkspaceFileCommands } from '../commands/workspace-files.ts'
import type { CommandInventory, CommandRegistry } from '../registry/command-registry.ts'
import { registerComputerUseCommands } from './neighbours.ts'
import type { Domains, OwnerSlots } from './owner-slots.ts'

export interface CommandRegistrationDependencies {
  slots: OwnerSlots
  registry: CommandRegistry
  facilities: CommandFacilities
}

/** What the registrars get beside the owners in the slots. */
export type CommandFacilities = Omit<MainCommandDependencies, FromSlots>

export interface CommandRegistrationPhase {
  /** Registers everything once. After a failure nothing is registered, and it can be run again. */
  registerCommandsForStartup(): CommandInventory
  /**
   * Stays false after a failed attempt, so that the phase can be started again.
   */
  isCommandRegistryFilled(): boolean
  /** Whether the log may follow each run of this command. */
  shouldLogRegisteredCommandLifecycle(command: string): boolean
}

export function createCommandRegistration({
  slots,
  registry,
  facilities,
}: CommandRegistrationDependencies): CommandRegistrationPhase {
  // Null means not registered yet. It is set after `registerTogether` has returned, so an
  // exception in a registrar leaves it null.
  let inventory: CommandInventory | null = null
  let traceableCommands: ReadonlySet<string> = new Set()

  return {
    registerCommandsForStartup() {
      // A repeated call registers nothing and lists the registry as it is now, including what may
      // have been added since the first run.
      if (inventory) return registry.listCommands()
      const { domains } = slots
      // Thrown before anything is registered. The phase that fills `slots.domains` has to be over
      // by now.
      if (!domains) throw new Error('Agent Runtime Device domain is not initialized')
      // Both registrars run in one group, so the commands of the first don't stay behind when the
      // second throws.
      registry.registerTogether(() => {
        registerQuillsteadMainCommands(registry, dependencyBag(facilities, slots, domains), neighbourRegistrars)
        registerDesktopHttpCommands(registry, domains)
      })
      inventory = registry.listCommands()
      // The device handler brings a command list of its own, which is added here so that its
      // commands can be followed in the log as well.
      traceableCommands = new Set([...inventory.commands, ...domains.agentRuntimeCommands.commands])
      return inventory
    },
    isCommandRegistryFilled: () => inventory !== null,
    // With a fallback prefix `task_`, the command `task_list` may be followed although no list
    // names it. Before the registration both parts give false, whatever the command.
    shouldLogRegisteredCommandLifecycle: (command) =>
      traceableCommands.has(command) ||
      (inventory?.fallbackPrefixes.some((prefix) => command.startsWith(prefix)) ?? false),
  }
}

/**
 * The type asks for every registrar by name, so one that is left out or has another signature
 * doesn't compile.
 */
const neighbourRegistrars: NeighbourRegistrars = {
  domainFallbacks: registerDomainFallbackCommands,
  browserUse: registerBrowserUseCommands,
  workspaceFiles: registerWorkspaceFileCommands,
  hostedDeviceResources: registerHostedDeviceResourceCommands,
  computerUse: registerComputerUseCommands,
  taskHubExternalLinks: registerTaskHubExternalLinkCommands,
  deviceToolProviders: registerDeviceToolProviderCommands,
  modelConnections: registerModelConnectionCommands,
  localAttachments: registerLocalAttachmentCommands,
}

/**
 * Must agree with `dependencyBag`: a name listed here disappears from `CommandFacilities`, and the
 * bag has to supply it from the domains or the slots.
 */
type FromSlots =
  | 'appUpdater'
  | 'keepAwake'
  | 'desktopHttpTransport'
  | 'agentRuntimeDeviceCommands'
  | 'deviceCapabilityReconciler'
  | 'deviceToolProviderRuntime'
  | 'componentHostClient'
  | 'figmaCanvasWriter'
  | 'figmaCanvasWriterCompanionInstaller'
  | 'quillsteadPluginSkillArchiveManager'
  | 'quillsteadWorkspaceDomain'

/**
 * The facilities are spread first, so an owner named below wins. The values from `domains` are
 * fixed at registration, which is right for owners that stay the same as long as the registered
 * commands do.
 */
function dependencyBag(facilities: CommandFacilities, slots: OwnerSlots, domains: Domains): MainCommandDependencies {
  return {
    ...facilities,
    appUpdater: domains.appUpdater,
    keepAwake: domains.keepAwake,
    desktopHttpTransport: domains.desktopHttpTransport,
    agentRuntimeDeviceCommands: domains.agentRuntimeCommands,
    deviceCapabilityReconciler: domains.reconcilers.providers,
    deviceToolProviderRuntime: domains.deviceToolProviders,
    // These two change while the application runs.
    get componentHostClient() {
      // Binding the device of another account puts another client into the slot. A registrar must
      // read this property when its command runs; destructuring or spreading the bag would keep
      // the client of that moment.
      return slots.componentHostClient
    },
    get figmaCanvasWriter() {
      // Read late for the same reason: a copy taken at registration would miss a writer that is
      // set or replaced afterwards.
      return slots.figmaCanvasWriter
    },
    figmaCanvasWriterCompanionInstaller: domains.figmaCompanionInstaller,
    quillsteadPluginSkillArchiveManager: domains.pluginSkillArchives,
    quillsteadWorkspaceDomain: domains.workspaceDomain,
  }
}
