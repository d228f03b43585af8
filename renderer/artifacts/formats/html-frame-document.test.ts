/*
 * Checks prepareHtmlSrcdoc by the letters it returns: the base it settles on, what becomes of
 * links to a place in the page, and the doctype.
 */
import { expect, test } from 'vitest'
import { prepareHtmlSrcdoc } from './html-frame-document.ts'

/**
 * The space before # has to be trimmed before the address is tested, but it stays in the page when
 * no base leads away.
 */
const link = '<a href=" #end">end</a>'

test.each([
  ['', '', ''],
  [link, '', '<base href="about:srcdoc"></head><body><a href=" #end" target="_self">'],
  [
    link,
    ' https://a.example/ ',
    '<base href="https://a.example/"></head><body><a href="about:srcdoc#end" target="_self">',
  ],
  [
    `<head><base href="/x/"></head>${link}`,
    'https://a.example',
    '<base href="/x/"></head><body><a href="about:srcdoc#end" target="_self">',
  ],
  ['<a href="b.html">b</a>', '', '<body><a href="b.html">b</a>'],
])('links within %j stay in the frame', (html, base, expected) => {
  expect(prepareHtmlSrcdoc(html, base)).toContain(expected)
})

test('the page keeps its doctype, which decides how it is laid out', () => {
  expect(prepareHtmlSrcdoc('<!doctype html><title>a</title>')).toMatch(/^<!doctype html><html>/i)
})
