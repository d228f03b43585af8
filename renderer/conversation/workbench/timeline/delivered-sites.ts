import { mayLieAbove } from '@quillstead/types/site-rules'
import type { ConversationEntryArtifact } from '../../domain/entry.ts'

type Artifacts = readonly ConversationEntryArtifact[]

export interface DeliveredSites {
  /** One of each web site, by which all of it is opened. */
  pages: Artifacts
  /** What else was delivered of these sites. */
  parts: Artifacts
}

/** A web site is delivered file by file, yet people want to see its page, and not what that is made of. */
export function findDeliveredSites(artifacts: Artifacts): DeliveredSites {
  const delivered = artifacts.flatMap((artifact) => {
    const path = artifact.source?.trim().replaceAll('\\', '/') ?? ''
    const isFile = artifact.availability === 'available' && path !== '' && !/^(?:data|https?):/i.test(path)
    return isFile ? [{ artifact, path, folder: path.slice(0, path.lastIndexOf('/') + 1) }] : []
  })
  const pages = delivered.filter(({ path }) => /\.html?$/i.test(path))
  const entrances = pages.filter(({ path }) => /(?:^|\/)index\.html$/i.test(path))

  /** The first page of each site, by the site's folder. */
  const sites = new Map<string, ConversationEntryArtifact>()
  for (const { artifact, folder } of [...entrances, ...pages]) {
    const above = entrances.filter((entrance) => folder.startsWith(entrance.folder)).map((entrance) => entrance.folder)
    const site = above.reduce((highest, one) => (one.length < highest.length ? one : highest), folder)
    if (!sites.has(site)) sites.set(site, artifact)
  }

  const shown = new Set(sites.values())
  const isPart = ({ mediaType }: ConversationEntryArtifact) => mayLieAbove(mediaType) || PAGE_OR_DATA.test(mediaType)
  const parts = delivered.filter(
    ({ artifact, path }) =>
      !shown.has(artifact) && isPart(artifact) && [...sites.keys()].some((folder) => path.startsWith(folder)),
  )
  return { pages: artifacts.filter((artifact) => shown.has(artifact)), parts: parts.map(({ artifact }) => artifact) }
}

const PAGE_OR_DATA = /^text\/html\b|^application\/json\b/
