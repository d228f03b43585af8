import { expect, test } from 'vitest'
import { isPresentationAuthoringSkill } from './presentation-skill.ts'

test.each([
  ['presentation-authoring', true],
  [' Quillstead-Presentation-Authoring@1.2.0 ', true],
  ['@presentation-authoring', false],
  ['presentation-authoring-notes@1', false],
])('%j writes presentations: %s', (reference, writes) => {
  expect(isPresentationAuthoringSkill(reference)).toBe(writes)
})
