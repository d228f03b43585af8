import { capabilityToolEntries } from '../../features/device-tools/index.ts'
import { TOOL_GROUPS } from './presentation-table.ts'
import type { ToolCallView, ToolPresentation } from './types/calls.ts'
import { toolNameKey } from './values/names.ts'

/** All tools whose presentation is known. Any other shows its results in a general way. */
export const TOOL_PRESENTATIONS: readonly ToolPresentation[] = [
  ...capabilityToolEntries.map(({ key, wire, template, attention }): ToolPresentation => ({
    canonicalKey: key,
    ...(wire && { wireName: wire }),
    templateId: template,
    timelineMode: attention ? 'attention' : 'status',
  })),
  ...TOOL_GROUPS.flatMap(({ tools, ...presentation }) =>
    Object.entries(tools).map(([canonicalKey, wireName]): ToolPresentation => ({
      canonicalKey,
      ...(wireName && { wireName }),
      ...presentation,
    })),
  ),
]

const byKey = new Map(TOOL_PRESENTATIONS.map((entry) => [entry.canonicalKey, entry]))
// Tools of one name are versions of the same and presented alike.
const byWireName = new Map(TOOL_PRESENTATIONS.map((entry) => [entry.wireName, entry]))

/** Takes the names as they are: no version of a tool stands in for another. */
export function resolveToolPresentation(name: string, presentationAlias?: string): ToolPresentation | undefined {
  return find(name) ?? find(presentationAlias)
}

export function hasToolPresentation(name: string, presentationAlias?: string): boolean {
  return resolveToolPresentation(name, presentationAlias) !== undefined
}

/** How a model calls the tool, when that is known. Results are told apart by it, whichever version gave them. */
export function toolWireName({ name, presentationAlias }: Pick<ToolCallView, 'name' | 'presentationAlias'>): string {
  return resolveToolPresentation(name, presentationAlias)?.wireName ?? name
}

/** The same in the form by which tools are compared: "Read-File" is "read_file". */
export function toolKey(call: Pick<ToolCallView, 'name' | 'presentationAlias'>): string {
  return toolNameKey(toolWireName(call))
}

function find(name: string | undefined): ToolPresentation | undefined {
  return name ? (byKey.get(name) ?? byWireName.get(name)) : undefined
}
