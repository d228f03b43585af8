/*
 * Connects the request handlers of the pages with the command registry and returns the functions
 * that the start-up calls. It is put together before the device's domains exist, so whatever
 * belongs to them is read from `slots.domains` at the time of a call. The dispatcher and the
 * registration phase need each other and meet through functions that are evaluated late.
 */
import type { DeviceProductControlPlane } from '@quillstead/native-device-host/control-plane/product-control-plane'
import { createQuillsteadIpcCommandDiagnostics } from '../bridge/command-diagnostics.ts'
import { createCommandDispatcher, type CommandDispatcher } from '../bridge/dispatcher.ts'
import { createRequestHandlers, type RequestHandlers } from '../bridge/request-handlers.ts'
import { createQuillsteadIpcCommandScope } from '../bridge/sender-scope.ts'
import { registerDiagnosticsCommands } from '../commands/diagnostics.ts'
import { readBuildSettings } from '../environment/build-settings.ts'
import { createCommandRegistry } from '../registry/command-registry.ts'
import type { QuillsteadWindowManager } from '../windows/window-manager.ts'
import {
  type CommandFacilities,
  type CommandRegistrationPhase,
  createCommandRegistration,
} from './command-registration.ts'
import type { Diagnostics } from './diagnostic-service.ts'
import type { OwnerSlots } from './owner-slots.ts'
import type { ShellStart } from './shell-start.ts'

export interface CommandPipelineDependencies {
  slots: OwnerSlots
  diagnostics: Diagnostics
  controlPlane: DeviceProductControlPlane
  windowManager: Pick<QuillsteadWindowManager, 'list'>
  /**
   * `invokeCommand` is left out because the pipeline fills it with its own dispatcher.
   */
  facilities: Omit<CommandFacilities, 'invokeCommand'>
  /** Runs the phase that registers the commands, or joins its run. */
  startCommandRegistry(): Promise<unknown>
  /** Told once, when the first page is usable. */
  onShellInteractive(): void
}

export type CommandPipeline = CommandDispatcher &
  RequestHandlers &
  Pick<CommandRegistrationPhase, 'registerCommandsForStartup'>

/** From a page's request to the owner of the command: scope, diagnostics, dispatcher, registry. */
export function createCommandPipeline(shell: ShellStart, dependencies: CommandPipelineDependencies): CommandPipeline {
  const { host, logger, isDev, startupTraceId, processStartedAtMs } = shell
  const { slots, diagnostics, controlPlane, windowManager } = dependencies

  // The dispatcher and the registration phase must share this one registry, or commands would be
  // registered where nobody looks for them.
  const registry = createCommandRegistry()
  // A report of trouble must be possible before any phase has ended.
  registerDiagnosticsCommands(registry, {
    diagnosticService: diagnostics.service,
    controlPlane,
    productApiOrigin: readBuildSettings(shell.process.env).apiOrigin,
    isDev,
  })

  // Comes before the registration, which takes `handleCommand` as a finished value.
  const { handleCommand } = createCommandDispatcher({
    registry,
    // `registration` is declared further down. The arrow makes this work as long as no command is
    // handled before this function has returned; an earlier call would throw a ReferenceError.
    isRegistryFilled: () => registration.isCommandRegistryFilled(),
    startupPhases: () => ({ start: dependencies.startCommandRegistry }),
    // Null until the domains are in their slot, so the dispatcher has to cope with commands that
    // arrive before the device is there.
    agentRuntimeCommands: () => slots.domains?.agentRuntimeCommands ?? null,
  })
  // A registered command that invokes another one goes through the same dispatcher as a page's
  // request, but without the scope and the diagnostics that are wrapped around it below.
  const registration = createCommandRegistration({
    slots,
    registry,
    facilities: { ...dependencies.facilities, invokeCommand: handleCommand },
  })
  const { registerIpcHandlerForStartup } = createRequestHandlers({
    messages: host.messages,
    scope: createQuillsteadIpcCommandScope({
      // A page that goes away before the domains exist has nothing to release, and the optional
      // call then does nothing.
      releaseAgentRuntimeSender: (pageId) => slots.domains?.agentRuntimeCommands.releaseSender(pageId),
      handleAgentRuntimeCommand: handleCommand,
      logger,
    }),
    handleQuillsteadIpcCommand: createQuillsteadIpcCommandDiagnostics({
      handleCommand,
      logger,
      shouldLogCommandLifecycle: registration.shouldLogRegisteredCommandLifecycle,
      diagnostic: diagnostics.recorder.record,
      // Asked anew each time, because the account can change while the application runs.
      diagnosticAccount: () => controlPlane.diagnosticAccount(),
    }),
    // Compares the page object itself with those of the windows listed at this moment. A page
    // whose window has left the list is no longer accepted.
    isApplicationPage: (page) => windowManager.list().some((window) => window.page === page),
    startupTraceId,
    processStartedAtMs,
    onShellInteractive: dependencies.onShellInteractive,
    logger,
  })

  return {
    handleCommand,
    registerIpcHandlerForStartup,
    registerCommandsForStartup: registration.registerCommandsForStartup,
  }
}
