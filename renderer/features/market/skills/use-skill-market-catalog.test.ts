/*
 * Runs the catalogue inside a mounted component against a market and a device that exist only in
 * memory. openCatalog builds these, waits for the first load and hands out the catalogue with its
 * mocks, notices, questions and retries. Installing, removing and deleting change one shared map,
 * and the next listing reads from it, so the tests see the effect of an action through a real
 * refresh. Time doesn't pass by itself: a test runs the recorded retries by hand.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { setInterfaceLocale } from '../../../shell/text/i18n.ts'
import type { SkillMarketDetail, SkillMarketItem } from '../../plugins/index.ts'
import type { MarketQuestion } from '../owner/market-runtime.ts'
import { localSkill, publicSkill } from './skills.fixture.ts'
import type { SkillCatalogRuntime } from './skill-actions.ts'
import { useSkillMarketCatalog } from './use-skill-market-catalog.ts'

beforeAll(() => setInterfaceLocale('en-US'))

/** A market with two published skills, of which installing one brings it to the device. */
async function openCatalog() {
  const published = [publicSkill('quotes', { raw: { category: { slug: 'home' } } }), publicSkill('minutes')]
  // Keyed by name, so keeping a skill again replaces its record instead of adding a second one.
  const here = new Map<string, SkillMarketItem>()
  const keep = (skill: SkillMarketItem) => {
    here.set(skill.name, skill)
    return skill
  }
  const imported = (name: string) => ({ imported: true, name, displayName: name, sourceArchive: '' }) as const
  const inspect = async ({ name }: SkillMarketItem) =>
    ({ name, files: [{ path: 'SKILL.md' }] }) as unknown as SkillMarketDetail
  // Both skills come back whatever is asked for, so any narrowing by category that a test sees was
  // done by the catalogue itself.
  const browse = vi.fn(async () => published)
  const publicMarket = {
    browse,
    listCategories: async () => [{ id: '1', slug: 'home', name: 'Home' }],
    inspect,
    recordView: async () => {},
    install: vi.fn(async ({ skill }: { skill: SkillMarketItem }) => imported(keep(localSkill(skill.name)).name)),
  }
  const localMarket = {
    listInstalled: vi.fn(async () => ({ items: [...here.values()] })),
    inspect,
    reload: async () => {},
    install: vi.fn(async ({ name }: SkillMarketItem) => keep(localSkill(name))),
    // The skill stays on the device as not installed; it takes deleteLocal to drop it from the
    // map.
    uninstall: async ({ name }: SkillMarketItem) => keep(localSkill(name, { installed: false })),
    importArchive: vi.fn(async () => imported(keep(localSkill('imported', { installed: false })).name)),
    deleteLocal: async ({ name }: SkillMarketItem) => here.delete(name),
  }
  const notices: string[] = []
  const questions: MarketQuestion[] = []
  const client = {
    notify: (kind: string, text: string) => void notices.push(`${kind}: ${text}`),
    // The question is only recorded. Nothing is deleted until a test calls its onConfirm.
    confirmDelete: (question: MarketQuestion) => void questions.push(question),
    trackEvent: vi.fn(),
    trackFailure: vi.fn(),
  }
  const archive = { pick: async () => ({ canceled: false, filePath: '/skills/imported.zip' }) }
  const runtime = { publicMarket, localMarket, client, archive } as unknown as SkillCatalogRuntime
  const retries: [number, () => void][] = []
  // Records the delay and the callback without starting a timer. The cancel function does nothing,
  // so a recorded retry can still be called after the catalogue has dropped it.
  const schedule = (ms: number, retry: () => void) => {
    retries.push([ms, retry])
    return () => {}
  }

  let catalog!: ReturnType<typeof useSkillMarketCatalog>
  const setup = () => {
    // The composable registers hooks for mounting and disposal, so it has to be called within a
    // component's setup.
    catalog = useSkillMarketCatalog(runtime, { now: Date.now, schedule })
    return () => null
  }
  const page = mount({ setup })
  onTestFinished(() => page.unmount())
  // Mounting starts the first refresh without waiting for it. Once this resolves, the installed
  // list and the listings are there, and browse has been called once.
  await flushPromises()
  const shown = () => catalog.visibleItems.value.map(({ name, installed }) => (installed ? `${name} ✓` : name))
  return { catalog, shown, page, publicMarket, localMarket, notices, questions, retries }
}

