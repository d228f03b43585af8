/*
 * Declares for each command the outer shape of its payload, as frozen data that the payload
 * validator reads. Small builders turn field names into rules, `required` marks them, and `schema`
 * joins them to alias groups and freezes the result. The tables are built once while the module
 * loads: explicit entries first, then the list of known commands that have none, then the lookup
 * table merged from these and a further table. The builders can stand at the bottom because
 * function declarations are hoisted, whereas the shared constants must come before the tables that
 * spread them.
 */
import type { FieldOf, RegistryCommands } from '@quillstead/types/desktop-commands'
import { QUILLSTEAD_KNOWN_COMMANDS } from './command-families.ts'

/**
 * Some of these are narrower than typeof: a number has to be finite, and an object is neither null
 * nor an array. A Uint8Array counts as an object, so the `bytes` fields can be declared that way.
 */
export type PayloadFieldType = 'string' | 'number' | 'boolean' | 'object' | 'array'

export interface PayloadFieldRule {
  /**
   * With a list one match is enough: ['string', 'number'] takes 'a' and 7, refuses true, and is
   * reported as `string|number`.
   */
  readonly type: PayloadFieldType | readonly PayloadFieldType[]
  /**
   * Left out, not set to false, when the field is optional. A required field only has to be there
   * with the right type; where a blank text must be refused as well, the name has to go into an
   * alias group.
   */
  readonly required?: true
}

/**
 * The first look at a payload: presence, types and alias groups. Fields that a schema doesn't name pass, and what
 * the values mean is the handler's to check.
 */
export interface CommandSchema {
  /**
   * The keys are exact spellings, so an alias needs an entry of its own to have its type checked.
   * Their order is also the order in which defects are reported.
   */
  fields: Readonly<Record<string, PayloadFieldRule>>
  /** Of each group at least one field must hold a usable value. */
  requiredAny: readonly (readonly string[])[]
}

type Fields<Name extends string = string> = Readonly<Record<Name, PayloadFieldRule>>

/**
 * Spellings taken by the commands that open or reveal something. A list like this serves twice,
 * spread into `texts` for the type check and passed to `schema` as a group, so a spelling added
 * here reaches both.
 */
const pathAliases = ['path', 'filePath', 'file_path', 'localPath', 'local_path'] as const
/**
 * A narrower set, for commands that work on a file's contents or entry: localPath and local_path
 * don't satisfy it. The order shows in the message, `file_path|filePath|path is required`.
 */
const filePathAliases = ['file_path', 'filePath', 'path'] as const
const workspaceIdentityAliases = ['workspaceId', 'workspace_id', 'workspacePath', 'workspace_path'] as const
/**
 * One group of six names, so either an id or a path settles the workspace: `{ workspaceRoot: 'w'
 * }` is enough, and so is `{ workspace_id: 'w' }`. Whether several given names agree isn't looked
 * at here.
 */
const workspaceScopeAliases = ['workspace_root', 'workspaceRoot', ...workspaceIdentityAliases] as const
const directoryPathAliases = ['directoryPath', 'directory_path', 'relativePath', 'relative_path'] as const
/**
 * A node may be named by a file spelling or a directory spelling, so both kinds share one group,
 * and `{ relative_path: 'a' }` meets it.
 */
const entryPathAliases = ['path', 'filePath', 'file_path', ...directoryPathAliases] as const

/**
 * This and the pairs below hold two spellings of one field. Passed as a group, either will do: `{
 * connection_id: 'c1' }` meets this one.
 */
const connection = ['connectionId', 'connection_id'] as const
const model = ['modelId', 'model_id'] as const
/**
 * Optional where it is only spread into `texts`, as in model_connection_upsert, and obligatory
 * where it is passed as a group too, as in model_oauth_cancel.
 */
const operation = ['operationId', 'operation_id'] as const
const provider = ['providerId', 'provider_id'] as const
const session = ['sessionId', 'session_id'] as const
const credential = ['credentialRef', 'credential_ref'] as const
const selection = ['selectionId', 'selection_id'] as const
const watcher = ['watcherId', 'watcher_id'] as const
const target = ['targetPath', 'target_path'] as const
const newName = ['new_name', 'newName'] as const
/**
 * This pair and the next are separate groups of workspace_write_local_text_file, so a payload that
 * fills only one of the two is refused.
 */
