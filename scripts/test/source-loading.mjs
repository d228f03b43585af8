import { registerHooks } from 'node:module'
import path from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { ROOT } from '../setup/own-node.mjs'

export const SCRIPT_SUFFIX = '?script'

/** Where the application lies that tests start in their own process. */
export const BUNDLED_APPLICATION = path.join(ROOT, '.cache/tests/application')

/**
 * Where the text of a script lies while tests run, as a module.
 * @param {string} script
 */
export function scriptTextOf(script) {
  return `${path.join(ROOT, 'node_modules/.cache/tests/scripts', path.relative(ROOT, script))}.js`
}

let isLoading = false

/**
 * From now on Node loads our sources as the bundler does: with the text of scripts, plain JSON and the settings of the
 * page. A module that is imported with `?start=…` comes anew with all of ours that it imports, as in another process.
 */
export function loadSourcesAsBundled() {
  if (isLoading) return
  isLoading = true
  /** @type {Map<string, import('node:module').ResolveFnOutput>} */
  const ownPackages = new Map()
  registerHooks({
    resolve(specifier, context, nextResolve) {
      if (specifier.endsWith(SCRIPT_SUFFIX)) {
        const { url } = nextResolve(specifier.slice(0, -SCRIPT_SUFFIX.length), context)
        return { url: pathToFileURL(scriptTextOf(fileURLToPath(url))).href, format: 'module', shortCircuit: true }
      }
      const resolved = resolveAlone(specifier, context) ?? ownPackages.get(specifier) ?? nextResolve(specifier, context)
      if (specifier.startsWith('@quillstead/')) ownPackages.set(specifier, { ...resolved, shortCircuit: true })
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

/**
 * Most imports say exactly what they want. Vitest would tell its main process of each, some thousand times for each test
 * file, though it replaces no modules here.
 * @param {string} specifier
 * @param {import('node:module').ResolveHookContext} context
 * @returns {import('node:module').ResolveFnOutput | null}
 */
function resolveAlone(specifier, { parentURL = '', conditions }) {
  if (specifier.startsWith('node:')) return { url: specifier, format: 'builtin', shortCircuit: true }
  const isExact = /^\.\.?\/.*\.(ts|m?js)$/.test(specifier) && conditions.includes('import')
  return isExact ? { url: new URL(specifier, parentURL).href, shortCircuit: true } : null
}
