import { AGENT_RUNTIME_COMMAND_NAMES, CANCEL_PRODUCT_READ } from '../../registry/agent-runtime-commands.ts'

export { CANCEL_PRODUCT_READ }

/** Everything that the handler answers. Any other name belongs to the command registry. */
export const AGENT_RUNTIME_DEVICE_COMMANDS = AGENT_RUNTIME_COMMAND_NAMES

/** Start a run or answer a question, for which the agent may need the very tools that are being exchanged. */
export const PROVIDER_GENERATION_SWITCH_BLOCKED_COMMANDS: ReadonlySet<string> = new Set([
  'agent_runtime_product_submit_message',
  'agent_runtime_product_edit_and_resubmit_message',
  'agent_runtime_product_retry_run',
  'agent_runtime_product_respond_interaction',
  'agent_runtime_product_cancel_interaction',
])

/** Need no device process, so they are answered while it is being exchanged. */
export const PROCESS_GENERATION_SWITCH_ALLOWED_COMMANDS: ReadonlySet<string> = new Set([
  CANCEL_PRODUCT_READ,
  'agent_runtime_device_cancel_vault_authorization',
  'agent_runtime_device_status',
  'agent_runtime_device_diagnostics',
  'agent_runtime_product_readiness',
])