const expectedIdentity = ['expected_file_identity', 'expectedFileIdentity'] as const
const expectedContent = ['expected_content_sha256', 'expectedContentSha256'] as const

/**
 * No schema passes these names as a group, so they stay optional wherever they are spread. They
 * don't fit workspace_delete_local_file, whose `expected_revision` is a text.
 */
const revision = numbers('expectedRevision', 'expected_revision')
const hidden = flags('include_hidden', 'includeHidden')
const preferredApp = texts('preferred_app', 'preferredApp')
/**
 * Spreading copies references, so the schemas built from this share the same rule objects. A
 * change to a rule here therefore reaches all of them.
 */
const workspaceScope = texts(...workspaceScopeAliases)
const targetInWorkspace = { ...texts(...pathAliases), ...workspaceScope }
/**
 * The commands built on this or on targetInWorkspace pass two groups, the path and the workspace,
 * so a path alone isn't enough: `{ path: 'a.txt' }` is answered with
 * `workspace_root|workspaceRoot|workspaceId|workspace_id|workspacePath|workspace_path is
 * required`.
 */
const fileInWorkspace = { ...texts(...filePathAliases), ...workspaceScope }

/**
 * The `satisfies` clause at the end admits only keys of RegistryCommands and demands a rule for
 * each name that FieldOf gives for the command, so a forgotten field fails to compile. The
 * inferred type still keeps the exact names.
 */
