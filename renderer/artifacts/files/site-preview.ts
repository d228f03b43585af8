import type { FileContentDescriptor } from '@quillstead/types/file-reference'
import type { ProductFilePort } from '@quillstead/types/product-file-port'
import { type ApplicationPreviewHost, createDirectoryPreviewBundle } from '../../features/browser-runner/index.ts'
import { errorLogFields, type FileEditingTrace } from './file-editing-trace.ts'

export type SitePreviewHost = Pick<ApplicationPreviewHost, 'open'>

interface SitePreviewOptions {
  /** Without it pages are shown alone. */
  host: SitePreviewHost | undefined
  port: Pick<ProductFilePort, 'readContent'>
  trace: FileEditingTrace
  /** A site is shown for an hour at most. */
  onExpired(): void
}

/** A site that has changed stays in view until the next state of it is there. */
const LAST_LOOK_MS = 5000

/**
 * Shows the web site that a page belongs to, in the state that was found, until the signal aborts. Answers its address;
 * nothing for a file that is no page of a site.
 */
export async function openSitePreview(
  found: FileContentDescriptor,
  { host, port, trace, onExpired }: SitePreviewOptions,
  signal: AbortSignal,
): Promise<string | undefined> {
  if (!host || !found.file_tree) return undefined
  const { bundle, readResource } = createDirectoryPreviewBundle(port, found)
  const site = await trace.step('prepare_directory_preview', () => host.open(bundle, signal, readResource))
  const expiry = setTimeout(onExpired, site.expiresAt - Date.now())

  async function release(): Promise<void> {
    clearTimeout(expiry)
    await new Promise((resolve) => setTimeout(resolve, LAST_LOOK_MS))
    await site.release().catch((error: unknown) => {
      trace.event('preview.cleanup_unconfirmed', errorLogFields(error), 'warn')
    })
  }

  signal.addEventListener('abort', () => void release(), { once: true })
  if (signal.aborted) void release()
  signal.throwIfAborted()
  return site.url
}

/** Where the site begins to which the page belongs, from its project on. */
export function siteFolderOf({ entry, file_tree }: FileContentDescriptor): string {
  const { source } = entry.file_ref
  if (!file_tree || !('path' in source)) return ''
  // The site knows its page by the last of these names.
  return source.path.split('/').slice(0, -file_tree.entrypoint.split('/').length).join('/')
}
