import { translate, type MessageKey, type TextParams } from '../shell/text/translate.ts'

/** Where a text stands in the group of these screens, such as "list.empty". */
export type FileTextName = NameBelow<'desktop.workspaceFiles', MessageKey>

export function fileText(name: FileTextName, params?: TextParams): string {
  return translate(`desktop.workspaceFiles.${name}`, params)
}

type NameBelow<Group extends string, Key> = Key extends `${Group}.${infer Name}` ? Name : never
