import { readFile } from 'node:fs/promises'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { guessMime } from '@quillstead/desktop-host-storage/media-types'

export interface PageServer {
  readonly address: string
  close(): Promise<void>
}

/**
 * Serves what lies in `folder`, and `document` of it for every address that names no file. Nothing is compressed: that
 * would only keep both sides busy.
 */
export async function servePages(folder: string, document: string): Promise<PageServer> {
  const server = createServer((request, response) => {
    const { pathname } = new URL(request.url!, 'http://localhost')
    const file = path.extname(pathname) ? decodeURIComponent(pathname) : document
    void readFile(path.join(folder, file)).then(
      (content) => {
        // Nothing changes there, and every test wants the same again.
        response.writeHead(200, { 'Content-Type': guessMime(file), 'Cache-Control': 'max-age=3600' }).end(content)
      },
      () => response.writeHead(404).end(),
    )
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  return { address: `http://127.0.0.1:${(server.address() as AddressInfo).port}/`, close: () => end(server) }
}

function end(server: Server): Promise<void> {
  return new Promise((resolve, reject) => {
    server.close((error) => (error ? reject(error) : resolve()))
    server.closeAllConnections()
  })
}