test('a published skill is found, installed, removed and deleted', async () => {
  const { catalog, shown, publicMarket, notices, questions } = await openCatalog()
  expect(shown()).toEqual(['quotes', 'minutes'])
  catalog.selectSecondaryCategory('home')
  await flushPromises()
  catalog.query.value = ' offers '
  await flushPromises()
  // One call came from mounting and one from choosing the category. Typing a query asks for
  // nothing until searchSkills is called.
  expect(publicMarket.browse).toHaveBeenCalledTimes(2)
  await catalog.searchSkills()
  expect(publicMarket.browse).toHaveBeenLastCalledWith({ category: 'home', keyword: 'offers', limit: 50 })
  expect(shown()).toEqual(['quotes'])

  const [listing] = catalog.visibleItems.value as [SkillMarketItem]
  await catalog.openSkillDetail(listing)
  const installing = catalog.installSkill(listing)
  // Checked before the promise is awaited: the skill has to be busy as soon as installing begins.
  expect(catalog.isBusy('install', listing)).toBe(true)
  await installing
  expect(shown()).toEqual(['quotes ✓'])
  // The one that is looked at is now the installed one.
  expect(catalog.selectedSkill.value).toMatchObject({ id: 'runtime:quotes', installed: true })
  expect(catalog.selectedFilePath.value).toBe('SKILL.md')

  catalog.activeTab.value = 'mine'
  // Setting the tab gives no promise to wait for, so the reading it starts is flushed here.
  await flushPromises()
  // The skill is still installed, so this yields the warning in the notices below and no question.
  catalog.deleteSkill(catalog.visibleItems.value[0]!)
  await catalog.uninstallSkill(catalog.visibleItems.value[0]!)
  // It remains in the list without its tick, which is what makes the deletion after it possible.
  expect(shown()).toEqual(['quotes'])
  catalog.deleteSkill(catalog.visibleItems.value[0]!)
  expect(questions).toHaveLength(1)
  await questions[0]!.onConfirm()
  // Deleting the skill that is looked at also closes its detail.
  expect([shown(), catalog.selectedSkill.value]).toEqual([[], undefined])
  expect(notices).toEqual([
    'success: Skill added to the current teammate',
    'warning: This skill cannot be deleted',
    'success: Skill removed from the current teammate',
    'success: Local skill deleted',
  ])
})

test('an archive is imported, and one that is refused says why and stays chosen', async () => {
  const { catalog, shown, localMarket, notices } = await openCatalog()
  catalog.openImportDialog()
  // No archive has been chosen yet, so confirming must not reach the market.
  await catalog.confirmImportArchive()
  expect(localMarket.importArchive).not.toHaveBeenCalled()
  await catalog.pickSkillArchive()
  const refusal = Object.assign(new Error('A skill needs a file SKILL.md'), { details: { reason: 'no_instructions' } })
  // Only the next import fails. The second confirmation below succeeds with the same path, without
  // picking the archive again.
  localMarket.importArchive.mockRejectedValueOnce(refusal)
  await catalog.confirmImportArchive()
  expect(notices).toEqual([expect.stringMatching(/^error: There is no SKILL.md in this archive/)])
  expect([catalog.importDialogOpen.value, catalog.importArchivePath.value]).toEqual([true, '/skills/imported.zip'])
  await catalog.confirmImportArchive()
  expect([catalog.importDialogOpen.value, catalog.activeTab.value, shown()]).toEqual([false, 'mine', ['imported']])
})

test('while the catalogue can’t be read it is tried again three times, and what is here shows all the same', async () => {
  const { catalog, shown, publicMarket, retries, localMarket } = await openCatalog()
  localMarket.listInstalled.mockResolvedValue({ items: [localSkill('mine')] })
  publicMarket.browse.mockRejectedValue(new Error('No answer'))
  // The first failed load, which records the retry after 2000 ms. The load at mounting had
  // succeeded and recorded none.
  await catalog.refreshAll()
  // Each retry fails and records the next one, so the loop ends with three recorded, of which the
  // last hasn't run.
  while (retries.length < 3) {
    retries.at(-1)![1]()
    await flushPromises()
    expect(catalog.marketError.value).toContain('retrying in the background: No answer')
  }
  // The fourth failure in a row. No delay is left for it, so the message no longer speaks of
  // retrying.
  retries.at(-1)![1]()
  await flushPromises()
  expect(retries.map(([ms]) => ms)).toEqual([2000, 5000, 10_000])
  expect(catalog.marketError.value).toBe('Skill Market failed to load: No answer')
  // Changing the tab reads the device again. The market fails here too, but that doesn't empty the
  // installed list.
  catalog.activeTab.value = 'mine'
  await flushPromises()
  expect(shown()).toEqual(['mine ✓'])
})

test('only the skill that was opened last shows, and none once the screen has gone', async () => {
  const { catalog, publicMarket, page } = await openCatalog()
  const [first, second] = catalog.visibleItems.value as [SkillMarketItem, SkillMarketItem]
  const slow = Promise.withResolvers<SkillMarketDetail>()
  // Only the first call gets the slow promise; the second falls through to the real inspect and
  // answers at once.
  const inspect = vi.spyOn(publicMarket, 'inspect').mockReturnValueOnce(slow.promise)
  const opening = catalog.openSkillDetail(first)
  await catalog.openSkillDetail(second)
  // The first answer arrives after the second skill was opened, and has to be dropped.
  slow.resolve({ name: 'late', files: [] as SkillMarketDetail['files'] } as SkillMarketDetail)
  await opening
  expect(catalog.skillDetail.value?.name).toBe('minutes')
  page.unmount()
  await catalog.openSkillDetail(first)
  // Still the two calls from before: opening a skill after unmounting returns without asking.
  expect(inspect).toHaveBeenCalledTimes(2)
})
