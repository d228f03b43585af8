import path from 'node:path'
import type { ReadNamed } from '../../documents/document-writer.ts'
import { isAddress, nameIn } from '../../documents/named-file.ts'
import type { Leave } from '../../tool-contract/leave.ts'
import type { ToolCall } from '../../tool-contract/tool.ts'
import { ToolFailure } from '../../tool-contract/tool-failure.ts'
import {
  leaveToRead,
  leaveToWrite,
  locate,
  type Place,
  placeToRead,
  type Workplace,
} from '../../tool-contract/workplace.ts'
import { isThere, readWholeFile } from '../../files/text-file.ts'

/** The pictures and tables that a document shows, by the names that its text has for them. */

/** One question covers the document and all that it shows from outside the folder. */
export async function leaveForDocument(document: Place, text: string, workplace: Workplace): Promise<Leave | null> {
  const toWrite = leaveToWrite(document)
  const shown = await Promise.all(
    namesIn(text).map(async (name) => locate(await find(name, document, workplace), workplace)),
  )
  const toRead = await leaveToRead(...shown)
  if (!toWrite || !toRead) return toWrite ?? toRead
  return {
    ...toWrite,
    description: `${toWrite.description} ← ${toRead.description}`,
    effect: `${toWrite.effect}. ${toRead.effect}`,
  }
}

/** Reads nothing outside the folder that the user wasn't asked about. */
export function readerFor(
  document: Place,
  text: string,
  workplace: Workplace,
  { isAllowed }: Pick<ToolCall, 'isAllowed'>,
): ReadNamed {
  const asked = new Set(namesIn(text))
  return async (name) => {
    const place = await placeToRead(await find(name, document, workplace), workplace, isAllowed && asked.has(name))
    const { bytes } = await readWholeFile(place).catch((error: NodeJS.ErrnoException) => {
      throw error.code === 'ENOENT' ? new ToolFailure(`There is no file named ${name}`) : error
    })
    return bytes
  }
}

/** Seen from the document's folder, else from that of the conversation. */
async function find(name: string, document: Place, { folder }: Workplace): Promise<string> {
  if (/^~[\\/]/.test(name)) return name
  const beside = path.resolve(path.dirname(document.real), name)
  if (folder === null || (await isThere(beside))) return beside
  const inFolder = path.resolve(folder, name)
  return (await isThere(inFolder)) ? inFolder : beside
}

function namesIn(text: string): string[] {
  const names = [...text.matchAll(PICTURE)].map(([, quoted, bare]) => nameIn(quoted ?? bare!))
  return [...new Set(names)].filter((name) => !isAddress(name))
}

/** As Markdown names one. */
const PICTURE = /!\[[^\]]*\]\(\s*(?:<([^>\n]*)>|([^\s)]+))/g
