import type { ConversationCatalogRow } from './catalog-records.ts'

/** A line of the list: a conversation, or the latest run of an automation before those that lie folded behind it. */
export interface CatalogLine {
  /** The same for whichever run is the latest. */
  id: string
  row: ConversationCatalogRow
  /** The latest first. */
  earlierRuns: ConversationCatalogRow[]
}

/** The runs of an automation share their title. Those that wait for the user stand by themselves. */
export function foldRuns(rows: readonly ConversationCatalogRow[]): CatalogLine[] {
  const lines: CatalogLine[] = []
  const automations = new Map<string, CatalogLine>()
  for (const row of rows) {
    const automation = row.kind === 'automation' ? automations.get(row.title) : undefined
    if (automation && row.action_required.count === 0) {
      automation.earlierRuns.push(row)
      continue
    }
    const isLatestRun = row.kind === 'automation' && !automation
    const line = { id: isLatestRun ? `automation:${row.title}` : row.conversation_id, row, earlierRuns: [] }
    lines.push(line)
    if (isLatestRun) automations.set(row.title, line)
  }
  return lines
}
