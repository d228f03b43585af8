/*
 * Ties each action on a listed file to its icon; the id type is taken from the table's keys, so an
 * action added there is a valid id at once.
 */
import type { IconName } from '../shell/kit/icons.ts'

/** Something that can be done with a file of a list. */
export interface FileRowAction {
  id: FileRowActionId
  label: string
  disabled?: boolean
}

export type FileRowActionId = keyof typeof FILE_ROW_ACTION_ICONS

export const FILE_ROW_ACTION_ICONS = {
  'copy-path': 'copy',
  'open-directory': 'folder-open',
  'delete-file': 'delete',
  rename: 'edit',
  'mark-result': 'file',
  'unmark-result': 'folder-open',
  'save-to-project': 'folder',
  'create-file': 'file',
  'create-folder': 'folder',
  download: 'download',
} as const satisfies Record<string, IconName>
