import * as fc from 'fast-check'
import { expect, test } from 'vitest'
import { DocumentTextHistory } from './document-text-history.ts'

test('every text comes back on the way back, and again on the way forth', async () => {
  const texts = fc.array(fc.string({ unit: fc.constantFrom('a', 'b', '\n', '😀') }), { minLength: 1, maxLength: 20 })
  await fc.assert(
    fc.property(texts, (written) => {
      const history = new DocumentTextHistory('start')
      const seen = ['start', ...written.filter((text) => history.commit(text))]
      const bytes = history.historyBytes
      const back = seen.toReversed().map((text) => [text, history.sourceText, history.undo()])
      expect(back.every(([text, shown]) => text === shown)).toBe(true)
      expect(history.historyBytes).toBe(0)
      while (history.redo());
      expect([history.sourceText, history.historyBytes]).toEqual([seen.at(-1), bytes])
    }),
  )
})

test('a new text ends the way forth', () => {
  const history = new DocumentTextHistory('one')
  history.commit('two')
  expect(history.commit('two')).toBe(false)
  history.undo()
  history.commit('three')
  expect([history.canUndo, history.canRedo]).toEqual([true, false])
})

test('the way back leads on behind a text from outside, which stays, up to where both have changed the same', () => {
  const history = new DocumentTextHistory('a,\nb,\nc,\n')
  history.commit('a,0\nb,\nc,\n')
  history.commit('a,0\nb,1\nc,\n')
  expect(history.replaceExternal('a,0\nb,1\nc,\n')).toBe(false)
  // What is being typed, "2", is no step yet.
  expect(history.replaceExternal('a,00\nb,1\nd,4\nc,2\n', 'a,0\nb,1\nc,2\n')).toBe(true)
  expect(history.sourceText).toBe('a,00\nb,1\nd,4\nc,\n')
  expect([history.undo(), history.sourceText]).toEqual([true, 'a,00\nb,\nd,4\nc,\n'])
  expect(history.undo()).toBe(false)
  expect([history.redo(), history.sourceText]).toEqual([true, 'a,00\nb,1\nd,4\nc,\n'])
  expect(history.replaceExternal('all else')).toBe(true)
  expect([history.undo(), history.redo(), history.sourceText]).toEqual([false, false, 'all else'])
})

test('old steps go when there are too many, and when they are too large all but the newest', () => {
  const history = new DocumentTextHistory('', 20, 2)
  for (const text of ['a', 'ab', 'abc']) history.commit(text)
  expect(history.undoStack).toHaveLength(2)
  history.commit('abc' + 'long'.repeat(10))
  expect(history.undoStack).toHaveLength(1)
  expect(history.undo() && history.sourceText).toBe('abc')
  history.redo()
  history.commit('short')
  expect(history.undoStack).toHaveLength(1)
})
