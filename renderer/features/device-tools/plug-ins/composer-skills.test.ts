/*
 * Checks when the skills that a message asks for are shown as the Figma plug-in and when they
 * stand alone.
 */
import { expect, test } from 'vitest'
import { groupComposerRuntimeSkills } from './composer-skills.ts'

const DESIGN = 'Quillstead-Product-Design'
const AUTHORING = 'QUILLSTEAD-FIGMA-AUTHORING@17'
const REVIEW = 'quillstead-design-review'

test.each([
  ['all skills of a plug-in', [REVIEW, 'web@1', AUTHORING, DESIGN, REVIEW], [DESIGN, AUTHORING, REVIEW], ['web@1']],
  ['some of them', [DESIGN, REVIEW], undefined, [DESIGN, REVIEW]],
  ['what is no version', [DESIGN, AUTHORING, `${REVIEW}@02`], undefined, [DESIGN, AUTHORING, `${REVIEW}@02`]],
  [
    'one of them in two versions',
    [`${REVIEW}@1`, `${REVIEW}@2`, DESIGN, AUTHORING],
    [DESIGN, AUTHORING, `${REVIEW}@2`],
    [`${REVIEW}@1`],
  ],
])('a message that asks for %s', (_, skillRefs, ofFigma, alone) => {
  const { plugins, standaloneSkillRefs } = groupComposerRuntimeSkills(skillRefs)
  expect(plugins.map(({ pluginId, requestedSkillRefs }) => [pluginId, requestedSkillRefs])).toEqual(
    ofFigma ? [['figma', ofFigma]] : [],
  )
  expect(standaloneSkillRefs).toEqual(alone)
})
