/**
 * Every command of the agent runtime handler by family, and the sets by which the bridge ties commands to the page
 * that sent them. The handler builds its catalog over these lists.
 */
import {
  PRODUCT_CAPABILITY_SELECTION_COMMANDS,
  PRODUCT_SURFACE_COMMANDS,
} from '@quillstead/native-device-host/command-names'
import { PRODUCT_CALLS } from '@quillstead/types/product-calls'

/**
 * Both names reach the catalog by way of the lists below: this one is spread into
 * `AGENT_RUNTIME_RELEASE_ON_SENDER_DESTROY_COMMANDS`, that into
 * `AGENT_RUNTIME_SENDER_SCOPED_COMMANDS`, and that into `AGENT_RUNTIME_DEVICE_COMMANDS`. A name
 * added here is therefore tied to its page and answered by the handler without a further edit.
 */
export const VAULT_CONSENT_COMMANDS = names(
  'agent_runtime_device_authorize_vault',
  'agent_runtime_device_cancel_vault_authorization',
)

/** Reads that a page may cancel. */
export const PRODUCT_READ_COMMANDS = names(
  'agent_runtime_product_read_content',
  'agent_runtime_product_get_conversation',
  'agent_runtime_product_get_projection',
  'agent_runtime_product_get_projection_window',
  'agent_runtime_product_get_read_bootstrap',
  'agent_runtime_product_list_files',
  'agent_runtime_product_inspect_file',
  'agent_runtime_product_read_file',
  'agent_runtime_product_open_file',
  'agent_runtime_product_read_file_content',
  'agent_runtime_product_list_records',
)

/**
 * A bare string and not a list, so the release list takes it as one element and without a spread.
 * It stays out of `PRODUCT_READ_COMMANDS` because that list holds what can be cancelled, and the
 * cancel itself is not such a read.
 */
export const CANCEL_PRODUCT_READ = 'agent_runtime_product_cancel_read'

/**
 * `AGENT_RUNTIME_GIVING_BACK` pairs the watch with the unwatch by `subscriptionId`. That map
 * spells the names out again and is typed by plain strings, so a rename here must be repeated
 * there by hand.
 */
export const MCP_SUBSCRIPTION_COMMANDS = names(
  'agent_runtime_mcp_watch',
  'agent_runtime_mcp_activate_watch',
  'agent_runtime_mcp_unwatch',
)

/**
 * Only the prepare command has an entry in `AGENT_RUNTIME_GIVING_BACK`: its answer carries a
 * `handle`, which the release command takes back. The source and part reads have no entry there.
 */
export const ARTIFACT_PUBLICATION_COMMANDS = names(
  'agent_runtime_product_get_artifact_publication_source',
  'agent_runtime_product_prepare_artifact_publication',
  'agent_runtime_product_read_artifact_publication_part',
  'agent_runtime_product_release_artifact_publication',
)

/**
 * Two things are opened here, each with its own handle: a client by `connectionHandle` and an
 * export by `exportHandle`. In `AGENT_RUNTIME_GIVING_BACK` the export is given back by abort and
 * not by commit. The receive command is also listed in `AGENT_RUNTIME_WAITING_COMMANDS`.
 */
export const HOSTED_CLIENT_COMMANDS = names(
  'agent_runtime_hosted_client_open',
  'agent_runtime_hosted_client_status',
  'agent_runtime_hosted_edit_reveal',
  'agent_runtime_hosted_client_execute',
  'agent_runtime_hosted_client_receive',
  'agent_runtime_hosted_client_close',
  'agent_runtime_hosted_export_open',
  'agent_runtime_hosted_export_write',
  'agent_runtime_hosted_export_commit',
  'agent_runtime_hosted_export_abort',
)

/**
 * The two catalog subscriptions, plain and `_v2`, are separate commands, and each has its own
 * entry in `AGENT_RUNTIME_GIVING_BACK`. A further subscribe command needs an entry there too, or a
 * lookup by its name finds nothing.
 */
