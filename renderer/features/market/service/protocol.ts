/** The schemas that only the market needs: importing skills, and the capabilities that extensions bring. */
export * from '@quillstead/agent-protocol/capability_services'
export * from '@quillstead/agent-protocol/context_transport'
export * from '@quillstead/agent-protocol/media_transfer'
export * from '@quillstead/agent-protocol/skill_product_services'
