/*
 * Finds the template that a tool belongs to, and the translated labels of a template. The known
 * presentation, a namespaced name, the catalog's icon and the words in the name are asked in turn,
 * and the first answer counts. T13 remains when none of them fits.
 */
import {
  parseNamespacedToolName,
  resolveToolCatalogLabel,
  type ToolIconKind,
} from '../../features/device-tools/index.ts'
import { translate } from '../../shell/text/translate.ts'
import { resolveToolPresentation } from './presentations.ts'
import type { ToolTemplateId } from './types/calls.ts'
import type { ToolTemplate } from './types/results.ts'
import { toolNameKey } from './values/names.ts'

export function toolTemplate(id: ToolTemplateId): ToolTemplate {
  return {
    id,
    label: translate(`desktop.toolResults.templates.${id}.label`),
    resultLabel: translate(`desktop.toolResults.templates.${id}.result`),
  }
}

/** To which family a tool belongs: as we know it, else by its picture, else by its name. */
export function toolTemplateId(name: string, presentationAlias?: string): ToolTemplateId {
  const known = resolveToolPresentation(name, presentationAlias)?.templateId
  if (known) return known
  // Has to come before icon and words, or a namespaced tool with "search" in its name could end up
  // in T04.
  if (parseNamespacedToolName(name) || parseNamespacedToolName(presentationAlias)) return 'T13'
  const { iconKind } = resolveToolCatalogLabel({ kind: 'tool', name, displayName: presentationAlias })
  // The alias is looked at only when the name yields an empty key.
  return templateForIconKind(iconKind) ?? templateForToolName(toolNameKey(name) || toolNameKey(presentationAlias))
}

function templateForIconKind(iconKind: ToolIconKind): ToolTemplateId | undefined {
  return ICON_TEMPLATES.get(iconKind)
}

export function templateForToolName(name: string): ToolTemplateId {
  // Repeated here for callers that don't come through toolTemplateId.
  if (parseNamespacedToolName(name)) return 'T13'
  // Order matters, as a name can fit several patterns: "image_search" is T04 because searching
  // stands before images, and "browser_search" is T05.
  return NAME_TEMPLATES.find(([words]) => words.test(name))?.[1] ?? 'T13'
}

/**
 * Written by template and turned round into a map by icon. An icon belongs in one row only, since
 * a later pair replaces an earlier one. Icons in no row, such as 'skill', leave the choice to the
 * tool's name.
 */
const ICON_TEMPLATES: ReadonlyMap<ToolIconKind, ToolTemplateId> = new Map(
  (
    [
      ['T01', ['terminal', 'code']],
      ['T02', ['file', 'note']],
      ['T03', ['file-edit', 'write']],
      ['T04', ['search', 'web', 'product']],
      ['T05', ['browser']],
      ['T06', ['computer', 'vision']],
      ['T07', ['audio', 'image', 'music', 'presentation', 'video']],
      ['T08', ['database', 'memory', 'plugin']],
      ['T09', ['board', 'calendar', 'time']],
      ['T10', ['users', 'workflow']],
      ['T12', ['home', 'mail', 'message', 'question', 'shield']],
    ] as const
  ).flatMap(([template, kinds]) => kinds.map((kind) => [kind, template])),
)

/** The first one that fits decides. */
const NAME_TEMPLATES: ReadonlyArray<[RegExp, ToolTemplateId]> = [
  [/^browser_/, 'T05'],
  [/computer|vision/, 'T06'],
  [/search|fetch|extract/, 'T04'],
  [/image|video|audio/, 'T07'],
  [/memory|skill/, 'T08'],
  [/task|todo|schedule/, 'T09'],
  [/agent|delegate/, 'T10'],
]
