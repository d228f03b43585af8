/*
 * Reads a document with the places of its elements, replaces one text by those places and expects
 * all other signs back unchanged.
 */
import { expect, test } from 'vitest'
import { spliceXml } from './splice-xml.ts'
import { parseXml, textOf, type XmlPlaces } from './xml.ts'

test('a text changes at its place, and every other sign of a long document stays', () => {
  // Some 190,000 signs span several portions of 65,536, so places must count on across them. The
  // emoji takes two units of a string.
  const before = `\uFEFF<?xml version="1.0"?>\r\n<a><!-- x --><b c='1'/>${'<p >é😀\r\n&amp;</p >'.repeat(10_000)}`
  const document = `${before}<p>old &lt;</p><p><q/></p></a>\r\n`
  const places: XmlPlaces = new Map()
  parseXml(document, places)
  const splices = [...places].flatMap(([element, { contentStart, contentEnd }]) =>
    element.name === 'p' && textOf(element) === 'old <' ? [{ start: contentStart, end: contentEnd, xml: 'new' }] : [],
  )
  expect(spliceXml(document, splices)).toBe(`${before}<p>new</p><p><q/></p></a>\r\n`)
  for (const [{ name }, { start, end, contentEnd }] of places) {
    const whole = document.slice(start, end)
    expect(whole.startsWith(`<${name}`) && whole.endsWith('>')).toBe(true)
    // Empty for `<q/>`, whose content ends where the element does.
    expect(document.slice(contentEnd, end)).toMatch(/^(<\/\w+ ?>)?$/)
  }
})
