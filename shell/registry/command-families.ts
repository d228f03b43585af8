/** What the registry serves, by registrar. Inventories only: dispatch goes by what was registered. */
import {
  BROWSER_USE_COMMANDS,
  DEVICE_TOOL_PROVIDER_COMMANDS,
  HOSTED_DEVICE_RESOURCE_COMMANDS,
} from '@quillstead/native-device-host/command-names'

/**
 * Describes commands that one handler serves under a common prefix. The type does not check that
 * each command begins with `prefix`; whoever edits a family has to keep that.
 */
export interface CommandFamily {
  owner: string
  /**
   * Ends in an underscore in the family below. Prefixes are matched by `startsWith`, so without it
   * `quillstead_workspaces_list` would count as one of the family as well.
   */
  prefix: string
  /**
   * Whole names with the prefix included, not the remainders after it.
   */
  commands: readonly string[]
}

/**
 * A group has a label and no prefix, since its names need not begin alike: `workspace-files` holds
 * `stop_watching` and `export_outputs` beside the `workspace_` names.
 */
export interface CommandGroup {
  label: string
  /**
   * May come from an imported list, as for `browser-use`, in which case the group follows that
   * list without an edit here.
   */
  commands: readonly string[]
}

/** Families that are served by prefix. */
export const QUILLSTEAD_DOMAIN_FALLBACK_COMMAND_FAMILIES: readonly Readonly<CommandFamily>[] = Object.freeze([
  Object.freeze({
    owner: 'workspace',
    prefix: 'quillstead_workspace_',
    commands: Object.freeze([
      'quillstead_workspace_default',
      'quillstead_workspace_list',
      'quillstead_workspace_register',
      'quillstead_workspace_relocate',
      'quillstead_workspace_resolve',
    ]),
  }),
])

/** Commands that are registered by their whole name. */
export const QUILLSTEAD_MAIN_EXACT_COMMAND_GROUPS: readonly Readonly<CommandGroup>[] = Object.freeze([
  group('diagnostics', 'desktop_diagnostic_report'),
  group(
    'desktop',
    'desktop_claim_ambient_cue',
    'desktop_get_cursor_point',
    'desktop_get_figma_canvas_writer_status',
    'desktop_get_system_information',
    'desktop_http_fetch',
    'desktop_keep_awake_get',
    'desktop_keep_awake_set',
    'desktop_open_new_window',
    'desktop_install_figma_canvas_writer_companion',
    'desktop_prepare_quillstead_plugin_skill_archives',
  ),
  group('desktop-http', 'desktop_http_cancel'),
  group('browser-use', ...BROWSER_USE_COMMANDS),
  group(
    'workspace-files',
    'workspace_open_external_url',
    'workspace_open_local_path',
    'workspace_open_local_file',
    'open_in_explorer',
    'workspace_reveal_local_file',
    'workspace_dir_pick_directory',
    'workspace_list_file_tree',
    'workspace_list_directory',
    'workspace_search_files',
    'workspace_get_file_node',
    'workspace_create_local_preview_url',
    'workspace_read_presentation',
    'workspace_read_local_file',
    'workspace_write_local_text_file',
    'workspace_store_document_image',
    'workspace_read_local_file_chunk',
    'workspace_stat_local_file',
    'workspace_rename_local_file',
    'workspace_delete_local_file',
    'workspace_list_local_open_apps',
    'watch_workspace_directory',
    'stop_watching',
    'select_export_folder',
    'list_workspace_outputs',
    'export_outputs',
    'clear_workspace_outputs',
    'delete_workspace_output',
  ),
  group('hosted-device-resources', ...HOSTED_DEVICE_RESOURCE_COMMANDS),
  group(
    'app-update',
    'app_update_get_state',
    'app_update_get_installation_id',
    'app_update_check',
    'app_update_download',
    'app_update_install',
  ),
  group('damage-reports', 'damage_report_list', 'damage_report_reveal', 'damage_report_settle'),
  group(
    'computer-use',
    'computer_use_capture_ax_snapshot',
    'computer_use_capture_frame',
    'computer_use_capture_ocr_snapshot',
    'computer_use_get_app_icon',
    'computer_use_get_permissions_status',
    'computer_use_list_apps',
    'computer_use_list_displays',
    'computer_use_list_targets',
    'computer_use_list_windows',
    'computer_use_open_permission_settings',
    'computer_use_overlay_hide',
    'computer_use_overlay_show',
    'computer_use_perform_action',
    'computer_use_request_permissions',
  ),
  group('node-sandbox', 'node_sandbox_get_init_state'),
  group('task-hub-external-links', 'task_hub_open_external_decision'),
  group('device-tool-providers', ...DEVICE_TOOL_PROVIDER_COMMANDS),
  group(
    'model-connections',
    'model_connection_list',
    'model_connection_get',
    'model_connection_upsert',
    'model_connection_delete',
    'model_connection_validate',
    'model_connection_activate',
    'model_manual_model_upsert',
    'model_manual_model_delete',
    'model_picker_visibility_set',
    'model_credential_status',
    'model_vision_aux_get',
    'model_vision_aux_set',
    'model_default_set',
    'model_oauth_start',
    'model_oauth_submit',
    'model_oauth_poll',
    'model_oauth_cancel',
    'model_oauth_import_external',
  ),
  group(
    'local-attachments',
    'local_attachment_store_file',
    'local_attachment_pick_files',
    'local_attachment_select_files',
    'local_attachment_store_selection',
    'local_attachment_release_selection',
    'local_skill_archive_pick_file',
    'local_skill_archive_download',
    'local_attachment_list',
    'local_attachment_clear',
    'local_attachment_open_root',
  ),
])

/**
 * Families and groups can be flattened together because both carry `commands`. The set drops a
 * name that is listed twice, and the spread gives a new array, which `sort` may change in place;
 * the freeze has to come last, as sorting a frozen array throws. The order ignores the groups:
 * `desktop_http_cancel` from `desktop-http` comes before `desktop_http_fetch` from `desktop`.
 */
export const QUILLSTEAD_KNOWN_COMMANDS: readonly string[] = Object.freeze(
  [
    ...new Set(
      [...QUILLSTEAD_DOMAIN_FALLBACK_COMMAND_FAMILIES, ...QUILLSTEAD_MAIN_EXACT_COMMAND_GROUPS].flatMap(
        ({ commands }) => commands,
      ),
    ),
  ].sort(),
)

/**
 * Taken after duplicates are gone, so it counts distinct names. It would be lower than the sum of
 * the group lengths if two groups shared a name.
 */
export const QUILLSTEAD_KNOWN_COMMAND_COUNT = QUILLSTEAD_KNOWN_COMMANDS.length

/**
 * Declared as a function so that it is hoisted: the groups above are built by it while the module
 * loads.
 */
function group(label: string, ...commands: string[]): Readonly<CommandGroup> {
  // Both levels are frozen because `Object.freeze` does not reach into nested values. The array is
  // this call's own rest array, so an imported list spread into the call is not frozen with it.
  return Object.freeze({ label, commands: Object.freeze(commands) })
}
