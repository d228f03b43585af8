/*
 * Gathers what a panel shows around the result of a tool call. The tool's name and alias decide
 * the template, the label and whether the tool is external, and the source label depends on that
 * last answer. The status comes from the call's view, while the link and the text to copy are read
 * from its arguments and its answer.
 */
import {
  findPluginMcpTool,
  parseNamespacedToolName,
  resolveToolCatalogLabel,
} from '../../features/device-tools/index.ts'
import { textOrEmpty } from '@quillstead/types/untested-values'
import { translate } from '../../shell/text/translate.ts'
import { toolCallStatus } from './call-view.ts'
import { presentationAuthoringLabel } from './families/presentation-authoring.ts'
import { hasToolPresentation } from './presentations.ts'
import { toolTemplate, toolTemplateId } from './templates.ts'
import type { ToolCallView } from './types/calls.ts'
import type { ToolExecutionPanelModel } from './types/results.ts'
import { jsonDisplayText, parseRecordText } from './values/json.ts'
import { joinParts } from './values/formats.ts'
import { printedText } from './values/printed-text.ts'
import { dataRecord } from './values/readers.ts'

/** How long a copied result says so. */
export const COPY_FEEDBACK_MS = 1600

/** What stands around the result of a call. */
export function buildToolExecutionPanelModel(call: ToolCallView): ToolExecutionPanelModel {
  const { name, presentationAlias } = call
  // The alias serves as display name. The label found here gives way to the one for presentation
  // authoring, unless that is empty.
  const { label, iconKind } = resolveToolCatalogLabel({ kind: 'tool', name, displayName: presentationAlias })
  // The error flag turns the status into failed, so a command that completed with exit code 2 is
  // shown as failed. The same word picks the translation, so each status needs a text of its own.
  const status = toolCallStatus(call)
  // A namespaced name makes a tool external even if a presentation is known for it.
  const external = namespacedNameOf(call) !== undefined || !hasToolPresentation(name, presentationAlias)
  return {
    template: toolTemplate(toolTemplateId(name, presentationAlias)),
    toolLabel: presentationAuthoringLabel(call) || label,
    iconKind,
    status,
    statusLabel: translate(`desktop.toolResults.executionStatus.${status}`),
    sourceLabel: toolSourceLabel(call, external),
    primaryUrl: toolPrimaryUrl(call),
    copyText: toolCopyText(call),
    external,
  }
}

/** Where a tool comes from that isn't ours. */
function toolSourceLabel(call: ToolCallView, external: boolean): string {
  if (!external) return ''
  // A name without a namespace leaves all three parts without a value from the call, and the
  // general label of T13 stands in.
  const { namespace, provider = '', tool = '' } = namespacedNameOf(call) ?? {}
  if (!namespace) return translate('desktop.toolResults.templates.T13.label')
  // Only the mcp namespace is looked up among the plugins. If a plugin owns the tool, its display
  // name is shown instead of the provider.
  const plugin = namespace === 'mcp' ? findPluginMcpTool(provider, tool) : undefined
  if (plugin) return joinParts('Plugin', plugin.pluginDisplayName)
  return joinParts(namespace === 'mcp' ? 'MCP' : 'Plugin', provider)
}

/** The page that the call is about. */
export function toolPrimaryUrl({ arguments: args, result, resultText }: ToolCallView): string {
  const answer = parseRecordText(result ?? resultText)
  const data = dataRecord(answer)
  // The order is the preference: what the call asked for, then the top of the answer, then its
  // data.
  const candidates = [args?.url, args?.href, args?.link, answer?.url, answer?.link, data?.url, data?.link]
  // A candidate that isn't an http or https address is skipped and the search goes on, so a
  // relative url in the arguments doesn't hide a full one in the answer.
  return candidates.map(textOrEmpty).find((url) => /^https?:\/\//i.test(url)) ?? ''
}

/** The whole answer, as it came. */
export function toolCopyText({ result, resultText, summary = '' }: ToolCallView): string {
  // The text goes before the structured result here, the other way round than for the address.
  // Blank text counts as none, and the summary is the last resort.
  const text = resultText?.trim() || jsonDisplayText(result) || summary.trim()
  return printedText(text)
}

/**
 * The alias is parsed only when the name itself has no namespace.
 */
function namespacedNameOf({ name, presentationAlias }: ToolCallView) {
  return parseNamespacedToolName(name) ?? parseNamespacedToolName(presentationAlias)
}
