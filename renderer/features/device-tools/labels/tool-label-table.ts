/*
 * Joins the agent's own tools and the rows of the other table into one list of entries, and finds
 * an entry by any of its names.
 */
import { capabilityToolEntries } from './capability-tools.ts'
import type { ToolCatalogEntry } from './label-types.ts'
import { TOOL_LABEL_ROWS } from './tool-label-rows.ts'
import { normalizeCatalogToolKey } from './tool-names.ts'

/** Every tool that the agent and the device have, by all its names. */
export const toolLabelEntries: readonly ToolCatalogEntry[] = [
  ...capabilityToolEntries.map(({ key, wire, capability, icon }): ToolCatalogEntry => ({
    keys: [wire ?? key, key, capability ?? key],
    iconKind: icon,
    tone: 'emerald',
  })),
  ...TOOL_LABEL_ROWS.map(([name, iconKind, tone, ...aliases]): ToolCatalogEntry => ({
    keys: [name, ...aliases],
    iconKind,
    tone,
  })),
]

/**
 * Names are normalized here and in the lookup alike, or they wouldn't meet. If two rows shared
 * one, the later would win.
 */
const byKey = new Map(
  toolLabelEntries.flatMap((entry) => entry.keys.map((key) => [normalizeCatalogToolKey(key), entry] as const)),
)

export function findToolLabelEntry(name: string): ToolCatalogEntry | undefined {
  return byKey.get(normalizeCatalogToolKey(name))
}
