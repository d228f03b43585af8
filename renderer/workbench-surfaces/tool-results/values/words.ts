import { translate, translateValue, type MessageKey } from '../../../shell/text/translate.ts'
import type { DocumentBlock, KeyValueRow, ToolResultTone } from '../types/blocks.ts'
import { commonRow, dispatchTone, keyValueRow } from './tones-and-rows.ts'

// Words that families of tools have in common. They stand in the catalogs.

type NamesIn<Group extends string, Key = MessageKey> = Key extends `desktop.toolResults.${Group}.${infer Name}`
  ? Name
  : never
type TablesIn<Name> = Name extends `${infer Table}.${string}` ? Table : never

/** What a tool means by a word, in the user's language; an unknown word as it is. */
export function wordLabel(table: TablesIn<NamesIn<'words'>>, word: string): string {
  return translateValue(`desktop.toolResults.words.${table}`, word.trim().toLowerCase(), undefined, word)
}

/** What stands above a list or a text. */
export function titleOf(name: NamesIn<'titles'>): string {
  return translate(`desktop.toolResults.titles.${name}`)
}

/** A row under the label of that name; none without a value. */
export function namedRow(name: NamesIn<'rows'>, value: unknown, tone?: ToolResultTone): KeyValueRow | undefined {
  return keyValueRow(name, translate(`desktop.toolResults.rows.${name}`), value, undefined, tone)
}

/** How far work is that was handed to others. */
export function dispatchRow(status: string): KeyValueRow | undefined {
  const row = commonRow('status', 'status', wordLabel('dispatchStatus', status), dispatchTone(status))
  return row && status.trim().toLowerCase() === 'running' ? { ...row, isRunning: true } : row
}

/** A text under its title, or nothing without a text. */
export function documentBlocks(title: string, content: string): DocumentBlock[] {
  return content ? [{ kind: 'document', title, content }] : []
}
