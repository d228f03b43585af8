/*
 * Runs the real skill sync against a catalog kept in a `Map`, so that the tests can compare the
 * flags of the skills before and after. `play` builds a new catalog per test and lets the test
 * alter the prepared archives, which is how failures are brought about. Covered are switching on
 * and off, the way back after a failed import, and the refusal of a wrong inventory.
 */
import type { PluginSkillArchives } from '@quillstead/types/desktop-commands/application'
import { expect, test, vi } from 'vitest'
import { createPluginSkillSync } from './plugin-skills.ts'
import { toRuntimeLibrarySkill } from './skills/runtime-library-skill.ts'
import { skillItem } from './skills/skill-items.fixture.ts'

/**
 * The stray space and the repeated name are deliberate input: the sync has to make `['design',
 * 'review']` of them, or the two archives wouldn't match.
 */
const FIGMA = { pluginId: 'figma', version: '2.0.1', skillNames: ['review ', 'design', 'design'] }

/** Plays the agent's catalog, in which the user has switched "design" off. */
function play(change: (archives: PluginSkillArchives) => PluginSkillArchives = (archives) => archives) {
  // "notes" belongs to no plug-in here and must come through untouched. "review" is absent until
  // it is imported.
  const skills = new Map([
    ['design', { installed: true, enabled: false }],
    ['notes', { installed: true, enabled: true }],
  ])
  const imported = vi.fn()
  const archives = ['design', 'review'].map((name) => ({ name, archivePath: `/a/${name}`, sha256: 'a'.repeat(64) }))
  const sync = createPluginSkillSync({
    prepareArchives: async (plugin) => change({ ...plugin, archives }),
    catalog: {
      listRuntimeSkills: async () =>
        [...skills].map(([name, flags], number) => ({
          ...toRuntimeLibrarySkill(skillItem(name, { number })),
          ...flags,
        })),
      async importRuntimeSkillArchive({ suggestedName = '', archivePath }) {
        imported(suggestedName)
        // The skill is entered before the archive is found damaged, so a failed import leaves
        // something behind that the sync has to undo.
        skills.set(suggestedName, { installed: true, enabled: true })
        if (!archivePath.startsWith('/a/')) throw new Error('Damaged')
        return { imported: true, name: suggestedName, displayName: suggestedName, sourceArchive: archivePath }
      },
      async setRuntimeSkillAvailability(skill, { installed, enabled }) {
        skills.set(skill.name, { installed, enabled })
        return toRuntimeLibrarySkill(skillItem(skill.name))
      },
    },
  })
  return { skills, imported, sync }
}

test('a plug-in brings its skills and takes them out of use, and no others', async () => {
  const { skills, sync } = play()
  const result = { pluginId: 'figma', skills: ['design', 'review'] }
  expect(await sync({ ...FIGMA, enabled: true })).toEqual({ ...result, enabled: true, changed: true })
  expect(skills.get('design')).toEqual({ installed: true, enabled: true })
  // Nothing differs the second time: both skills were on before and are on after, though they are
  // imported again.
  expect(await sync({ ...FIGMA, enabled: true })).toMatchObject({ changed: false })
  await sync({ ...FIGMA, enabled: false })
  expect(Object.fromEntries(skills)).toEqual({
    design: { installed: true, enabled: false },
    review: { installed: true, enabled: false },
    notes: { installed: true, enabled: true },
  })
})

// "design" comes first in order and is imported, which switches it on; then "review" fails. Both
// have to be taken back.
test('skills are as before when one of them can’t be brought', async () => {
  const { skills, sync } = play(({ archives: [design, review], ...plugin }) => ({
    ...plugin,
    archives: [design!, { ...review!, archivePath: '/b' }],
  }))
  await expect(sync({ ...FIGMA, enabled: true })).rejects.toThrow('Damaged')
  expect(skills.get('design')).toEqual({ installed: true, enabled: false })
  // It wasn't there before, which counts as neither installed nor enabled. The way back sets those
  // flags and doesn't remove the entry.
  expect(skills.get('review')).toEqual({ installed: false, enabled: false })
})

// Each case breaks one condition of an otherwise valid inventory. With two names expected, the
// first has three archives and the second one; the last has the right length but capital letters,
// and only lower-case hex passes.
test.each<[string, (archives: PluginSkillArchives) => PluginSkillArchives]>([
  ['one too many', (one) => ({ ...one, archives: [...one.archives, one.archives[0]!] })],
  ['one missing', (one) => ({ ...one, archives: one.archives.slice(1) })],
  ['of another version', (one) => ({ ...one, version: '2.0.0' })],
  ['no proper digest', (one) => ({ ...one, archives: one.archives.map((it) => ({ ...it, sha256: 'A'.repeat(64) })) })],
])('archives that aren’t those of the plug-in are refused unread: %s', async (_, change) => {
  const { imported, sync } = play(change)
  await expect(sync({ ...FIGMA, enabled: true })).rejects.toThrow('inventory for Plugin figma is invalid')
  // The inventory is checked as a whole before the first import, so not even its good archives are
  // brought.
  expect(imported).not.toHaveBeenCalled()
})
