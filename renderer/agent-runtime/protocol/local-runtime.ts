/** The schemas of what the agent runtime keeps besides conversations. */
export * from '@quillstead/agent-protocol/evolution_services'
export * from '@quillstead/agent-protocol/local_runtime'
export * from '@quillstead/agent-protocol/standing_goal'
