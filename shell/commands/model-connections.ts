/*
 * Ties each model connection command to one method of the desktop service. A dispatched command
 * first resolves the service and then passes its payload to that method, whose answer or rejection
 * goes back unchanged. If the service cannot be resolved, the command rejects as well. Payloads
 * are not checked here.
 */
import type { CommandHandler } from '@quillstead/types/desktop-commands'
import type { ModelConnectionCommands } from '@quillstead/types/desktop-commands/model-connections'
import type { DesktopModelConnectionService } from '../model-connections/desktop-model-connections.ts'
import type { CommandRegistration } from '../registry/command-registry.ts'

export interface ModelConnectionCommandDependencies {
  /** Of the device in use, which changes with the account. */
  resolveDesktopModelConnectionService(): Promise<DesktopModelConnectionService>
}

export function registerModelConnectionCommands(
  registry: CommandRegistration,
  { resolveDesktopModelConnectionService }: ModelConnectionCommandDependencies,
): void {
  // `OperationFor` ties the second argument to the first, so pairing a command with a method of an
  // unfitting type does not compile.
  const register = <Name extends keyof ModelConnectionCommands>(command: Name, operation: OperationFor<Name>) =>
    registry.register(command, (async (payload) => {
      // Resolved on every call; a service kept from registration would go on serving the earlier
      // device after a change of account.
      const service = await resolveDesktopModelConnectionService()
      // Called as a member of `service`, which keeps `this`; taking the method into a variable
      // first would lose it.
      return (service[operation] as CommandHandler<Name>)(payload)
    }) as CommandHandler<Name>)

  register('model_connection_list', 'list')
  register('model_connection_get', 'get')
  register('model_connection_upsert', 'upsert')
  register('model_connection_delete', 'remove')
  register('model_connection_validate', 'validate')
  register('model_connection_activate', 'activate')
  register('model_manual_model_upsert', 'manualModelUpsert')
  register('model_manual_model_delete', 'manualModelDelete')
  register('model_picker_visibility_set', 'setPickerVisibility')
  register('model_credential_status', 'credentialStatus')
  register('model_vision_aux_get', 'visionAuxGet')
  register('model_vision_aux_set', 'visionAuxSet')
  register('model_default_set', 'defaultModelSet')
  register('model_oauth_start', 'oauthStart')
  register('model_oauth_submit', 'oauthSubmit')
  register('model_oauth_poll', 'oauthPoll')
  register('model_oauth_cancel', 'oauthCancel')
  register('model_oauth_import_external', 'oauthImportExternal')
}

/** Those that answer what the command does. */
type OperationFor<Name extends keyof ModelConnectionCommands> = {
  /**
   * Each key becomes its own name if its method fits the command's handler, and `never` otherwise.
   * Indexing with all keys then joins the results into a union, in which `never` disappears.
   */
  [
    Operation in keyof DesktopModelConnectionService
  ]: DesktopModelConnectionService[Operation] extends CommandHandler<Name> ? Operation : never
}[keyof DesktopModelConnectionService]
