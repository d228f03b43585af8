/*
 * Checks how skills from this device and from the market are recognised as the same one, merged,
 * sorted and matched to categories. The fixtures give each skill default records, and a test
 * overrides just the fields it is about.
 */
import { expect, test } from 'vitest'
import { matchesSkillName, skillIdentityKeys } from './skill-identity.ts'
import { installedSkills, mergeSkillLists, publicSkills, skillMatchesCategory } from './skill-lists.ts'
import { localSkill, publicSkill } from './skills.fixture.ts'

test('a skill is known by all of its names, however they are written', () => {
  const skill = localSkill('Web_Search  Tool', { installPath: '/skills/find-things' })
  expect(matchesSkillName(skill, '-web-search-tool-')).toBe(true)
  expect(matchesSkillName(skill, 'Find Things')).toBe(true)
  expect(matchesSkillName(skill, ' - ')).toBe(false)

  const marketplace = { marketSkillId: 'listing-quotes', marketVersionId: 'v1' }
  const ofAccount = localSkill('Other name', { source: 'account-library', raw: { skillLibrary: { marketplace } } })
  // Both skills have other names and ids, so the listing and its version are the one key left to
  // join them.
  const shared = skillIdentityKeys(ofAccount).filter((key) => skillIdentityKeys(publicSkill('quotes')).includes(key))
  expect(shared).toEqual(['market:listing-quotes:v1'])
})

test('what is published and installed is one skill in both lists, with the words of the one and the state of the other', () => {
  const local = localSkill('compare-quotes', { displayName: 'compare-quotes', description: 'old words' })
  const listing = publicSkill('Compare Quotes', { displayName: 'Comparing quotes', description: 'Lines them up' })
  const other = publicSkill('minutes')
  const expected = { id: local.id, displayName: 'Comparing quotes', description: 'Lines them up', installed: true }
  expect(publicSkills([listing, other], [local])).toEqual([expect.objectContaining(expected), other])
  const [mine] = installedSkills([local], [listing, other])
  // The merged raw record holds fields of both sides: id comes from the listing, skillId from the
  // local skill.
  expect(mine).toMatchObject({ ...expected, raw: { id: 'listing-Compare Quotes', skillId: 'id-compare-quotes' } })
  expect(installedSkills([local], [])).toEqual([local])
  // A skill of the account keeps its own records apart.
  const ofAccount = localSkill('x', { id: 'minutes', source: 'account-library', enabled: false })
  // The ids are equal, so the two are matched, yet only the state is taken over: the listing keeps
  // its name and raw record.
  const named = publicSkill('y', { id: 'minutes' })
  expect(publicSkills([named], [ofAccount])).toEqual([
    { ...named, installed: true, enabled: false, status: 'installed' },
  ])
})

test('lists begin with what can be used, then with what is new', () => {
  const skills = [
    publicSkill('b', { raw: { updated_at: '2026-03-01' } }),
    publicSkill('a', { raw: { updated_at: '2026-03-01' } }),
    publicSkill('new', { raw: { created_at: 1_790_000_000 } }),
    localSkill('mine'),
    localSkill('drafted', { id: 'catalog:drafted', installed: false }),
  ]
  // "drafted" is local and catalogued (rank 0), "mine" is installed (1), the rest have rank 3.
  // Among those 1,790,000,000 is later than 2026-03-01, which is 1,772,323,200 seconds; "a" and
  // "b" tie and go by name. The second list repeats "b", which still appears once.
  expect(mergeSkillLists(skills, [skills[0]!]).map(({ name }) => name)).toEqual(['drafted', 'mine', 'new', 'a', 'b'])
  const category = { id: '7', slug: 'home-office', name: '家庭办公' }
  // "Home Office" and "home-office" both become "homeoffice" before they are compared.
  expect(skillMatchesCategory(localSkill('a', { category: 'Home Office' }), category)).toBe(true)
  expect(skillMatchesCategory(localSkill('a'), category)).toBe(false)
})
