/*
 * Runs in the test's window: it offers a small site to the preview host and shows a site's address
 * in a frame. Of the files only the first page carries its bytes; the others are described by
 * digest and length, and their bytes are given when the host asks for them.
 */
import { sha256Hex } from '@quillstead/types/digests'
import { createApplicationPreviewHost, newPreviewSession } from '../../renderer/features/browser-runner/index.ts'

const SITE: Record<string, [mediaType: string, text: string]> = {
  'index.html': ['text/html', '<p>Inline</p><script type="module" src="parts/main.js"></script>'],
  'parts/main.js': [
    'text/javascript',
    `const text = await fetch('parts/words.txt').then((answer) => answer.text())
    parent.postMessage(document.querySelector('p').textContent + ', ' + text, '*')`,
  ],
  'parts/words.txt': ['text/plain', 'and read when it is wanted'],
}

/** Shows a site whose first page is sent along, and gives its address. */
export async function openSite(originTemplate: string): Promise<{ url: string; release(): Promise<void> }> {
  const host = createApplicationPreviewHost({ originTemplate, runtimeRelease: 'test-runner@1' })
  const bytesOf = (path: string) => new TextEncoder().encode(SITE[path]![1])
  const describe = async (path: string) => {
    const bytes = bytesOf(path)
    const file = { path, mediaType: SITE[path]![0], sha256: await sha256Hex(bytes), byteLength: bytes.length }
    // The script and the text thus have to come through the callback given to `host.open`.
    return path === 'index.html' ? { ...file, bytes } : file
  }
  const site = {
    ...newPreviewSession(60_000),
    entrypoint: 'index.html',
    sourceRevisionHash: 'a'.repeat(64),
    previewProfile: 'interactive-isolated',
    routing: { mode: 'multi-page' },
    files: await Promise.all(Object.keys(SITE).map(describe)),
  } as const
  return host.open(site, new AbortController().signal, async (path) => bytesOf(path))
}

/** What a site says once it runs. */
export function showSite(url: string): Promise<string> {
  const frame = document.createElement('iframe')
  // Without `allow-same-origin` the frame would have an opaque origin, and with it neither storage
  // nor a service worker.
  frame.sandbox.add('allow-scripts', 'allow-same-origin')
  frame.src = url
  document.body.append(frame)
  return new Promise((resolve) => {
    // Frames stay in the page, so several may be speaking; only this one's message counts.
    addEventListener('message', ({ data, source }) => source === frame.contentWindow && resolve(data as string))
  })
}
