/*
 * Checks the decoding of prompts, kinds and answers, and what an answer leaves on its interaction.
 * The tables of refused cases pair an input with a part of the expected error, so each shows which
 * rule stops it. The answer cases run the decoder and the applying step one after the other, as
 * the second takes what the first returns.
 */
import { expect, test } from 'vitest'
import {
  applyStructuredInteractionAnswer,
  decodeInteractionKind,
  decodeInteractionPrompt,
  decodeStructuredInteractionResponse,
} from './interaction-documents.ts'
import type { ChatInteraction } from './ledger-message.ts'

/**
 * Two options are the base of the counts below: with an answer in one's own words the capacity is
 * 3, without it 2.
 */
const OPTIONS = ['tea', 'coffee'].map((value) => ({ value, label: value.toUpperCase() }))
const SELECTION = { kind: 'multi_select', title: 'Drinks', options: OPTIONS }

test('a question comes with what it allows', () => {
  // The title is filled in for cases that don't set it, so they fail for the reason under test. A
  // case may still override it, as the one with the empty title does.
  const decode = (prompt: object) => decodeInteractionPrompt(JSON.stringify({ title: 'Drinks', ...prompt }))
  expect(decode(SELECTION)).toMatchObject({ required: true, allowOther: true, minSelections: 1, maxSelections: 3 })
  expect(decode({ ...SELECTION, required: false, allow_other: false })).toMatchObject({
    minSelections: 0,
    maxSelections: 2,
  })
  // A text input has nothing to select, so both limits are 0 and allowOther is false, although
  // allow_other defaults to true.
  expect(decode({ kind: 'text_input' })).toMatchObject({ allowOther: false, minSelections: 0, maxSelections: 0 })

  // The order of checks matters for the reasons. A maximum on a single_select is refused for being
  // there at all, while a maximum of 4 on the multi_select is refused for exceeding the capacity
  // of 3.
  const refused: [object, string][] = [
    [{ kind: 'rating' }, 'prompt violates the product contract'],
    [{ kind: 'confirm', title: '' }, 'prompt violates the product contract'],
    [{ ...SELECTION, options: [{ value: 'tea' }] }, 'option is incomplete'],
    [{ ...SELECTION, required: 'yes' }, 'invalid boolean constraints'],
    [{ ...SELECTION, min_selections: -1 }, 'invalid selection count'],
    [{ kind: 'single_select', options: OPTIONS, max_selections: 1 }, 'invalid selection constraints'],
    [{ kind: 'single_select' }, 'invalid selection constraints'],
    [{ ...SELECTION, min_selections: 0 }, 'inconsistent selection constraints'],
    [{ ...SELECTION, max_selections: 4 }, 'inconsistent selection constraints'],
    [{ kind: 'confirm', options: OPTIONS }, 'inconsistent selection constraints'],
  ]
  // The prompt is given as the message of expect, so a failure names its case.
  for (const [prompt, reason] of refused) expect(() => decode(prompt), JSON.stringify(prompt)).toThrow(reason)
  expect(() => decodeInteractionPrompt('Drinks?')).toThrow('is not valid JSON')
})

test('kinds come as words and as names of the protocol', () => {
  expect(['oauth', 'INTERACTION_KIND_OAUTH'].map(decodeInteractionKind)).toEqual(['oauth', 'oauth'])
  // Upper case alone isn't enough: `OAUTH` is neither the plain word nor the full protocol name.
  for (const kind of ['OAUTH', '', undefined]) expect(() => decodeInteractionKind(kind)).toThrow('closed product')
})

test('an answer is compared with its question, and kept with it', () => {
  // Holds only the fields that these cases need, hence the cast. The id repeats the value because
  // answers are matched by id.
  const question = (fields: Partial<ChatInteraction>) =>
    ({
      interaction_type: 'multi_select',
      options: OPTIONS.map((option) => ({ id: option.value, ...option })),
      allow_other: true,
      max_selections: 3,
      selectedOptions: [],
      ...fields,
    }) as unknown as ChatInteraction
  const answered = (fields: Partial<ChatInteraction>, answer: unknown) => {
    const interaction = question(fields)
    applyStructuredInteractionAnswer(interaction, decodeStructuredInteractionResponse(interaction, answer))
    return [interaction.selectedOptions, interaction.userInput]
  }
  const single = { interaction_type: 'single_select' } as const
  // The old userInput has to disappear when the new answer consists of offered options alone.
  expect(answered({ userInput: 'old' }, { values: ['coffee', 'tea'] })).toEqual([['coffee', 'tea'], undefined])
  // The unoffered "milk" moves to userInput, and the marker for it comes after the offered
  // options, although "milk" was given first.
  expect(answered({}, { values: ['milk', 'tea'] })).toEqual([['tea', '__quillstead_interaction_other__'], 'milk'])
  expect(answered(single, { value: 'tea' })).toEqual([['tea'], undefined])
  expect(answered({ interaction_type: 'text_input' }, { text: '' })).toEqual([[], ''])

  // Two unoffered values pass the bounds, as 2 is below the maximum of 3, and fail only because
  // one answer at most may be in own words.
  const refused: [Partial<ChatInteraction>, unknown, string][] = [
    [{}, { values: ['tea', 'tea'] }, 'violates the frozen bounds'],
    [{ min_selections: 1 }, { values: [] }, 'violates the frozen bounds'],
    [{}, { values: ['milk', 'water'] }, 'multi-select response is outside the frozen options'],
    [{}, { values: 'tea' }, 'multi-select response is invalid'],
    [{ ...single, allow_other: false }, { value: 'milk' }, 'single-select response is outside the frozen options'],
    [single, {}, 'single-select response is invalid'],
    [{ interaction_type: 'text_input' }, 'tea', 'text-input response is invalid'],
    [{ interaction_type: 'confirm' }, { value: 'yes' }, 'Confirmation entered the Content response channel'],
    [{ interaction_type: 'authorize' }, { text: 'secret' }, 'cannot expose its response'],
  ]
  for (const [fields, answer, reason] of refused) expect(() => answered(fields, answer)).toThrow(reason)
})
