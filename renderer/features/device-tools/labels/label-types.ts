/** What a tool's picture shows. */
export type ToolIconKind =
  | 'alert'
  | 'audio'
  | 'board'
  | 'browser'
  | 'calendar'
  | 'code'
  | 'computer'
  | 'database'
  /** Tools that come from elsewhere. */
  | 'external'
  | 'file'
  | 'file-edit'
  | 'home'
  | 'image'
  | 'key'
  | 'mail'
  | 'map'
  | 'memory'
  | 'message'
  | 'music'
  | 'note'
  | 'package'
  | 'plugin'
  | 'presentation'
  | 'product'
  | 'question'
  | 'search'
  | 'shield'
  | 'skill'
  | 'terminal'
  | 'thinking'
  | 'time'
  | 'tool'
  | 'users'
  | 'video'
  | 'vision'
  | 'web'
  | 'workflow'
  | 'write'

export type ToolTone = 'emerald' | 'blue' | 'violet' | 'amber' | 'cyan' | 'slate'

/** How a tool, a group of tools or a skill is shown by name. */
export interface ToolCatalogLabel {
  readonly key: string
  readonly label: string
  /** May be empty. */
  readonly description: string
  readonly iconKind: ToolIconKind
  readonly tone: ToolTone
}

/** A row of a table of names. Its texts stand in the catalogs, under its first key. */
export interface ToolCatalogEntry {
  /** All names by which it arrives. */
  readonly keys: readonly string[]
  readonly iconKind: ToolIconKind
  readonly tone: ToolTone
  /** Beginnings of words, by which it is found in free text too. */
  readonly keywords?: readonly string[]
}
