import { siteHeaders } from '@quillstead/types/site-rules'
import type { SchemeRequest } from '../host/desktop-host.ts'

/**
 * Serves the runner of a web site whose files come from the page that shows it, as those of shared projects do. Each
 * site has a host of its own, and all hosts have the same three files: what else is asked for there is answered by the
 * runner's service worker, and comes here only once the site has gone. Null for all other addresses.
 */
export function answerRunner({ url }: Pick<SchemeRequest, 'url'>): Promise<Response> | null {
  const { hostname, pathname } = new URL(url)
  return hostname.endsWith('.runner') ? answer(pathname) : null
}

const DOCUMENT = '/.runner'
const SCRIPTS: Record<string, () => Promise<{ default: string }>> = {
  '/.runner.js': () => import('../../renderer/features/browser-runner/frame/runner.ts?script'),
  '/.service-worker.js': () => import('../../renderer/features/browser-runner/frame/service-worker.ts?script'),
}
/** The site can reach into this document, so it has the site's rules. */
const HEADERS = { ...siteHeaders({ hasOrigin: true, runsScripts: true }), 'Cache-Control': 'no-store' }

async function answer(path: string): Promise<Response> {
  if (path === '/') return new Response(null, { status: 302, headers: { ...HEADERS, Location: DOCUMENT } })
  if (path === DOCUMENT) return text('<!doctype html><script src="/.runner.js"></script>', 'text/html')
  const script = await SCRIPTS[path]?.()
  return script ? text(script.default, 'text/javascript') : text('Not found', 'text/plain', 404)
}

function text(body: string, type: string, status = 200): Response {
  return new Response(body, { status, headers: { ...HEADERS, 'Content-Type': `${type}; charset=utf-8` } })
}
