import { Type } from '@sinclair/typebox'
import { defineTool } from '../tool.ts'
import { leaveToWrite, locate, placeToWrite } from '../workplace.ts'
import { replaceFile } from './replace-file.ts'

export const writeFileTool = defineTool({
  key: 'device.workspace.file.write@2',
  name: 'write_file',
  description: 'Writes a whole text file, with the folders that it needs. To change a part of one, use edit_file.',
  parameters: Type.Object({
    path: Type.String({ minLength: 1, description: 'From the workspace folder, or absolute.' }),
    content: Type.String(),
  }),
  leave: async ({ path }, workplace) => leaveToWrite(await locate(path, workplace)),
  run: async ({ path, content }, workplace, { isAllowed }) =>
    replaceFile(await placeToWrite(path, workplace, isAllowed), content, workplace),
})
