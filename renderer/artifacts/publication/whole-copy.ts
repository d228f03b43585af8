/*
 * Decides whether a file can carry its neighbours along, and has the copy written if so. HTML and
 * Markdown inside the workspace are read as text and handed to the page or note writer, which
 * share one collection of brought files. That collection ends up as the lists of what came along
 * and what stayed behind.
 */
import { decodeFile } from '@quillstead/types/decode-file'
import { siteFolderOf } from '@quillstead/types/site-rules'
import { requireCommandResult } from '../../shell/bridge/desktop-bridge.ts'
import { inspectLocalFile, readLocalFile } from '../../shell/bridge/local-files.ts'
import type { ArtifactShareContents } from '../model/artifact-repository.ts'
import { openBroughtFiles } from './brought-files.ts'

export interface WholeCopy {
  readonly contents: ArtifactShareContents
  /** Missing where the file is the copy as it is. */
  readonly bytes?: Uint8Array<ArrayBuffer>
}

const ALONE: WholeCopy = { contents: { brought: [], left: [] } }
/**
 * A cheap check that spares a page naming no files the parsing and the search for its site folder.
 */
const NAMES_SOMETHING = /\b(?:src|srcset|href|poster|data)\s*=|url\(|\bimport\b/i
/** Longer texts are shared as they are. */
const MAX_TEXT_BYTES = 8 * 1024 * 1024

/**
 * One file that shows others what its owner sees, whatever lies beside it on this computer. With `allowed` nothing else is
 * written into it.
 */
export async function makeWholeCopy(
  { path, mediaType, workspaceRoot }: { path: string; mediaType: string; workspaceRoot: string },
  allowed?: readonly string[],
): Promise<WholeCopy> {
  const isPage = mediaType === 'text/html'
  // The slash keeps out siblings: with the root /a/House, /a/House2/x.md is outside.
  const isInside = path.startsWith(`${workspaceRoot}/`)
  if (!isInside || (!isPage && mediaType !== 'text/markdown')) return ALONE
  const options = { workspaceRoot }
  const read = requireCommandResult(await readLocalFile(path, MAX_TEXT_BYTES, options))
  // A cut-off text would give a copy that ends midway, so such a file goes as it is.
  if (read.missing || read.truncated) return ALONE
  const text = read.textContent ?? decodeFile(Uint8Array.fromBase64(read.base64Content ?? ''))
  const place = path.slice(workspaceRoot.length + 1)
  const files = openBroughtFiles(workspaceRoot, allowed)
  const written = isPage ? await writePage() : await writeNote()
  const { contents } = files
  return written === text ? { contents } : { contents, bytes: new TextEncoder().encode(written) }

  async function writePage(): Promise<string> {
    if (!NAMES_SOMETHING.test(text)) return text
    // A failed look counts as no file, so the search simply goes on.
    const has = async (name: string) => {
      const file = await inspectLocalFile(`${workspaceRoot}/${name}`, options).catch(() => undefined)
      return file !== undefined && 'isFile' in file && file.isFile
    }
    const { writeWholePage } = await import('./whole-page.ts')
    const page = await writeWholePage(text, { page: place, siteFolder: await siteFolderOf(place, has) }, files)
    // Parsing and writing out changes a page's text even when nothing was embedded, so then the
    // original is kept.
    return files.contents.brought.length > 0 ? page : text
  }

  async function writeNote(): Promise<string> {
    const { writeWholeNote } = await import('./whole-note.ts')
    return writeWholeNote(text, place, files)
  }
}
