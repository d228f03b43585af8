/** What others take of the device's tools. */
export { capabilityToolEntries } from './labels/capability-tools.ts'
export type { ToolCatalogLabel, ToolIconKind, ToolTone } from './labels/label-types.ts'
