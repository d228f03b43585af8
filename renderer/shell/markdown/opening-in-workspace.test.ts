/*
 * Tests how a local path reaches the shell: `openingInWorkspace` adds the workspace to it or
 * refuses it, and `localPathOfHref` turns an href into a path.
 */
import { expect, test, vi } from 'vitest'
import { setInterfaceLocale } from '../text/i18n.ts'
import { localPathOfHref } from './decoration.ts'
import { openingInWorkspace } from './opening-in-workspace.ts'

test('a path of the workspace opens in it, and another one says where it lies', async () => {
  // The error expected below is compared in English.
  await setInterfaceLocale('en-US')
  const open = vi.fn()
  const actions = { openLocalPathInSystem: open, revealLocalFileInManager: open, openExternalUrl: open }
  const { openLocalPathInSystem, revealLocalFileInManager } = openingInWorkspace(actions, '/home/ann/')
  void openLocalPathInSystem('/home/ann/a.md')
  void revealLocalFileInManager('a.md', { workspaceRoot: '/first' })
  expect(open.mock.calls).toEqual([
    ['/home/ann/a.md', { workspaceRoot: '/home/ann/' }],
    ['a.md', { workspaceRoot: '/first' }],
  ])
  // This folder's name begins with the letters of the workspace's, so whole names must count. The
  // refusal is thrown at once, not as a rejected promise.
  expect(() => openLocalPathInSystem('/home/annette/a.md')).toThrow('Outside the workspace: /home/annette/a.md')
})

// Escapes are decoded and a fragment is dropped, but an escaped "#" belongs to the name, and a "%"
// that begins no escape stays.
test.each([
  ['Roof%20plan.txt', 'Roof plan.txt'],
  ['my%20plans/Roof%20plan%202.md#L3', 'my plans/Roof plan 2.md'],
  ['Costs.csv', 'Costs.csv'],
  ['Costs%20%232.csv', 'Costs #2.csv'],
  ['plan.md#the-roof', 'plan.md'],
  // It may be one: whoever presses it reads that there is no such file, and gets to no site.
  ['evil.example', 'evil.example'],
  ['100%.md', '100%.md'],
  ['a%20file', 'a file'],
])('the link %s leads to a file of the workspace', (href, path) => {
  expect(localPathOfHref(href, { workspaceRoot: '/home/ann' })).toBe(path)
})
