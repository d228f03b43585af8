import path from 'node:path'
import { createServer } from 'vite'
import { DEFAULT_DEVELOPMENT_SERVER_URL } from '../shell/environment/build-settings.ts'
import { pageConfig } from './build/page-bundle.ts'

/** Serves the page's sources, reports the address to the process that started it and ends with that one. */
const server = await createServer({
  ...pageConfig(path.resolve(import.meta.dirname, '..')),
  server: { port: Number(new URL(DEFAULT_DEVELOPMENT_SERVER_URL).port) },
})
await server.listen()
process.once('disconnect', () => process.exit())
process.send?.(server.resolvedUrls?.local[0])