export const AGENT_RUNTIME_SUBSCRIPTION_COMMANDS = names(
  'agent_runtime_product_subscribe_records',
  'agent_runtime_product_activate_records_subscription',
  'agent_runtime_product_unsubscribe_records',
  'agent_runtime_product_subscribe_conversation_catalog',
  'agent_runtime_product_subscribe_conversation_catalog_v2',
  'agent_runtime_product_activate_conversation_catalog_subscription',
  'agent_runtime_product_unsubscribe_conversation_catalog',
)

/** Terminal sessions outlive the page that opened them. */
export const AGENT_RUNTIME_TERMINAL_COMMANDS = names(
  'agent_runtime_terminal_session_open',
  'agent_runtime_terminal_session_list',
  'agent_runtime_terminal_session_select',
  'agent_runtime_terminal_session_read',
  'agent_runtime_terminal_session_write',
  'agent_runtime_terminal_session_resize',
  'agent_runtime_terminal_session_close',
)

/**
 * These three are tied to the sending page, while the `GET` and `ENSURE` names from the same
 * constants stand in `DEVICE_SURFACE_COMMANDS` and are not. Moving a name between the two lists
 * keeps it in the catalog but changes whether it is released with the page.
 */
export const AGENT_RUNTIME_PRODUCT_SURFACE_COMMANDS = names(
  PRODUCT_SURFACE_COMMANDS.PUBLISH,
  PRODUCT_SURFACE_COMMANDS.CLEAR,
  PRODUCT_CAPABILITY_SELECTION_COMMANDS.SET,
)

/** These carry the page's id inside their `request`. */
export const BROWSER_SURFACE_HOST_COMMANDS = names(
  'browser_use_attach_panel',
  'browser_use_update_panel_bounds',
  'browser_use_detach_panel',
  'browser_use_cleanup_surfaces',
)

/** What a page holds through these ends with the page. */
export const AGENT_RUNTIME_RELEASE_ON_SENDER_DESTROY_COMMANDS = names(
  ...VAULT_CONSENT_COMMANDS,
  ...PRODUCT_READ_COMMANDS,
  CANCEL_PRODUCT_READ,
  ...MCP_SUBSCRIPTION_COMMANDS,
  ...ARTIFACT_PUBLICATION_COMMANDS,
  ...HOSTED_CLIENT_COMMANDS,
  ...AGENT_RUNTIME_SUBSCRIPTION_COMMANDS,
  ...AGENT_RUNTIME_PRODUCT_SURFACE_COMMANDS,
)

/** How a page gives back what it has taken: by the command that ends it, with what the other one has answered. */
export const AGENT_RUNTIME_GIVING_BACK: ReadonlyMap<string, { command: string; handle: string }> = new Map([
  ...[
    'agent_runtime_product_subscribe_records',
    'agent_runtime_product_subscribe_conversation_catalog',
    'agent_runtime_product_subscribe_conversation_catalog_v2',
  ].map((name) => [name, { command: 'agent_runtime_product_unsubscribe_records', handle: 'subscriptionId' }] as const),
  ['agent_runtime_mcp_watch', { command: 'agent_runtime_mcp_unwatch', handle: 'subscriptionId' }],
  ['agent_runtime_hosted_client_open', { command: 'agent_runtime_hosted_client_close', handle: 'connectionHandle' }],
  ['agent_runtime_hosted_export_open', { command: 'agent_runtime_hosted_export_abort', handle: 'exportHandle' }],
  [
    'agent_runtime_product_prepare_artifact_publication',
    { command: 'agent_runtime_product_release_artifact_publication', handle: 'handle' },
  ],
])

/** They answer when something comes, and are no slower for that. */
export const AGENT_RUNTIME_WAITING_COMMANDS: ReadonlySet<string> = new Set(['agent_runtime_hosted_client_receive'])

/** Commands whose payload carries the sending page's id. */
export const AGENT_RUNTIME_SENDER_SCOPED_COMMANDS = names(
  ...AGENT_RUNTIME_RELEASE_ON_SENDER_DESTROY_COMMANDS,
  ...AGENT_RUNTIME_TERMINAL_COMMANDS,
)

