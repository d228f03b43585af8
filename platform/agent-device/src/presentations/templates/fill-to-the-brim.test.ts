import { expect, test } from 'vitest'
import { fillToTheBrim } from './fill-to-the-brim.ts'

test('a slide is filled with whole words, and earlier lines keep their look', () => {
  const page = { title: 'Why', items: ['72 %\nof all', '- 18'] }
  expect(fillToTheBrim(page, { title: 12, items: [15, 20] })).toEqual({
    title: 'Here is room',
    items: ['72 %\nHere is', '- Here is room for as'],
  })
  expect(fillToTheBrim({ text: '- 我们\n- 去哪里' }, { text: 9 })).toEqual({ text: '- 我们\n- 这里最多可' })
  // Where nothing is known of the room, the text that stands there tells it.
  expect(fillToTheBrim({ title: 'Why', text: 'What follows' }, {})).toEqual({ title: 'Why', text: 'Here is room' })
})
