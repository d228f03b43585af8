/*
 * Checks the order and the labels of the skills that a message asks for.
 */
import { expect, test } from 'vitest'
import { setInterfaceLocale } from '../../../shell/text/i18n.ts'
import { messageSkills } from './message-skills.ts'

test('a message shows the plug-in whose skills it asks for, then single skills', async () => {
  // The labels are translated, so the language must be set before they are built.
  await setInterfaceLocale('en-US')
  const ofFigma = ['quillstead-product-design@1', 'quillstead-figma-authoring@1', 'quillstead-design-review@1']
  const skills = messageSkills(['house-style@2', ...ofFigma, 'web-research@1'])
  expect(skills.map(({ key, label }) => [key, label])).toEqual([
    ['plugin:figma', 'Figma'],
    ['skill:house-style@2', 'house-style'],
    ['skill:web-research@1', 'Web research'],
  ])
  // Titles are looked up without the version: `house-style@2` finds `house-style`. Without a
  // title, that bare name is the label.
  expect(messageSkills(['house-style@2'], new Map([['house-style', 'House style']]))[0]?.label).toBe('House style')
  expect(skills[0]).toMatchObject({ skillRefs: ofFigma, iconUrl: expect.stringMatching(/^data:image/) })
})
