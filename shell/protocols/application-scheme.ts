import { stat } from 'node:fs/promises'
import path from 'node:path'
import { siteHeaders } from '@quillstead/types/site-rules'
import type { SchemeRequest } from '../host/desktop-host.ts'

export interface ApplicationSchemeDependencies {
  /** The folder of the page build. */
  buildRoot: string
  loadFile(filePath: string): Promise<Response>
  /** Headers to add for a file of the build, named by its path with slashes: "/index.html". */
  headers?(builtPath: string): Record<string, string>
}

export interface ApplicationScheme {
  handleQuillsteadProtocolRequest(request: Pick<SchemeRequest, 'url'>): Promise<Response>
}

/**
 * Serves the page build. Whatever is no file of it is a route of the page, and gets the page: always the one of the first
 * time, since a later one may belong to another version of the shell.
 */
export function createApplicationScheme({
  buildRoot,
  loadFile,
  headers,
}: ApplicationSchemeDependencies): ApplicationScheme {
  const root = path.resolve(buildRoot)
  const page = path.join(root, 'index.html')
  let firstPage: Promise<{ text: string; headers: Headers }> | null = null

  async function loadPage(): Promise<Response> {
    firstPage ??= loadFile(page).then(async (response) => ({ text: await response.text(), headers: response.headers }))
    const { text, headers: pageHeaders } = await firstPage.catch((error: unknown) => {
      firstPage = null
      throw error
    })
    return new Response(text, { headers: pageHeaders })
  }

  return {
    async handleQuillsteadProtocolRequest({ url }) {
      const asked = decodePath(new URL(url).pathname)
      if (asked === null) return new Response('Not found', { status: 404 })
      const requested = path.join(root, asked)
      if (requested !== root && !requested.startsWith(root + path.sep)) {
        return new Response('Forbidden', { status: 403 })
      }
      const filePath = (await isFile(requested)) ? requested : page
      const response = await (filePath === page ? loadPage() : loadFile(filePath))
      if (!headers) return response
      const builtPath = filePath.slice(root.length).replaceAll(path.sep, '/')
      return withHeaders(response, headers(builtPath))
    },
  }
}

/**
 * Pages of others stand in the frame, and inherit its rules. The build names all other files here, or their folders, by
 * their content, so none of them ever changes.
 */
export function builtFileHeaders(builtPath: string): Record<string, string> {
  if (builtPath === '/artifact-frame.html') return siteHeaders({ hasOrigin: false, runsScripts: true })
  if (!/^\/(assets|quilloffice)\//.test(builtPath)) return {}
  const lasting = { 'Cache-Control': 'public, max-age=31536000, immutable' }
  return WORKER_SCRIPT.test(builtPath) ? { ...lasting, 'Content-Security-Policy': WORKER_POLICY } : lasting
}

const WORKER_SCRIPT = /\.worker-[^/]*\.js$/
/** Workers read what comes from strangers: they may compile and import, but reach nobody. */
const WORKER_POLICY = "default-src 'none'; script-src 'self' 'wasm-unsafe-eval'"

/** Null for what is no path, as "%". */
function decodePath(path: string): string | null {
  try {
    return decodeURIComponent(path)
  } catch {
    return null
  }
}

async function isFile(filePath: string): Promise<boolean> {
  try {
    return (await stat(filePath)).isFile()
  } catch {
    return false
  }
}

function withHeaders({ body, status, statusText, headers }: Response, added: Record<string, string>): Response {
  const all = new Headers(headers)
  for (const [name, value] of Object.entries(added)) all.set(name, value)
  return new Response(body, { status, statusText, headers: all })
}
