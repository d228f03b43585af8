/*
 * Runs `givePrompts` on a deck of two slides and reads the result back through `openEditableDeck`,
 * to see which placeholders got texts.
 */
import { expect, test } from 'vitest'
import { deck, textBox } from '../deck/deck.fixture.ts'
import { openEditableDeck } from './editable-deck.ts'
import { givePrompts } from './prompts.ts'

const box = { id: 5, x: 80, y: 80, width: 900, height: 200 }
const placeholder = (type: string, text: string) =>
  textBox({ ...box, y: type === 'title' ? 80 : 400 }, text).replace(
    '<p:nvPr/>',
    `<p:nvPr><p:ph type="${type}"/></p:nvPr>`,
  )

test('an empty slide of a template gets places, and one that somebody has written stays as it is', () => {
  // The empty body beside a written title is the point here: one text keeps the whole slide from
  // being filled.
  const written = placeholder('title', 'Members stay') + placeholder('body', '')
  const file = deck([{ shapes: placeholder('title', '') + placeholder('body', '') }, { shapes: written }])
  const [empty, other] = openEditableDeck(givePrompts(file)).pages()
  expect(empty).toMatchObject({ title: 'The title', text: 'The text' })
  expect(other).toMatchObject({ title: 'Members stay' })
  expect(other).not.toHaveProperty('text')
})
