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
  for (const [command, operation] of Object.entries(OPERATIONS)) {
    registry.register(command, async (payload) => {
      const service = await resolveDesktopModelConnectionService()
      return service[operation](payload)
    })
  }
}

const OPERATIONS = {
  model_connection_list: 'list',
  model_connection_get: 'get',
  model_connection_upsert: 'upsert',
  model_connection_delete: 'remove',
  model_connection_validate: 'validate',
  model_connection_activate: 'activate',
  model_manual_model_upsert: 'manualModelUpsert',
  model_manual_model_delete: 'manualModelDelete',
  model_picker_visibility_set: 'setPickerVisibility',
  model_credential_status: 'credentialStatus',
  model_vision_aux_get: 'visionAuxGet',
  model_vision_aux_set: 'visionAuxSet',
  model_default_set: 'defaultModelSet',
  model_oauth_start: 'oauthStart',
  model_oauth_submit: 'oauthSubmit',
  model_oauth_poll: 'oauthPoll',
  model_oauth_cancel: 'oauthCancel',
  model_oauth_import_external: 'oauthImportExternal',
} as const satisfies Record<string, keyof DesktopModelConnectionService>
