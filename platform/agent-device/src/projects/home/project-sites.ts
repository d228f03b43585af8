import { createHash } from 'node:crypto'
import path from 'node:path'
import { guessMime } from '@quillstead/desktop-host-storage/media-types'
import { mayLieAbove, siteFolderOf, siteMediaType } from '@quillstead/types/site-rules'
import { isListed } from '../../files/folder-files.ts'
import { nodeAt, type Version } from '../versions/newest-version.ts'

/** The files with which web pages are shown. */
export interface ProjectSite {
  /** Another one whenever any of these files is. */
  revision: string
  /** Where each lies in the project, by the path at which the site has it. */
  files: ReadonlyMap<string, string>
}

const MAX_FILES = 1024
/** Pages refuse longer ones. */
const MAX_PATH_BYTES = 512

/** Nothing for a page that is shown alone, since its site is too large. Each site is looked through once. */
export async function findSite(version: Version, page: string): Promise<(ProjectSite & { entrypoint: string }) | null> {
  const folder = await siteFolderOf(page, (filePath) => nodeAt(version, filePath)?.case === 'file')
  const known = sites.get(version) ?? new Map<string, ProjectSite | null>()
  sites.set(version, known)
  const site = known.has(folder) ? known.get(folder)! : readSite(version, folder)
  known.set(folder, site)
  const entrypoint = pathWithin(folder, page)
  return site?.files.get(entrypoint) === page ? { ...site, entrypoint } : null
}

const sites = new WeakMap<Version, Map<string, ProjectSite | null>>()

/** Its own files come first, then what a page finds in the folders above, the nearest first. */
function readSite(version: Version, siteFolder: string): ProjectSite | null {
  const files = new Map<string, string>()
  const hash = createHash('sha256')
  /** Pages take names for the same that differ in the case of letters only. */
  const taken = new Set<string>()
  for (let folder = siteFolder; ; folder = parentOf(folder)) {
    const isOwn = folder === siteFolder
    for (const filePath of version.nodes.keys()) {
      if (folder !== '' && !filePath.startsWith(`${folder}/`)) continue
      const inSite = pathWithin(folder, filePath)
      const key = inSite.toLowerCase()
      const mayBeFound = isOwn || mayLieAbove(siteMediaType(inSite, guessMime(inSite)))
      const node = mayBeFound && !taken.has(key) && isAddress(inSite) ? nodeAt(version, filePath) : undefined
      if (node?.case !== 'file') continue
      if (files.size === MAX_FILES) {
        if (isOwn) return null
        break
      }
      taken.add(key)
      files.set(inSite, filePath)
      hash.update(`${inSite}\n`).update(node.value.contentDigest!.value)
    }
    if (folder === '') return { revision: hash.digest('hex'), files }
  }
}

/** However a system writes its letters, addresses have them in one form. */
function pathWithin(folder: string, filePath: string): string {
  return filePath.slice(folder === '' ? 0 : folder.length + 1).normalize()
}

function isAddress(filePath: string): boolean {
  return (
    Buffer.byteLength(filePath) <= MAX_PATH_BYTES && !/\p{Cc}/u.test(filePath) && filePath.split('/').every(isListed)
  )
}

function parentOf(folder: string): string {
  const parent = path.posix.dirname(folder)
  return parent === '.' ? '' : parent
}
