import { sha256Hex } from '@quillstead/types/digests'
import {
  type ApplicationPreview,
  createApplicationPreviewHost,
  newPreviewSession,
  SITE_RUNNER,
} from '../../renderer/features/browser-runner/index.ts'

export type SiteFiles = Record<string, [mediaType: string, text: string]>

/** Opens a site as a shared project does. Its first file is the page, and is sent along. */
export async function openSite(site: SiteFiles): Promise<ApplicationPreview> {
  const paths = Object.keys(site)
  const bytesOf = (path: string) => new TextEncoder().encode(site[path]![1])
  const describe = async (path: string) => {
    const bytes = bytesOf(path)
    const file = { path, mediaType: site[path]![0], sha256: await sha256Hex(bytes), byteLength: bytes.length }
    return path === paths[0] ? { ...file, bytes } : file
  }
  const bundle = {
    ...newPreviewSession(60_000),
    entrypoint: paths[0]!,
    sourceRevisionHash: 'a'.repeat(64),
    previewProfile: 'interactive-isolated',
    routing: { mode: 'multi-page' },
    files: await Promise.all(paths.map(describe)),
  } as const
  const host = createApplicationPreviewHost(SITE_RUNNER)
  return host.open(bundle, new AbortController().signal, async (path) => bytesOf(path))
}

/** What a site says once it runs. */
export function showSite(url: string): Promise<unknown> {
  const frame = document.createElement('iframe')
  frame.sandbox.add('allow-scripts', 'allow-same-origin')
  frame.src = url
  document.body.append(frame)
  return new Promise((resolve) => {
    addEventListener('message', ({ data, source }) => {
      // What the site itself tells are lists; where it stands is told by its frame.
      if (source !== frame.contentWindow || !Array.isArray(data)) return
      frame.remove()
      resolve(data)
    })
  })
}
