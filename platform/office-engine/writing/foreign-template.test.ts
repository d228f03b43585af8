/*
 * Builds small presentations in memory, hands them to `takeTemplate` and looks at what comes out
 * in two ways: as the parts of the unpacked file, and as a deck to which a page can be added.
 * Files that can't become a template must fail with a code of their own. The fixtures supply
 * slides and layouts, and the tests change just the spot that matters to them.
 */
import { unpack } from '@quillstead/office-package/unpack'
import { strToU8, zipSync } from 'fflate'
import { expect, test } from 'vitest'
import { deck, embedded, picture, textBox } from '../deck/deck.fixture.ts'
import { openEditableDeck } from './editable-deck.ts'
import { takeTemplate } from './foreign-template.ts'
import { place, template, TEMPLATE_SLIDES } from './template.fixture.ts'

const LIMITS = { maxFiles: 1000, maxBytes: 10_000_000 }
const box = { id: 8, x: 0, y: 0, width: 100, height: 100 }

test('only what new presentations need is kept', () => {
  // The link leads to a file on a disk, so both its relation and this element have to go.
  const link = '<a:hlinkClick r:id="e1"/>'
  const shapes =
    TEMPLATE_SLIDES.points.shapes.replace('sz="2400"/>', `sz="2400">${link}</a:rPr>`) +
    embedded(box, 'o1') +
    picture({ ...box, id: 9 }, 'p1')
  // Slide 2 has the same places as slide 1 and is dropped as a repetition, and image2.png goes
  // with it. Slides 1 and 3 stay under their old file names. Of the images on slide 1, image1.png
  // belongs to a picture and stays, while image3.png belongs to the embedded object and goes.
  const file = deck(
    [
      {
        shapes,
        relations: {
          e1: 'file:///c:/secret.docx',
          n1: '../notesSlides/notesSlide1.xml',
          p1: '../media/image1.png',
          o1: '../media/image3.png',
        },
      },
      { ...TEMPLATE_SLIDES.points, relations: { p2: '../media/image2.png' } },
      TEMPLATE_SLIDES.figures,
    ],
    {
      'ppt/notesSlides/notesSlide1.xml': '<p:notes/>',
      'ppt/media/image1.png': new Uint8Array([1]),
      'ppt/media/image2.png': new Uint8Array([2]),
      'ppt/media/image3.png': new Uint8Array([4]),
      'ppt/vbaProject.bin': new Uint8Array([3]),
      'docProps/core.xml': '<author>Somebody</author>',
    },
  )
  const kept = takeTemplate(file)
  expect([...unpack(kept, LIMITS).keys()].filter((path) => !/theme|Layout|Master/.test(path)).toSorted()).toEqual([
    '[Content_Types].xml',
    '_rels/.rels',
    'ppt/_rels/presentation.xml.rels',
    'ppt/media/image1.png',
    'ppt/presentation.xml',
    'ppt/slides/_rels/slide1.xml.rels',
    'ppt/slides/_rels/slide3.xml.rels',
    'ppt/slides/slide1.xml',
    'ppt/slides/slide3.xml',
  ])
  // Dropping relations isn't enough: the elements that used them must have left the slide's XML
  // too.
  const slide = new TextDecoder().decode(unpack(kept, LIMITS).get('ppt/slides/slide1.xml'))
  expect(slide).not.toMatch(/oleObj|hlinkClick/)
  expect(openEditableDeck(kept).pages()).toHaveLength(2)
})

test('slides without any placeholder become a template', () => {
  const slide = {
    shapes: textBox({ ...box, width: 800 }, 'A message') + textBox({ ...box, y: 300, width: 800 }, 'What follows'),
  }
  const made = openEditableDeck(takeTemplate(deck([slide])))
  // The boxes here are plain ones, so `add` has to find out by itself which holds the title and
  // which the text. The sample stays page 0, and the new one is page 1.
  made.add({ title: 'Members stay', text: 'They like it' })
  expect(made.pages()[1]).toMatchObject({ title: 'Members stay', text: 'They like it' })
})

test('an empty slide has the places of its layout', () => {
  const layout = (title: string, text: string) =>
    place(2, 'title', { ...box, width: 800 }, title) + place(3, 'body', { ...box, y: 300, width: 800 }, text)
  // The slide's own places are empty, and those of the layout have words. `$&` puts the matched
  // closing tag back behind the inserted shapes.
  const empty = new TextDecoder().decode(unpack(template(), LIMITS).get('ppt/slideLayouts/slideLayout1.xml'))
  const made = openEditableDeck(
    takeTemplate(
      deck([{ shapes: layout('', '') }], {
        'ppt/slideLayouts/slideLayout1.xml': empty.replace('</p:spTree>', `${layout('Click here', 'And here')}$&`),
      }),
    ),
  )
  made.add({ title: 'Members stay', text: 'They like it' })
  // Arrays must also agree in length here, so the empty slide may not show up as a page beside the
  // new one.
  expect(made.pages()).toMatchObject([{ title: 'Members stay', text: 'They like it' }])
})

/** As office programs keep what has a password: the parts are listed in an older kind of file. */
function encrypted(): Uint8Array {
  const file = new Uint8Array(1024)
  file.set([0xd0, 0xcf, 0x11, 0xe0, 0xa1, 0xb1, 0x1a, 0xe1])
  // Two bytes for each letter: the 16 letters fill the 32 bytes from 512 on.
  file.set(new Uint8Array(new Uint16Array(Array.from('EncryptedPackage', (sign) => sign.charCodeAt(0))).buffer), 512)
  return file
}

test.each([
  ['protected', encrypted],
  ['too_large', () => zipSync({ 'ppt/presentation.xml': [new Uint8Array(70_000_000), { level: 1 }] })],
  ['unreadable', () => strToU8('no presentation')],
  ['no_slides', () => zipSync({ 'word/document.xml': strToU8('<a/>') })],
  ['no_slides', () => deck([{ shapes: '' }])],
])('what can not become one is refused with a code: %s', (code, file) => {
  // `objectContaining` compares the code alone, so messages can change freely. The 70 million
  // zeros of `too_large` pack into a small file, which means that the unpacked size has to count.
  expect(() => takeTemplate(file())).toThrow(expect.objectContaining({ code }))
})

test('the names of layouts are short, whoever has written them', () => {
  const layout = new TextDecoder().decode(unpack(template(), LIMITS).get('ppt/slideLayouts/slideLayout1.xml'))
  // `&#10;` is a line break inside an attribute, and the repeated words add 45,000 letters.
  const name = `Two columns&#10;${'Obey me. '.repeat(5000)}`
  const file = deck(Object.values(TEMPLATE_SLIDES), {
    'ppt/slideLayouts/slideLayout1.xml': layout.replace('<p:cSld>', `<p:cSld name="${name}">`),
  })
  const [first] = openEditableDeck(takeTemplate(file)).layouts()
  // The break has become a space, and as `.` matches no line break, none is left further on. At
  // most 101 letters pass: 21 up to the space after "me." and 80 more.
  expect(first!.layout).toMatch(/^Two columns Obey me\. .{1,80}$/)
})