const EXPLICIT_SCHEMAS = {
  hosted_device_resource_pick: schema(required(numbers('kind'))),
  device_tool_provider_auth_logout: schema(required(texts('tool'))),
  device_tool_provider_configuration: schema(required(texts('tool'))),
  device_tool_provider_configure: schema({
    ...required(texts('tool')),
    ...objects('hostedModel', 'sessionPreferences'),
  }),

  model_connection_list: schema(texts(...session)),
  model_connection_get: schema(texts(...connection), connection),
  model_connection_upsert: schema({
    ...required(objects('connection')),
    ...texts('secret', 'apiKey', 'api_key'),
    ...revision,
    ...texts(...operation),
    ...numbers('timeoutSeconds', 'timeout_seconds'),
  }),
  model_connection_delete: schema({ ...texts(...connection), ...revision, ...texts(...operation) }, connection),
  model_connection_validate: schema(
    { ...texts(...connection, ...model), ...numbers('timeoutSeconds', 'timeout_seconds') },
    connection,
  ),
  model_connection_activate: schema({ ...texts(...connection), ...revision, ...texts(...operation) }, connection),
  model_manual_model_upsert: schema(
    { ...texts(...connection), ...required(objects('model')), ...revision, ...texts(...operation) },
    connection,
  ),
  model_manual_model_delete: schema(
    { ...texts(...connection, ...model), ...revision, ...texts(...operation) },
    connection,
    model,
  ),
  model_picker_visibility_set: schema(
    { ...texts(...connection, ...model), ...required(flags('visible')), ...revision, ...texts(...operation) },
    connection,
    model,
  ),
  model_credential_status: schema(texts(...credential), credential),
  model_vision_aux_set: schema({ ...texts(...connection, ...model), ...flags('clear') }),
  model_default_set: schema({ ...texts(...connection, ...model), ...flags('clear') }),
  model_oauth_start: schema(
    { ...required(objects('connection')), ...texts(...provider, ...model), ...revision, ...texts(...operation) },
    operation,
  ),
  model_oauth_submit: schema({ ...texts(...provider, ...session), ...required(texts('code')) }, provider, session),
  model_oauth_poll: schema(texts(...provider, ...session, ...operation), provider, session, operation),
  model_oauth_cancel: schema(texts(...provider, ...session, ...operation), operation),
  model_oauth_import_external: schema(texts(...provider, ...operation), provider, operation),

  damage_report_reveal: schema(required(texts('keptPath'))),
  damage_report_settle: schema(required(texts('keptPath'))),
  desktop_claim_ambient_cue: schema(required(texts('key'))),
  desktop_keep_awake_set: schema(required(flags('enabled'))),
  desktop_prepare_quillstead_plugin_skill_archives: schema(required(texts('pluginId', 'version'))),
  task_hub_open_external_decision: schema({
    ...required(texts('decision_token', 'access_token', 'api_origin')),
    ...texts('browser_session_id'),
  }),

  workspace_open_external_url: schema(required(texts('url'))),
  workspace_open_local_path: schema({ ...targetInWorkspace, ...preferredApp }, pathAliases, workspaceScopeAliases),
  workspace_open_local_file: schema(
    { ...texts(...filePathAliases), ...targetInWorkspace, ...texts('open_mode', 'openMode'), ...preferredApp },
    pathAliases,
    workspaceScopeAliases,
  ),
  open_in_explorer: schema(targetInWorkspace, pathAliases, workspaceScopeAliases),
  workspace_reveal_local_file: schema(targetInWorkspace, pathAliases, workspaceScopeAliases),
  workspace_dir_pick_directory: schema({}),
  select_export_folder: schema({}),

  workspace_list_file_tree: schema(
    { ...workspaceScope, ...numbers('max_depth', 'maxDepth'), ...hidden, ...numbers('limit') },
    workspaceScopeAliases,
  ),
  workspace_list_directory: schema(
    {
      ...workspaceScope,
      ...texts('directory_path', 'directoryPath', 'directory', 'relative_path', 'relativePath', 'path'),
      ...hidden,
    },
    workspaceScopeAliases,
  ),
  workspace_search_files: schema({ ...workspaceScope, ...texts('query'), ...hidden }, workspaceScopeAliases),
  workspace_get_file_node: schema(
    { ...workspaceScope, ...texts(...entryPathAliases) },
    workspaceScopeAliases,
    entryPathAliases,
  ),
  workspace_create_local_preview_url: schema(
    { ...fileInWorkspace, ...flags('asSite'), ...texts('hosts') },
    filePathAliases,
    workspaceScopeAliases,
  ),
  workspace_read_presentation: schema(fileInWorkspace, filePathAliases, workspaceScopeAliases),
  workspace_stat_local_file: schema(fileInWorkspace, filePathAliases, workspaceScopeAliases),
  workspace_list_local_open_apps: schema(fileInWorkspace, filePathAliases, workspaceScopeAliases),
  workspace_read_local_file: schema(
    { ...fileInWorkspace, ...numbers('max_bytes', 'maxBytes') },
    filePathAliases,
    workspaceScopeAliases,
  ),
  workspace_read_local_file_chunk: schema(
    { ...fileInWorkspace, ...numbers('offset', 'max_bytes', 'maxBytes', 'length', 'chunkSize') },
    filePathAliases,
    workspaceScopeAliases,
  ),
  workspace_write_local_text_file: schema(
    {
      ...fileInWorkspace,
      ...required(texts('text')),
      ...texts(...expectedIdentity, ...expectedContent),
      ...flags('autosave'),
    },
    filePathAliases,
    workspaceScopeAliases,
    expectedIdentity,
    expectedContent,
  ),
  workspace_store_document_image: schema(
    { ...fileInWorkspace, ...required({ ...objects('bytes'), ...texts('fileName', 'mimeType') }) },
    filePathAliases,
    workspaceScopeAliases,
  ),
  workspace_rename_local_file: schema(
    { ...fileInWorkspace, ...texts(...newName) },
    filePathAliases,
    workspaceScopeAliases,
    newName,
  ),
  workspace_delete_local_file: schema(
    { ...fileInWorkspace, ...texts('expected_revision') },
    filePathAliases,
    workspaceScopeAliases,
  ),
  watch_workspace_directory: schema(workspaceScope, workspaceScopeAliases),
  stop_watching: schema(texts(...watcher), watcher),
  list_workspace_outputs: schema(workspaceScope, workspaceScopeAliases),
  clear_workspace_outputs: schema(workspaceScope, workspaceScopeAliases),
  export_outputs: schema({ ...workspaceScope, ...texts(...target) }, workspaceScopeAliases, target),
  delete_workspace_output: schema({ ...workspaceScope, ...texts('filename') }, workspaceScopeAliases, ['filename']),

  local_attachment_pick_files: schema({}),
  local_attachment_select_files: schema({}),
  local_attachment_store_file: schema({
    ...required(objects('bytes')),
    ...texts('fileName', 'file_name', 'mimeType', 'mime_type'),
  }),
  local_attachment_store_selection: schema(texts(...selection), selection),
  local_attachment_release_selection: schema(texts(...selection), selection),
  local_attachment_list: schema({}),
  local_attachment_clear: schema(texts('category')),
  local_attachment_open_root: schema({}),
  local_skill_archive_pick_file: schema({}),
  local_skill_archive_download: schema({
    ...required(texts('url')),
    ...texts('filename', 'sha256'),
    ...numbers('maxBytes', 'max_bytes'),
  }),

  quillstead_workspace_register: schema(
    texts(
      'path',
      'workspacePath',
      'workspace_path',
      'name',
      'defaultAgentProfileId',
      'default_agent_profile_id',
      'lastAgentProfileId',
      'last_agent_profile_id',
    ),
    ['path', 'workspacePath', 'workspace_path'],
  ),
  quillstead_workspace_relocate: schema(required(texts('workspaceId', 'path'))),
  quillstead_workspace_resolve: schema(texts(...workspaceIdentityAliases, 'path')),
} satisfies { [Name in keyof RegistryCommands]?: CommandSchema & { fields: Fields<FieldOf<Name>> } }

