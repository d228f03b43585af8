/*
 * Finds tokens that tokens.css doesn't declare, colours written out in styles, and palettes in
 * `THEMES` that differ from tokens.css. An empty list means no faults.
 */
import { globSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { THEMES } from '../../renderer/shell/kit/themes.ts'

const TOKENS = 'renderer/shell/kit/tokens.css'
const COLOUR = /#[\da-f]{3,8}\b|\b(?:rgba?|hsla?|oklch|oklab|hwb)\(/gi

/** Screens take every colour from the design tokens, so that it is right in all themes. */
export function checkStyles(root: string): string[] {
  const tokens = readFileSync(path.join(root, TOKENS), 'utf8')
  // The colon picks out declarations, so a token merely used in `var(--ds-x)` doesn't become known
  // by that.
  const known = new Set(tokens.match(/--ds-[\w-]+(?=:)/g))
  const files = globSync('renderer/**/*.{css,vue}', { cwd: root }).map((file) => file.replaceAll(path.sep, '/'))

  const faults = files
    .filter((file) => file !== TOKENS)
    .flatMap((file) => {
      const text = readFileSync(path.join(root, file), 'utf8')
      const unknown = (text.match(/--ds-[\w-]+/g) ?? []).filter((token) => !known.has(token))
      // Unlike tokens, colours are looked for in styles only: elsewhere in a component `#add` may
      // be a link or a name.
      const colours = stylesOf(file, text).match(COLOUR) ?? []
      return [
        ...unknown.map((token) => `${file} uses ${token}, which ${TOKENS} doesn't have`),
        ...colours.map((colour) => `${file} has a colour of its own, ${colour}: take a token`),
      ]
    })
  return [...faults, ...checkPalettes(tokens)]
}

/** Some code can't read the tokens, and has the palettes as values. */
function checkPalettes(tokens: string): string[] {
  return THEMES.flatMap(({ name, palette }) => {
    // Reads from the theme's selector to the first closing brace, so its first block must hold the
    // whole palette, each line written exactly as compared below.
    const block = tokens.slice(tokens.indexOf(`[data-theme="${name}"]`)).split('}', 1)[0] ?? ''
    return Object.entries(palette)
      .filter(([role, colour]) => !block.includes(`--ds-palette-${role}: ${colour};`))
      .map(([role]) => `The theme ${name} has another "${role}" in ${TOKENS}`)
  })
}

function stylesOf(file: string, text: string): string {
  if (!file.endsWith('.vue')) return text
  return [...text.matchAll(/<style[^>]*>([^]*?)<\/style>/g)].map(([, css]) => css).join('\n')
}
