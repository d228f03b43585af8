import { Type } from '@sinclair/typebox'
import { ToolFailure } from '../tool-failure.ts'
import { defineTool } from '../tool.ts'
import { leaveToRead, locate, placeToRead } from '../workplace.ts'
import { findPicture, readPicture } from './picture-file.ts'
import { linesOf, readWholeFile, shortLine, textIn } from './text-file.ts'

const MAX_BYTES = 48 * 1024

export const readFileTool = defineTool({
  key: 'device.workspace.file.read@3',
  name: 'read_file',
  description:
    'Reads a text file, or shows a picture. Long files come in parts: ask for the following lines with line_start. ' +
    'The numbers before the lines are not part of the file.',
  parameters: Type.Object({
    path: Type.String({ minLength: 1, description: 'From the workspace folder, or absolute.' }),
    line_start: Type.Optional(Type.Integer({ minimum: 1 })),
    line_end: Type.Optional(Type.Integer({ minimum: 1 })),
  }),

  leave: async ({ path }, workplace) => leaveToRead(await locate(path, workplace)),

  async run({ path, line_start: start = 1, line_end: end = Infinity }, workplace, { isAllowed }) {
    const place = await placeToRead(path, workplace, isAllowed)
    const { bytes } = await readWholeFile(place)
    const picture = findPicture(bytes, place)
    if (picture) return picture
    const lines = linesOf(textIn(bytes, place))
    if (start > 1 && start > lines.length) throw new ToolFailure(`${place.shown} has only ${lines.length} lines`)
    const shown: string[] = []
    let room = MAX_BYTES
    for (const line of lines.slice(start - 1, end)) {
      const short = shortLine(line)
      // As it goes into the result.
      room -= Buffer.byteLength(JSON.stringify(short))
      if (room < 0) break
      shown.push(short)
    }
    return {
      path: place.shown,
      content: shown.join('\n'),
      line_start: start,
      line_end: start + shown.length - 1,
      total_lines: lines.length,
    }
  },

  tell(result) {
    if ('media_type' in result) {
      const { path, media_type, byte_length } = result
      return `${path} is a picture (${media_type}, ${byte_length} bytes). It comes with this if you can see pictures.`
    }
    const { path, content, line_start, line_end, total_lines } = result
    if (total_lines === 0) return `${path} is empty.`
    const numbered = content.split('\n').map((line, index) => `${line_start + index}\t${line}`)
    const part = line_end < total_lines ? `\n[Lines ${line_start} to ${line_end} of ${total_lines}]` : ''
    return numbered.join('\n') + part
  },

  pictures: async (result) => ('media_type' in result ? readPicture(result) : []),
})
