/*
 * Tables of input and expected output for the address functions and the failure texts. They run
 * without a panel, on the default settings with single fields replaced where a case needs it.
 */
import { expect, test } from 'vitest'
import { DEFAULT_QUILLSTEAD_BROWSER_USE_SETTINGS } from '../../../shell/state/browser-use-settings.ts'
import { setInterfaceLocale } from '../../../shell/text/i18n.ts'
import { newTabUrl, normalizeBrowserAddress, tabLabel } from './browser-address.ts'
import { browserFailureText } from './load-failure.ts'

const settings = DEFAULT_QUILLSTEAD_BROWSER_USE_SETTINGS
const search = 'https://www.google.com/search?q='

test.each([
  ['  ', ''],
  ['about:blank', 'about:blank'],
  ['FTP://a', 'FTP://a'],
  ['art-walk.example/register', 'https://art-walk.example/register'],
  ['localhost:3000/a', 'http://localhost:3000/a'],
  ['shop.localhost', 'http://shop.localhost'],
  ['u@127.0.0.1/x', 'http://u@127.0.0.1/x'],
  ['192.168.0.4:80', 'https://192.168.0.4:80'],
  ['3.14', 'https://3.14'],
  ['localhost?x', `${search}localhost%3Fx`],
  ['print & post', `${search}print%20%26%20post`],
])('%j leads to %j', (typed, url) => {
  expect(normalizeBrowserAddress(typed, settings)).toBe(url)
})

test('words are no search for those who don’t want it, and a new tab begins as they like', () => {
  expect(normalizeBrowserAddress('two words', { ...settings, searchFromAddressBar: false })).toBe('https://two words')
  const modes = [
    {},
    { newTabMode: 'search' },
    { newTabMode: 'custom' },
    { newTabMode: 'custom', customHomeUrl: 'a.bc' },
  ]
  // A custom mode without an address falls back to the blank page, and `a.bc` gains its scheme on
  // the same path as typed text.
  expect(modes.map((mode) => newTabUrl({ ...settings, ...mode } as typeof settings))).toEqual([
    'about:blank',
    'https://www.google.com/',
    'about:blank',
    'https://a.bc',
  ])
})

test('a tab is called by its title, else by its site', () => {
  // The three addresses are paired first with a title, then with a blank one, so the last three
  // results come from the address alone.
  const tabs = [' Art ', ' '].flatMap((title) =>
    ['https://a.bc:80/x', 'about:blank', 'x y/z'].map((url) => ({ title, url })),
  )
  expect(tabs.map(tabLabel)).toEqual(['Art', 'Art', 'Art', 'a.bc', null, 'x y'])
})

test('failures say what the user can do', async () => {
  await setInterfaceLocale('en-US')
  // A net error keeps its code but loses its number, an unspecific text is replaced, and a message
  // in plain words is kept, trimmed.
  const failures = [
    new Error('net::ERR_NAME_NOT_RESOLVED (-105)'),
    'Request Timeout',
    ' The profile is in use ',
    null,
    'net::ERR_BLOCKED_BY_CLIENT',
  ]
  expect(failures.map(browserFailureText)).toEqual([
    'Page failed to load (ERR_NAME_NOT_RESOLVED). Check the network and retry.',
    'Page failed to load. Check the network and retry.',
    'The profile is in use',
    'Page failed to load. Check the network and retry.',
    expect.stringContaining('A website wanted to lead here'),
  ])
})
