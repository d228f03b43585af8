import { registerHooks } from 'node:module'
import path from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { ROOT } from '../setup/own-node.mjs'

export const SCRIPT_SUFFIX = '?script'

/**
 * Where the text of a script lies while tests run, as a module.
 * @param {string} script
 */
export function scriptTextOf(script) {
  return `${path.join(ROOT, 'node_modules/.cache/tests/scripts', path.relative(ROOT, script))}.js`
}

/**
 * From now on Node loads our sources as the bundler does: with the text of scripts, plain JSON and the settings of the
 * page. A module that is imported with `?start=…` comes anew with all of ours that it imports, as in another process.
 */
export function loadSourcesAsBundled() {
  registerHooks({
    resolve(specifier, context, nextResolve) {
      const isScriptText = specifier.endsWith(SCRIPT_SUFFIX)
      const resolved = nextResolve(isScriptText ? specifier.slice(0, -SCRIPT_SUFFIX.length) : specifier, context)
      if (isScriptText) {
        return { ...resolved, url: pathToFileURL(scriptTextOf(fileURLToPath(resolved.url))).href, format: 'module' }
      }
      if (resolved.url.endsWith('.json')) return { ...resolved, importAttributes: { type: 'json' } }
      const [, start] = context.parentURL?.split('?start=') ?? []
      // The cloud service outlives the application, and both know each other's errors by their classes.
      const comesAnew = resolved.url.startsWith('file:') && !/\/node_modules\/|\/platform\/cloud\//.test(resolved.url)
      return start && comesAnew ? { ...resolved, url: `${resolved.url}?start=${start}` } : resolved
    },
    load(url, context, nextLoad) {
      const loaded = nextLoad(url, context)
      if (!url.includes('/renderer/') || !loaded.source) return loaded
      return { ...loaded, source: String(loaded.source).replaceAll('import.meta.env', 'process.env') }
    },
  })
}
