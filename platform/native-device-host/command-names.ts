/** Names of the commands that this library answers. Imports nothing, so that registries can list them cheaply. */

export const PRODUCT_SURFACE_COMMANDS = Object.freeze({
  PUBLISH: 'agent_runtime_product_surface_publish',
  CLEAR: 'agent_runtime_product_surface_clear',
  GET: 'agent_runtime_product_surface_get',
  ENSURE: 'agent_runtime_product_surface_ensure_browser',
})

export const PRODUCT_CAPABILITY_SELECTION_COMMANDS = Object.freeze({
  SET: 'agent_runtime_product_capability_selection_set',
  GET: 'agent_runtime_product_capability_selection_get',
})

export const BROWSER_USE_COMMANDS = Object.freeze([
  'browser_use_get_status',
  'browser_use_list_sessions',
  'browser_use_create_session',
  'browser_use_close_session',
  'browser_use_restore_session',
  'browser_use_suspend_session',
  'browser_use_touch_session',
  'browser_use_prune_sessions',
  'browser_use_clear_data',
  'browser_use_create_tab',
  'browser_use_activate_tab',
  'browser_use_close_tab',
  'browser_use_navigate',
  'browser_use_go_back',
  'browser_use_go_forward',
  'browser_use_stop_loading',
  'browser_use_attach_panel',
  'browser_use_update_panel_bounds',
  'browser_use_detach_panel',
  'browser_use_cleanup_surfaces',
  'browser_use_action_embedded',
  'browser_use_observe_embedded',
] as const)

export const HOSTED_DEVICE_RESOURCE_COMMANDS = Object.freeze(['hosted_device_resource_pick'] as const)

export const DEVICE_TOOL_PROVIDER_COMMANDS = Object.freeze([
  'device_tool_provider_status',
  'device_tool_provider_set_state',
  'device_tool_provider_update',
  'device_tool_provider_configuration',
  'device_tool_provider_configure',
  'device_tool_provider_auth_logout',
] as const)
