/**
 * What the agent on this device can do in a conversation, besides answering. A name joins when the device can do it:
 * "goal.manage", "task.discover", "device.browser.observe", "device.browser.act", "device.terminal.session.open".
 */
export const DIRECT_CONVERSATION_CAPABILITIES: readonly string[] = ['goal.manage', 'device.terminal.session.open']

/** What every agent can do. */
export const AGENT_CAPABILITIES: readonly string[] = ['message.send', 'chat', ...DIRECT_CONVERSATION_CAPABILITIES]
