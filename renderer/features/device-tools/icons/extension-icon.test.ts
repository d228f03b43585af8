/*
 * Checks how a slug or an entry's own address becomes a picture, and that the tables behind it fit
 * together. Expected pictures are read from the registry by key, so redrawing them breaks nothing
 * here.
 */
import { expect, test } from 'vitest'
import { builtinBrandIconUrl } from './brand-icons.ts'
import { resolveExtensionIconUrl } from './extension-icon.ts'
import { iconSlugAliases } from './icon-aliases.ts'
import { iconRegistry } from './icon-registry.ts'

// "neon" is found through the "mcp-" prefix. "Figma" shows that case counts, and "constructor"
// that nothing inherited from objects is found.
test.each([
  ['research', 'skill-research'],
  ['neon', 'mcp-neon'],
  ['chrome-devtools-mcp', 'mcp-chrome-devtools'],
  ['Figma', undefined],
  ['constructor', undefined],
])('%s is shown as %s', (slug, key) => {
  expect(resolveExtensionIconUrl(slug)).toBe(key && iconRegistry.get(key))
})

test.each([
  ['https://icons.example', 'https://icons.example/'],
  ['http://icons.example/a.png', undefined],
  ['https://ann@icons.example/a.png', undefined],
  ['https://:secret@icons.example/a.png', undefined],
  ['icons/a.png', undefined],
])('an entry whose own picture is at %s', (address, shown) => {
  expect(resolveExtensionIconUrl('figma', address)).toBe(shown ?? iconRegistry.get('figma'))
})

// An alias whose picture is missing would otherwise just show no picture.
test('every other name leads to a picture', () => {
  expect([...iconSlugAliases.values()].filter((key) => !iconRegistry.has(key))).toEqual([])
})

test('pictures are addresses that an image can show', () => {
  expect(builtinBrandIconUrl('terminal')).toMatch(/^data:image\/svg\+xml;charset=utf-8,%3Csvg%20xmlns/)
  expect(iconRegistry.get('mcp-neon')).toMatch(/^data:image\/x-icon;base64,AAAB/)
  expect(iconRegistry.get('gmail')).toMatch(/^data:image\/png;base64,iVBOR/)
})
