/** The schema of every product record that the page makes. */
export const PRODUCT_AGENT_SCHEMA_VERSION = 'quillstead.product.agent.v1' as const
/** Older records have these, and are read as the current ones. */
export const LEGACY_PRODUCT_AGENT_SCHEMA_VERSION = 'tavel.product.agent.v1'
export const PRODUCT_SKILL_CATALOG_SCHEMA_VERSION = 'quillstead.product.skill-catalog.v1'
export const LEGACY_PRODUCT_SKILL_CATALOG_SCHEMA_VERSION = 'tavel.product.skill-catalog.v1'