/**
 * This list and the private ones after it are spread into the catalog alone, so their commands are
 * neither sender-scoped nor released with a page. `agent_runtime_product_readiness` belongs here
 * in spite of its `product` prefix: the list decides the family, not the name.
 */
const DEVICE_LIFECYCLE_COMMANDS = names(
  'agent_runtime_device_start',
  'agent_runtime_device_status',
  'agent_runtime_device_stop',
  'agent_runtime_device_retire',
  'agent_runtime_device_detach',
  'agent_runtime_device_diagnostics',
  'agent_runtime_product_readiness',
)

/**
 * The keys of `PRODUCT_CALLS` are themselves the command names, so a call added there enters the
 * catalog when this module loads. `Object.keys` is typed as `string[]`; the cast brings the key
 * union back, so that `names` can keep the literal types.
 */
const PRODUCT_PORT_COMMANDS = names(
  'agent_runtime_product_project_directory',
  ...(Object.keys(PRODUCT_CALLS) as (keyof typeof PRODUCT_CALLS)[]),
)

/**
 * Unlike the publication commands above, these have no handle to give back and no tie to a page. A
 * command that hands out something to be released belongs in the other list.
 */
const ARTIFACT_FILE_COMMANDS = names(
  'agent_runtime_product_materialize_artifact',
  'agent_runtime_product_list_artifact_open_methods',
  'agent_runtime_product_open_artifact',
  'agent_runtime_product_reveal_artifact',
  'agent_runtime_product_export_artifact',
)

/** Sent by the agent device over the backend bridge. Pages ask for the capability selection only. */
const DEVICE_SURFACE_COMMANDS = names(
  PRODUCT_SURFACE_COMMANDS.GET,
  PRODUCT_SURFACE_COMMANDS.ENSURE,
  PRODUCT_CAPABILITY_SELECTION_COMMANDS.GET,
)

/**
 * The `agent_runtime_hosted_` prefix is shared with `HOSTED_CLIENT_COMMANDS`, whose commands end
 * with their page while these do not. A test by prefix could not tell the two apart.
 */
const HOSTED_SERVICE_COMMANDS = names(
  'agent_runtime_channel_binding_create',
  'agent_runtime_hosted_status',
  'agent_runtime_hosted_configure',
  'agent_runtime_hosted_sharing',
  'agent_runtime_local_replica_maintenance',
)

/**
 * Preview commands stand beside those for skills and are treated alike: neither kind is in a
 * sender-scoped list, so by these lists a preview is not released when a page goes away.
 */
const SKILL_COMMANDS = names(
  'agent_runtime_skill_list',
  'agent_runtime_skill_inspect',
  'agent_runtime_skill_inspect_presentation',
  'agent_runtime_skill_list_resources',
  'agent_runtime_skill_read_resource',
  'agent_runtime_skill_import_archive',
  'agent_runtime_skill_set_availability',
  'agent_runtime_skill_preview_create',
  'agent_runtime_skill_preview_get',
  'agent_runtime_skill_preview_list',
  'agent_runtime_skill_preview_update',
  'agent_runtime_skill_preview_inspect',
  'agent_runtime_skill_preview_read_resource',
  'agent_runtime_skill_preview_save',
  'agent_runtime_skill_preview_install',
  'agent_runtime_skill_preview_archive',
)

/**
 * Compare these by whole name. `agent_runtime_evolution_checkout_agent_memory` is also the
 * beginning of `agent_runtime_evolution_checkout_agent_memory_workspace`, so a match by prefix
 * would take one command for the other.
 */