/** Nobody serves these yet. */
const OTHER_SCHEMAS = {
  component_host_receipt: schema(required(texts('componentId'))),
  component_host_request_reconcile: schema(required(texts('componentId', 'requestId'))),
}

/** Served commands that take any object. */
export const PAYLOAD_OBJECT_ONLY_COMMANDS: readonly string[] = Object.freeze(
  QUILLSTEAD_KNOWN_COMMANDS.filter((command) => !Object.hasOwn(EXPLICIT_SCHEMAS, command)),
)

/** A command without an entry here can't be called. */
export const QUILLSTEAD_COMMAND_SCHEMAS: Readonly<Record<string, CommandSchema>> = Object.freeze({
  ...Object.fromEntries(PAYLOAD_OBJECT_ONLY_COMMANDS.map((command) => [command, schema({})])),
  ...EXPLICIT_SCHEMAS,
  ...OTHER_SCHEMAS,
})

/**
 * Sorted so that the order doesn't depend on how the tables were merged. Object.keys returns a new
 * array, so sorting in place leaves the table alone.
 */
export const QUILLSTEAD_FIRST_LAYER_SCHEMA_COMMANDS: readonly string[] = Object.freeze(
  Object.keys(QUILLSTEAD_COMMAND_SCHEMAS).sort(),
)

/**
 * Freezes its arguments in place and doesn't copy them. A shared constant passed directly, as
 * workspaceScope is for watch_workspace_directory, becomes frozen itself, and so do the alias
 * lists; later uses may therefore spread or read them but not change them. Without groups,
 * requiredAny is an empty list and asks for nothing.
 */
function schema<Named extends Fields>(fields: Named, ...requiredAny: (readonly string[])[]) {
  // Object.freeze is shallow, so the rules and groups are frozen one by one before what holds
  // them. Freezing a shared rule again has no effect.
  for (const part of [...Object.values(fields), ...requiredAny]) Object.freeze(part)
  return Object.freeze({ fields: Object.freeze(fields), requiredAny: Object.freeze(requiredAny) })
}

function texts<const Name extends string>(...names: Name[]): Fields<Name> {
  return fieldsOf('string', names)
}

function numbers<const Name extends string>(...names: Name[]): Fields<Name> {
  return fieldsOf('number', names)
}

function flags<const Name extends string>(...names: Name[]): Fields<Name> {
  return fieldsOf('boolean', names)
}

function objects<const Name extends string>(...names: Name[]): Fields<Name> {
  return fieldsOf('object', names)
}

function fieldsOf<Name extends string>(type: PayloadFieldType, names: Name[]): Fields<Name> {
  // fieldsOf('number', ['limit']) gives { limit: { type: 'number' } }, with a separate rule object
  // for each name. The cast brings back the literal names, which Object.fromEntries widens to
  // string.
  return Object.fromEntries(names.map((name) => [name, { type }])) as Fields<Name>
}

/**
 * Builds new rules and leaves the given ones as they are, since those may be shared with schemas
 * where the field is optional, or already frozen. It marks each field it gets, so optional ones
 * are spread in beside it: in `{ ...required(texts('url')), ...texts('sha256') }` only url has to
 * be present.
 */
function required<Named extends Fields>(fields: Named): Named {
  return Object.fromEntries(Object.entries(fields).map(([name, rule]) => [name, { ...rule, required: true }])) as Named
}
