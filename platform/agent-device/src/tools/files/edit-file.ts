import { Type } from '@sinclair/typebox'
import { defineTool } from '../tool.ts'
import { ToolFailure } from '../tool-failure.ts'
import { leaveToWrite, locate, placeToWrite } from '../workplace.ts'
import { differenceOf } from './difference.ts'
import { replaceFile } from './replace-file.ts'
import { readTextFile } from './text-file.ts'

export const editFileTool = defineTool({
  key: 'device.workspace.file.edit@3',
  name: 'edit_file',
  description:
    'Replaces a passage of a text file. It must stand there exactly as given, and only once: ' +
    'add lines around it until it does, or replace all.',
  parameters: Type.Object({
    path: Type.String({ minLength: 1, description: 'From the workspace folder, or absolute.' }),
    old_text: Type.String({ minLength: 1 }),
    new_text: Type.String(),
    replace_all: Type.Optional(Type.Boolean()),
  }),

  leave: async ({ path }, workplace) => leaveToWrite(await locate(path, workplace)),

  async run({ path, old_text, new_text, replace_all = false }, workplace, { isAllowed }) {
    const place = await placeToWrite(path, workplace, isAllowed)
    const { text, status } = await readTextFile(place)
    const edited = replacePassage(text, old_text, new_text, replace_all)
    const written = await replaceFile(place, edited, workplace, status)
    const name = place.shown
    return { ...written, ...differenceOf({ name, text }, { name, text: edited }) }
  },

  tell: ({ diff: _, long_diff: __, ...written }) => JSON.stringify(written),
})

function replacePassage(text: string, old: string, replacement: string, all: boolean): string {
  // The model never sees how lines end.
  const inEnds = (passage: string): string => (text.includes('\r\n') ? passage.replace(/\r?\n/g, '\r\n') : passage)
  const parts = text.split(inEnds(old))
  if (parts.length === 1) throw new ToolFailure('This passage is not in the file. Read it again.')
  if (parts.length > 2 && !all) throw new ToolFailure(`This passage is in the file ${parts.length - 1} times`)
  return parts.join(inEnds(replacement))
}
