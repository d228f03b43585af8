/*
 * Turns raw names of tools, toolsets, skills and stream events into a label with a text, an icon
 * and a tone. A descriptor passes through ever looser steps, and the first hit wins: a namespaced
 * name from elsewhere, the table of tools, the tables of toolsets and skills, and last the name
 * itself made readable. The first two steps are for tools alone. The texts of a table entry are
 * read from the catalogs under its first key. Stream events have a lookup of their own, without a
 * fallback.
 */
import { hasText, translate, translateValue } from '../../../shell/text/translate.ts'
import { findPluginMcpTool } from '../plug-ins/plugin-tools.ts'
import type { ToolCatalogEntry, ToolCatalogLabel, ToolIconKind } from './label-types.ts'
import { skillLabelEntries } from './skill-labels.ts'
import { streamEventLabelEntries } from './stream-event-labels.ts'
import { findToolLabelEntry } from './tool-label-table.ts'
import { normalizeCatalogToolKey, parseNamespacedToolName, readableToolName } from './tool-names.ts'
import { toolsetLabelEntries } from './toolset-labels.ts'

/** What is known of something that needs a name. */
export interface ToolCatalogDescriptor {
  readonly kind: 'tool' | 'toolset' | 'skill'
  readonly name?: string
  readonly displayName?: string
  readonly description?: string
  readonly category?: string
  /** The tools in it. */
  readonly tools?: readonly string[]
}

/** A short name in the user's language, with a picture and a tone. */
export function resolveToolCatalogLabel(descriptor: ToolCatalogDescriptor): ToolCatalogLabel {
  const { kind } = descriptor
  const name = descriptor.name?.trim() ?? ''
  const display = descriptor.displayName?.trim() ?? ''
  const description = descriptor.description?.trim() ?? ''

  if (kind === 'tool') {
    const external = externalToolLabel(name, display, description)
    if (external) return external
    const entry = findToolLabelEntry(name)
    // The key comes from the name as asked for, not from the entry. A description in the
    // descriptor is ignored here, unlike in the steps before and after.
    if (entry) return { key: normalizeCatalogToolKey(name), ...shownEntry('tools', entry) }
  }

  // A tool that its own table doesn't know gets here too and is looked up among the toolsets.
  const found = findInKindTables(descriptor, name, display)
  if (found) {
    const shown = shownEntry(found.group, found.entry)
    // Without a name the key is the entry's first one, so every entry needs at least one key. A
    // toolset takes its description from the catalog even if the descriptor has one.
    return {
      ...shown,
      key: normalizeCatalogToolKey(name || found.entry.keys[0]!),
      description: kind === 'toolset' ? shown.description : description || shown.description,
    }
  }
  return {
    key: normalizeCatalogToolKey(name || display),
    label: readableToolName(display || name) || translate(`desktop.toolNames.fallbacks.${kind}`),
    description,
    iconKind: FALLBACK_ICONS[kind],
    tone: kind === 'toolset' ? 'cyan' : 'slate',
  }
}

export function describeToolName(name: string): ToolCatalogLabel {
  return resolveToolCatalogLabel({ kind: 'tool', name })
}

/** A call may know its tool by two names. */
export function describeToolCall(call: {
  readonly name: string
  readonly presentationAlias?: string
}): ToolCatalogLabel {
  return resolveToolCatalogLabel({ kind: 'tool', name: call.name, displayName: call.presentationAlias })
}

/** Whether the tool is one of ours or of a built-in plug-in, so that its results are known to make sense. */
export function hasCatalogedTool(name: string): boolean {
  const external = parseNamespacedToolName(name)
  // A namespaced name is never looked up in the table of tools, and one that starts with
  // "plugin__" is never known.
  if (external) return external.namespace === 'mcp' && !!findPluginMcpTool(external.provider, external.tool)
  return findToolLabelEntry(name) !== undefined
}

/** For what an agent streams, such as "tool.start". Nothing for an unknown kind. */
export function describeStreamEvent(kind: string): ToolCatalogLabel | undefined {
  const key = normalizeCatalogToolKey(kind)
  // Exact keys of all entries go before keywords. A keyword has to equal the whole normalized
  // kind, so "tool.start" is found only by "tool_start".
  const entry =
    findByKey(streamEventLabelEntries, key) ?? streamEventLabelEntries.find((one) => one.keywords?.includes(key))
  return entry && { key, ...shownEntry('events', entry) }
}

