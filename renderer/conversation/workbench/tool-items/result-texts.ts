/*
 * Puts the words for tool results together: a text that comes with the data goes first, and a
 * translated key steps in where there is none.
 */
import { translate, translateValue } from '../../../shell/text/translate.ts'
import type {
  BlockTitle,
  KeyValueRow,
  ToolResultTextKey,
} from '../../../workbench-surfaces/tool-results/types/blocks.ts'

export function resultText(key: ToolResultTextKey): string {
  return translate(`desktop.chat.timeline.toolResult.${key}`)
}

export function rowLabel({ label, labelKey }: KeyValueRow): string {
  return labelKey ? resultText(labelKey) : label
}

export function blockHeading({ title, titleKey }: BlockTitle, usual: ToolResultTextKey): string {
  // An empty title counts as none, so the key of the title is tried next, then the usual one.
  return title || resultText(titleKey ?? usual)
}

/** A word that nobody knows stands for itself. */
export function taskStatusLabel(status: string): string {
  // An empty status is looked up as 'unknown'.
  return translateValue('desktop.chat.timeline.toolResult.taskStatus', status || 'unknown', undefined, status)
}

export function resultCount(count: number): string {
  return translate('desktop.chat.timeline.toolResult.resultCount', { count })
}
