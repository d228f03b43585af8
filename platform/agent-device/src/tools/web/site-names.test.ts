import { expect, test } from 'vitest'
import { mentionsSite, namesAddress, sitesWithin } from './site-names.ts'

test.each([
  ['Begin at slate-guide.example.', 'https://slate-guide.example/'],
  ['Begin at Slate-Guide.example/Roofs, please', 'http://slate-guide.example/Roofs'],
  ['看看https://slate.example/a?b=c。', 'https://slate.example/a?b=c'],
  ['[it](https://slate.example/A_(b))', 'https://slate.example/A_(b)'],
  ['"https://slate.example/a/"', 'https://slate.example/a'],
  ['bücher.example/größe', 'https://xn--bcher-kva.example/gr%C3%B6%C3%9Fe'],
])('%j names %s', (text, address) => {
  expect(namesAddress(text, address)).toBe(true)
})

test.each([
  ['https://slate.example/list', 'https://slate.example/'],
  ['https://slate.example/', 'https://slate.example/list'],
  ['https://slate.example/list', 'https://slate.example/l'],
  ['https://slate.example/list', 'https://slate.example/LIST'],
  ['https://slate.example/list', 'https://slate.example/%6Cist'],
  ['https://slate.example/list', 'https://key@slate.example/list'],
  ['https://slate.example.test', 'https://slate.example'],
  ['https://my-slate.example', 'https://slate.example'],
  ['me@slate.example', 'https://slate.example'],
  ['file:///etc/passwd', 'file:///etc/passwd'],
])('%j doesn’t name %s', (text, address) => {
  expect(namesAddress(text, address)).toBe(false)
})

test('a page that was asked for a site may have its link from there', () => {
  const asked = 'https://search.example/?q=see%20https%3A%2F%2FKey.Evil.test%2F'
  expect(mentionsSite(asked, 'https://key.evil.test/x')).toBe(true)
  expect(mentionsSite('https://search.example/?q=http://böse.test/', 'http://xn--bse-sna.test/x')).toBe(true)
  expect(mentionsSite(asked, 'https://search.example/next')).toBe(false)
  expect(mentionsSite(asked, 'https://slate.example/')).toBe(false)
})

test.each([
  ['https://slate.example/go?to=https%253A%252F%252Fkey.evil.test%2Fx', ['key.evil.test']],
  ['https://slate.example/go?next=//evil.test:8080', ['evil.test:8080']],
  ['https://slate.example/go?to=/%5Cevil.test', ['evil.test']],
  ['https://slate.example/go?to=/%09/evil.test', ['evil.test']],
  ['https://slate.example/go?to=http:/evil.test/x', ['evil.test']],
  ['https://archive.example/web/http://old.example/', ['old.example']],
  ['https://slate.example//list?from=https://www.slate.example/', []],
])('%s leads on to %j', (address, sites) => {
  expect(sitesWithin(address)).toEqual(sites)
})
