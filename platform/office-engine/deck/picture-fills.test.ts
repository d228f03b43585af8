/*
 * Draws one slide with the same picture in two round forms and looks at the resulting SVG. Both
 * must come out as an image cut by an ellipse, though one begins as a shape and the other as a
 * picture.
 */
import { expect, test } from 'vitest'
import { deck, picture, textBox } from './deck.fixture.ts'
import { openDeck } from './open-deck.ts'
import { drawSlides } from './slide-drawings.ts'
import { everyElement, parseSvg } from './svg-tree.ts'

/**
 * It has to pass the tests of `openDeck`, or neither shape would get its picture.
 */
const PIXEL = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
)

test('round photos are drawn, be they shapes filled with a picture or pictures with a shape', async () => {
  const box = { x: 20, y: 40, width: 200, height: 100 }
  const fill =
    '<a:blipFill><a:blip r:embed="p1"/><a:srcRect l="25000" r="25000"/>' +
    '<a:stretch><a:fillRect t="-50000"/></a:stretch></a:blipFill>'
  const round = (shape: string) => shape.replace('prst="rect"', 'prst="ellipse"').replace('<a:noFill/>', fill)
  const shapes = round(textBox({ id: 2, ...box }, 'Ida')) + round(picture({ id: 3, ...box }, 'p1'))
  const relations = { p1: '../media/image1.png' }
  const { slides } = await drawSlides(
    openDeck(deck([{ shapes, relations }], { 'ppt/media/image1.png': PIXEL })),
    () => 10,
  )
  const images = [...everyElement(parseSvg(slides[0]!.svg))].filter(({ name }) => name === 'image')
  // Cropping a quarter on both sides doubles the width of 200 to 400 and moves it 100 to the left.
  // The room begins 50 above the shape, which makes the height 150. The second picture just fills
  // its box.
  expect(images.map(({ attributes: { x, y, width, height } }) => [x, y, width, height].map(Number))).toEqual([
    [-100, -50, 400, 150],
    [0, 0, 200, 100],
  ])
  expect(slides[0]!.svg.match(/<clipPath[^>]*><ellipse/g)).toHaveLength(2)
  expect(slides[0]!.leftOut).toEqual([])
})
