/*
 * Mounts small components that ask for an answer, to check what survives from one page to the
 * next. No component provides the store, so each mount gets its own, and only localStorage links
 * them.
 */
import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { defineComponent, nextTick } from 'vue'
import { useUnfinishedAnswers } from './unfinished-answers.ts'

/** The question in a page that has just begun. */
function ask<Answer extends object>(questionId: string, begin: () => Answer) {
  let answer!: Answer
  let forget!: () => void
  const question = mount(
    defineComponent(() => {
      // Has to run during setup, where inject works and the watcher is tied to the component.
      const answers = useUnfinishedAnswers()
      answer = answers.of(questionId, begin)
      forget = () => answers.forget(questionId)
      return () => null
    }),
  )
  return { answer, forget, leave: () => question.unmount() }
}

test('an answer is found again as it was left, until it has been given', async () => {
  const begin = () => ({ text: '', choices: [] as string[] })
  const first = ask('roof', begin)
  first.answer.text = 'Slate'
  first.answer.choices.push('hill')
  // The watcher writes on the next tick; unmounting before that would stop it and lose the change.
  await nextTick()
  first.leave()

  expect(ask('tiles', begin).answer).toEqual(begin())
  // What another version of the application has written counts as far as it fits.
  expect(ask('roof', () => ({ text: '', choices: 0 })).answer).toEqual({ text: 'Slate', choices: 0 })

  const again = ask('roof', begin)
  expect(again.answer).toEqual({ text: 'Slate', choices: ['hill'] })
  again.forget()
  // The answer is no longer the known one, so its watcher must not store it again.
  again.answer.text = 'Tile'
  await nextTick()
  expect(ask('roof', begin).answer).toEqual(begin())
})

test('damaged storage costs nobody the question', () => {
  // Cut-off JSON can't be parsed, which counts as nothing kept.
  localStorage.setItem('quillstead.unfinished-answers', '{"roof":')
  expect(ask('roof', () => ({ text: 'As proposed' })).answer).toEqual({ text: 'As proposed' })
})
