import {
  AGENT_RUNTIME_COMMAND_NAMES,
  CANCEL_PRODUCT_READ,
  MCP_MANAGEMENT_COMMANDS,
  MCP_SUBSCRIPTION_COMMANDS,
  PRODUCT_READ_COMMANDS,
} from '../../registry/agent-runtime-commands.ts'

export { CANCEL_PRODUCT_READ, MCP_SUBSCRIPTION_COMMANDS, PRODUCT_READ_COMMANDS }

/** Everything that the handler answers. Any other name belongs to the command registry. */
export const AGENT_RUNTIME_DEVICE_COMMANDS = AGENT_RUNTIME_COMMAND_NAMES

/** The same by constant name, such as PRODUCT_SUBMIT_MESSAGE. */
export const COMMANDS = Object.freeze(
  Object.fromEntries(AGENT_RUNTIME_DEVICE_COMMANDS.map((name) => [constantName(name), name])),
) as { readonly [Name in CommandName as ConstantName<Name>]: Name }

export const MCP_COMMANDS = Object.freeze([...MCP_MANAGEMENT_COMMANDS, ...MCP_SUBSCRIPTION_COMMANDS] as const)

/** Start a run or answer a question, for which the agent may need the very tools that are being exchanged. */
export const PROVIDER_GENERATION_SWITCH_BLOCKED_COMMANDS: ReadonlySet<string> = new Set([
  COMMANDS.PRODUCT_SUBMIT_MESSAGE,
  COMMANDS.PRODUCT_EDIT_AND_RESUBMIT_MESSAGE,
  COMMANDS.PRODUCT_RETRY_RUN,
  COMMANDS.PRODUCT_RESPOND_INTERACTION,
  COMMANDS.PRODUCT_CANCEL_INTERACTION,
])

/** Need no device process, so they are answered while it is being exchanged. */
export const PROCESS_GENERATION_SWITCH_ALLOWED_COMMANDS: ReadonlySet<string> = new Set([
  CANCEL_PRODUCT_READ,
  COMMANDS.DEVICE_CANCEL_VAULT_AUTHORIZATION,
  COMMANDS.DEVICE_STATUS,
  COMMANDS.DEVICE_DIAGNOSTICS,
  COMMANDS.PRODUCT_READINESS,
])

type CommandName = (typeof AGENT_RUNTIME_DEVICE_COMMANDS)[number]
type ConstantName<Name extends string> = Uppercase<Name extends `agent_runtime_${infer Rest}` ? Rest : Name>

function constantName(name: string): string {
  return name.replace(/^agent_runtime_/, '').toUpperCase()
}
