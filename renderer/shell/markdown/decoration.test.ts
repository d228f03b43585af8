import { expect, test } from 'vitest'
import { hideOwnAddresses } from '../frame/hover-addresses.ts'
import { decorateAnchors, type DecorationContext } from './decoration.ts'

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
  decorate()
  const stop = hideOwnAddresses(window, (address) => address === '#')

  link.dispatchEvent(new Event('pointerover', { bubbles: true }))
  decorate()
  expect(link.hasAttribute('href')).toBe(false)
  expect(link.dataset['localPath']).toBe('docs/plan.md')
  stop()
  decorate()
  expect(link.getAttribute('href')).toBe('#')
  expect(link.dataset['localPath']).toBe('docs/plan.md')
})
