import { mkdir, rm } from 'node:fs/promises'
import path from 'node:path'
import { moveWithoutOverwrite, temporarySibling, writeNewFile } from '@quillstead/desktop-host-storage/durable-files'
import { hasCode } from '@quillstead/desktop-host-storage/has-code'
import type { OwnFiles } from '../../files/own-files.ts'
import { ToolFailure } from '../../tool-contract/tool-failure.ts'
import { placeToWrite, type Workplace } from '../../tool-contract/workplace.ts'
import { titleOf } from '../artifacts/titles.ts'

/** Where a new picture goes. No other file gives way to it: it takes the next free name, such as "plan 2.png". */
export interface PicturePlace {
  /** Answers the picture's name. */
  put(bytes: Uint8Array, extension: string): Promise<string>
}

/** Fails for a name that can't be used, which must be known before anybody pays for the picture. */
export async function placeInFolder(wanted: string, workplace: Workplace): Promise<PicturePlace> {
  const folder = await placeToWrite(path.dirname(wanted), workplace, false)
  const plainName = withoutExtension(path.basename(wanted))
  await mkdir(folder.real, { recursive: true })
  return {
    async put(bytes, extension) {
      const written = temporarySibling(path.join(folder.real, plainName))
      try {
        await writeNewFile(written, bytes)
        for (let number = 1; ; number++) {
          const name = numbered(plainName, number, extension)
          if (await moveTo(written, path.join(folder.real, name))) return path.posix.join(folder.shown, name)
        }
      } finally {
        await rm(written, { force: true })
      }
    },
  }
}

/** For conversations without a folder. */
export function placeInConversation(name: string, conversationId: string, ownFiles: OwnFiles): PicturePlace {
  const title = titleOf(withoutExtension(name))
  if (/[\\/]/.test(title)) throw new ToolFailure('There are no folders here. Give the picture a plain name.')
  return {
    async put(_, extension) {
      const taken = new Set(ownFiles.ofConversation(conversationId).map((file) => file.name))
      let number = 1
      while (taken.has(numbered(title, number, extension))) number += 1
      return numbered(title, number, extension)
    },
  }
}

/** What the picture is called ends with what it really is. */
function withoutExtension(name: string): string {
  return name.replace(/(?<=.)\.(png|jpe?g|gif|webp)$/i, '')
}

function numbered(name: string, number: number, extension: string): string {
  return number === 1 ? name + extension : `${name} ${number}${extension}`
}

/** False when something has the name. */
async function moveTo(written: string, file: string): Promise<boolean> {
  try {
    await moveWithoutOverwrite(written, file)
    return true
  } catch (error) {
    if (hasCode(error, 'EEXIST')) return false
    throw error
  }
}
