import { Type } from '@sinclair/typebox'
import { defineTool } from '../tool.ts'
import { leaveToWrite, locate, placeToWrite } from '../workplace.ts'
import { differenceOf } from './difference.ts'
import { replaceFile } from './replace-file.ts'
import { readTextFile } from './text-file.ts'

export const writeFileTool = defineTool({
  key: 'device.workspace.file.write@2',
  name: 'write_file',
  description: 'Writes a whole text file, with the folders that it needs. To change a part of one, use edit_file.',
  parameters: Type.Object({
    path: Type.String({ minLength: 1, description: 'From the workspace folder, or absolute.' }),
    content: Type.String(),
  }),
  leave: async ({ path }, workplace) => leaveToWrite(await locate(path, workplace)),

  async run({ path, content }, workplace, { isAllowed }) {
    const place = await placeToWrite(path, workplace, isAllowed)
    // A new file has none, and of others than texts there is nothing to show.
    const before = await readTextFile(place).catch(() => null)
    const written = await replaceFile(place, content, workplace)
    const name = place.shown
    return { ...written, ...(before && differenceOf({ name, text: before.text }, { name, text: content })) }
  },

  tell: ({ diff: _, long_diff: __, ...written }) => JSON.stringify(written),
})
