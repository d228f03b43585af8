/*
 * Checks how long lists are cut down for reading, and how answers are put into words for the
 * model.
 */
import { expect, test } from 'vitest'
import { answerTo, partOf, tellAnswer } from './author-answers.ts'

/**
 * Three such pages exceed the 24,000 bytes that may be read at once, while two stay below.
 */
const PAGES = ['One', 'Two', 'Three'].map((title) => ({ title, text: 'x'.repeat(10_000) }))
const brief = ({ title }: { title: string }) => ({ title })

test('what is too long to be read at once is listed, and read piece by piece', () => {
  const all = partOf('pages', PAGES, undefined, brief)
  expect(all).toEqual({ value: { pages: PAGES.map(brief) }, requires_narrower_pointer: true })
  expect(tellAnswer(answerTo('read', all))).toContain('/pages/0')
  expect(partOf('pages', PAGES, '/pages/2', brief)).toEqual({ value: { pages: [PAGES[2]] }, pointer: '/pages/2' })
  expect(partOf('pages', PAGES.slice(1), undefined, brief)).toEqual({ value: { pages: PAGES.slice(1) } })
})

test('findings are told by the numbers of slides, which people use too', () => {
  const draft = { draft_id: 'd', page_ids: ['256', '259'] }
  // Page 259 stands second in `page_ids`, hence “Slide 2”. The other finding has no page, and its
  // “3.” is part of the message.
  const diagnostics = [{ message: 'Too long.', page_id: '259' }, { message: '3. add: No room.' }]
  const answer = answerTo('edit', { draft, diagnostics })
  expect(answer.status).toBe('needs_revision')
  expect(tellAnswer(answer)).toBe('Draft d has 2 slides.\nTo put right:\n- Slide 2: Too long.\n- 3. add: No room.')
})