type TextGroup = 'tools' | 'toolsets' | 'skills' | 'events'

interface KindTable {
  group: TextGroup
  entries: readonly ToolCatalogEntry[]
}

const FALLBACK_ICONS: Record<ToolCatalogDescriptor['kind'], ToolIconKind> = {
  tool: 'tool',
  toolset: 'package',
  skill: 'plugin',
}

const TOOLSETS: KindTable = { group: 'toolsets', entries: toolsetLabelEntries }
const SKILLS: KindTable = { group: 'skills', entries: skillLabelEntries }

function externalToolLabel(name: string, display: string, description: string): ToolCatalogLabel | undefined {
  const external = parseNamespacedToolName(name) ?? parseNamespacedToolName(display)
  if (!external) return undefined
  const { namespace, provider, tool } = external
  // "mcp__quillstead-figma-desktop__get_metadata" finds the Figma plug-in's own text, while
  // "mcp__figma__get_metadata" names no server of a plug-in and becomes "Get metadata" with the
  // external icon.
  const owned = namespace === 'mcp' ? findPluginMcpTool(provider, tool) : undefined
  const origin = translate(`desktop.toolNames.external.${namespace}`, { provider: readableToolName(provider) })
  return {
    key: normalizeCatalogToolKey(name),
    label: owned?.displayName ?? readableToolName(tool),
    description: description || owned?.description || origin,
    iconKind: owned ? 'plugin' : 'external',
    tone: 'cyan',
  }
}

/** By its name, else by its display name, else by a word in what is said of it. */
function findInKindTables(descriptor: ToolCatalogDescriptor, name: string, display: string) {
  const { kind, description, category, tools = [] } = descriptor
  // Whole descriptions of skills mention too many other things.
  const spoken = kind === 'skill' ? [name, display] : [name, display, description, category, ...tools]
  // The space in front lets a keyword match only from the start of a word: "web" is found in
  // "web_search" and "website", but not in "cobweb". A keyword needs a letter or digit, or it
  // would match every text.
  const words = ` ${wordsOf(spoken.filter(Boolean).join(' '))}`
  const searches: Array<(entries: readonly ToolCatalogEntry[]) => ToolCatalogEntry | undefined> = [
    (entries) => findByKey(entries, normalizeCatalogToolKey(name)),
    (entries) => findByKey(entries, normalizeCatalogToolKey(display)),
    (entries) => entries.find(({ keywords }) => keywords?.some((keyword) => words.includes(` ${wordsOf(keyword)}`))),
  ]
  // The search is the outer loop, so for a skill an exact key among the toolsets beats a mere
  // keyword among the skills.
  for (const search of searches) {
    for (const { group, entries } of kind === 'skill' ? [SKILLS, TOOLSETS] : [TOOLSETS]) {
      const entry = search(entries)
      if (entry) return { group, entry }
    }
  }
  return undefined
}

function findByKey(entries: readonly ToolCatalogEntry[], key: string): ToolCatalogEntry | undefined {
  // An empty key finds nothing, so a missing name or display name just leads to the next search.
  return key ? entries.find(({ keys }) => keys.some((one) => normalizeCatalogToolKey(one) === key)) : undefined
}

function wordsOf(text: string): string {
  return normalizeCatalogToolKey(text).replaceAll('_', ' ').trim()
}

/** Its texts stand in the catalogs. What says no more than the name has no description there. */
function shownEntry(group: TextGroup, { keys, iconKind, tone }: ToolCatalogEntry): Omit<ToolCatalogLabel, 'key'> {
  const texts = `desktop.toolNames.${group}` as const
  // Only the first key leads to the texts. Putting another key first makes the entry read other
  // texts.
  const name = normalizeCatalogToolKey(keys[0]!)
  const label = translateValue(texts, [name, 'label'], undefined, name)
  const isDescribed = hasText(texts, [name, 'description'])
  return { label, description: isDescribed ? translateValue(texts, [name, 'description']) : label, iconKind, tone }
}