const EVOLUTION_COMMANDS = names(
  'agent_runtime_evolution_inspect_agent',
  'agent_runtime_evolution_checkout_agent_memory_workspace',
  'agent_runtime_evolution_save_agent_memory_workspace',
  'agent_runtime_evolution_checkout_agent_memory',
  'agent_runtime_evolution_save_agent_memory_draft',
  'agent_runtime_evolution_submit_agent_memory_draft_batch',
  'agent_runtime_evolution_list_agent_memory_draft_batches',
  'agent_runtime_evolution_review_agent_memory_draft_batch',
  'agent_runtime_evolution_confirm_agent_memory_draft_batch',
  'agent_runtime_evolution_revoke_agent_memory',
  'agent_runtime_evolution_permanently_forget_agent_memory',
  'agent_runtime_evolution_get_agent_memory_erasure',
  'agent_runtime_evolution_list_agent_instincts',
  'agent_runtime_evolution_set_agent_instinct_lifecycle',
  'agent_runtime_evolution_approve_proposal',
  'agent_runtime_evolution_reject_proposal',
  'agent_runtime_evolution_get_growth_profile',
  'agent_runtime_evolution_save_growth_profile',
  'agent_runtime_evolution_request_dream',
  'agent_runtime_evolution_list_dream_requests',
  'agent_runtime_evolution_list_dream_models',
)

/**
 * Not exported, so code outside sees these names only as part of `AGENT_RUNTIME_DEVICE_COMMANDS`.
 */
const AUTOMATION_COMMANDS = names(
  'agent_runtime_automation_list',
  'agent_runtime_automation_get',
  'agent_runtime_automation_create',
  'agent_runtime_automation_replace',
  'agent_runtime_automation_change_status',
  'agent_runtime_automation_delete',
  'agent_runtime_automation_enqueue_now',
)

/**
 * Kept apart from the automation list although the verbs are nearly the same; the confirmation of
 * completion exists for goals alone.
 */
const STANDING_GOAL_COMMANDS = names(
  'agent_runtime_standing_goal_list',
  'agent_runtime_standing_goal_get',
  'agent_runtime_standing_goal_create',
  'agent_runtime_standing_goal_replace',
  'agent_runtime_standing_goal_change_status',
  'agent_runtime_standing_goal_confirm_completion',
  'agent_runtime_standing_goal_delete',
)

/**
 * The watch commands share this prefix but must stay in `MCP_SUBSCRIPTION_COMMANDS`: listed here,
 * they would still be in the catalog but would no longer be tied to their page.
 */
const MCP_MANAGEMENT_COMMANDS = names(
  'agent_runtime_mcp_list',
  'agent_runtime_mcp_read_component',
  'agent_runtime_mcp_materialize_component',
  'agent_runtime_mcp_create',
  'agent_runtime_mcp_set_enabled',
  'agent_runtime_mcp_set_tools',
  'agent_runtime_mcp_set_credentials',
  'agent_runtime_mcp_remove',
  'agent_runtime_mcp_probe',
  'agent_runtime_mcp_inspect',
  'agent_runtime_mcp_update_tool_access',
)

/** Everything that the handler answers, each once. Any other name belongs to the command registry. */
export const AGENT_RUNTIME_DEVICE_COMMANDS = names(
  ...AGENT_RUNTIME_SENDER_SCOPED_COMMANDS,
  ...DEVICE_LIFECYCLE_COMMANDS,
  ...PRODUCT_PORT_COMMANDS,
  ...ARTIFACT_FILE_COMMANDS,
  ...DEVICE_SURFACE_COMMANDS,
  ...HOSTED_SERVICE_COMMANDS,
  ...SKILL_COMMANDS,
  ...EVOLUTION_COMMANDS,
  ...AUTOMATION_COMMANDS,
  ...STANDING_GOAL_COMMANDS,
  ...MCP_MANAGEMENT_COMMANDS,
)

/**
 * The `const` type parameter keeps each name as a literal type, so a list is typed by its exact
 * names and not as `string[]`. It has to be a function declaration: those are hoisted, and the
 * lists above call it while the module loads. Duplicates are not removed, so a name in two lists
 * would appear twice in a list that spreads both.
 */
function names<const T extends string>(...list: T[]): readonly T[] {
  // The rest array is new for each call, so freezing it leaves the lists that were spread into it
  // untouched.
  return Object.freeze(list)
}
