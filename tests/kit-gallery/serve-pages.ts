import { readFile } from 'node:fs/promises'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { guessMime } from '@quillstead/desktop-host-storage/media-types'
import { CHECKER, CHECKER_ADDRESS } from './accessibility-checker.ts'

export interface PageServer {
  readonly address: string
  /** From now on every address that names no file is this one. */
  show(document: string): void
  close(): Promise<void>
}

/** Serves what lies in `folder`. Nothing is compressed: that would only keep both sides busy. */
export async function servePages(folder: string): Promise<PageServer> {
  let document = ''
  const server = createServer((request, response) => {
    const { pathname } = new URL(request.url!, 'http://localhost')
    const isFile = path.extname(pathname) !== ''
    const file = isFile ? decodeURIComponent(pathname) : document
    const content = pathname === CHECKER_ADDRESS ? Promise.resolve(CHECKER) : readFile(path.join(folder, file))
    void content.then(
      (content) => {
        // No file changes, and every test wants the same ones again.
        const cached = isFile ? 'max-age=3600' : 'no-store'
        response.writeHead(200, { 'Content-Type': guessMime(file), 'Cache-Control': cached }).end(content)
      },
      () => response.writeHead(404).end(),
    )
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  return {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}/`,
    show: (shown) => void (document = shown),
    close: () => end(server),
  }
}

function end(server: Server): Promise<void> {
  return new Promise((resolve, reject) => {
    server.close((error) => (error ? reject(error) : resolve()))
    server.closeAllConnections()
  })
}
