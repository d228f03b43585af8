/*
 * Checks that decorating a text again keeps its file links intact while their address is hidden,
 * and which addresses count as paths in a workspace.
 */
import { expect, test } from 'vitest'
import { hideOwnAddresses } from '../frame/hover-addresses.ts'
import { decorateAnchors, localPathOfHref, type DecorationContext } from './decoration.ts'

const CONTEXT: DecorationContext = {
  workspaceRoot: '/home/ann/House',
  interactive: true,
  externalUrlOpenMode: 'system',
  localPathOpenMode: 'system',
  streaming: false,
  translate: (key) => key,
}

test('a link to a file goes on leading there while the pointer is on it', () => {
  document.body.innerHTML = '<p><a href="docs/plan.md">the plan</a></p>'
  const link = document.querySelector('a')!
  const decorate = () => decorateAnchors(document.body, CONTEXT)
  // Moves the path to `data-local-path` and leaves '#' as the address, which the predicate below
  // matches.
  decorate()
  const stop = hideOwnAddresses(window, (address) => address === '#')

  link.dispatchEvent(new Event('pointerover', { bubbles: true }))
  // The link is skipped while it has a mark but no `href`. Otherwise the missing address would
  // count as no path, and the mark would be removed.
  decorate()
  expect(link.hasAttribute('href')).toBe(false)
  expect(link.dataset['localPath']).toBe('docs/plan.md')
  stop()
  decorate()
  expect(link.getAttribute('href')).toBe('#')
  expect(link.dataset['localPath']).toBe('docs/plan.md')
})

test.each([
  ['server.log', 'server.log'],
  ['server.log:120', 'server.log'],
  ['Makefile', 'Makefile'],
  ['src/Makefile#L3', 'src/Makefile'],
  ['.github/CODEOWNERS', '.github/CODEOWNERS'],
  ['site%20plan.dwg', 'site plan.dwg'],
  [' odd/end%20 ', 'odd/end '],
  ['plan.md#roof', 'plan.md'],
  ['#roof', undefined],
  ['/help', undefined],
  ['//server/plan.md', undefined],
  ['mailto:ann@house.example', undefined],
  ['ann@house.example', undefined],
  ['tel:110', undefined],
  ['www.house.example', undefined],
  ['house.example/roof', undefined],
])('a link to "%s" opens the file %s', (href, path) => {
  // In ' odd/end%20 ' the outer spaces are trimmed before decoding, so the encoded one survives as
  // part of the name.
  expect(localPathOfHref(href, CONTEXT)).toBe(path)
  // The paths found above are all relative, so without a workspace none of them counts.
  if (path) expect(localPathOfHref(href, { workspaceRoot: '' })).toBeUndefined()
})
