import type { Plugin } from 'rolldown'

/**
 * Takes Node's own modules without an import. That would read every member of the module, also those that load large
 * parts of Node at their first use: some 20 ms of each start.
 */
export function builtinModules(): Plugin {
  return {
    name: 'builtin-modules',
    // Line for line, so the source map stays right.
    renderChunk: (code) => ({ code: code.replace(BUILTIN_IMPORT, takeDirectly), map: null }),
  }
}

/** As the bundler writes them. Those of a whole namespace stay imports. */
const BUILTIN_IMPORT = /^import (?:([\w$]+)(?:, )?)?(\{ [^}]+ \})? from "(node:[\w/]+)";$/gm

function takeDirectly(_: string, whole: string | undefined, members: string | undefined, name: string): string {
  const module = `process.getBuiltinModule("${name}")`
  const names = members?.replaceAll(' as ', ': ')
  if (!whole) return `const ${names} = ${module};`
  return `const ${whole} = ${module}${names ? `, ${names} = ${whole}` : ''};`
}
