/**
 * What the agent on this device can do in a conversation, besides answering. "task.discover" joins when the device can
 * do it.
 */
export const DIRECT_CONVERSATION_CAPABILITIES: readonly string[] = [
  'goal.manage',
  'device.browser.observe',
  'device.browser.act',
  'device.terminal.session.open',
]

/** What every agent can do. */
export const AGENT_CAPABILITIES: readonly string[] = ['message.send', 'chat', ...DIRECT_CONVERSATION_CAPABILITIES]
