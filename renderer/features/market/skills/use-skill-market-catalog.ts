/*
 * Holds the state of the skill market screen: two raw lists, from the device and the market, and
 * computed lists that join them for the tab shown. A refresh reads the device first and then the
 * market, and each reading replaces its raw list, from which the visible items follow. Every kind
 * of request has a token, a fresh object that is compared after each wait, so an answer that was
 * overtaken or comes after disposal changes nothing. Installing, importing and deleting live in
 * useSkillActions, which calls back here to refresh, reopen or close the detail.
 */
import { computed, onMounted, onScopeDispose, ref, shallowRef } from 'vue'
import { translate } from '../../../shell/text/translate.ts'
import { describeSkillFailure, type SkillMarketDetail, type SkillMarketItem } from '../../plugins/index.ts'
import { type MarketScheduler, marketScheduler } from '../base/market-scheduler.ts'
import { onReturn } from '../base/on-return.ts'
import type { PublicSkillCategory } from '../service/skill-market-api.ts'
import { type SkillCatalogRuntime, skillTelemetryProperties, useSkillActions } from './skill-actions.ts'
import { useSkillFilePreview } from './skill-file-preview.ts'
import { ACCOUNT_LIBRARY, matchesSkillName } from './skill-identity.ts'
import { canDeleteLocalSkill, deleteSkillTitle, isPublicSkill } from './skill-labels.ts'
import {
  installedSkills,
  mergeSkillLists,
  publicSkills,
  skillCategorySlug,
  skillMatchesCategory,
} from './skill-lists.ts'

/** What is published, or what is on this device. */
export type SkillTab = 'public' | 'mine'

const MAX_LISTINGS = 50
/**
 * Indexed by the number of retries made so far, so its length is also the limit on them.
 */
const RETRY_DELAYS_MS = [2000, 5000, 10_000]
const TEXTS = 'desktop.skillMarket'

/** The skills of this device and those that are published, as one screen shows them. Ends with the calling component. */
export function useSkillMarketCatalog(runtime: SkillCatalogRuntime, scheduler: MarketScheduler = marketScheduler) {
  const { localMarket, publicMarket, client, presentation } = runtime
  const tab = ref<SkillTab>('public')
  const query = ref('')
  const installed = shallowRef<readonly SkillMarketItem[]>([])
  const listings = shallowRef<readonly SkillMarketItem[]>([])
  const publicCategories = shallowRef<readonly PublicSkillCategory[]>([])
  /** Their slugs; empty for all. */
  const categories = ref<Record<SkillTab, string>>({ public: '', mine: '' })
  const localLoading = ref(false)
  const marketLoading = ref(false)
  const error = ref('')
  const marketError = ref('')
  let isShown = false
  /** Only the latest of each counts; none once the screen has gone. */
  let latestRefresh: object | undefined
  let latestMarketLoad: object | undefined
  let latestDetail: object | undefined
  let isDisposed = false

  // Wording from the presentation goes first; an empty or absent one falls back to the general
  // description.
  const describe = (failure: unknown) =>
    presentation?.errorMessage?.(failure) || describeSkillFailure(failure, translate(`${TEXTS}.operationFailed`))

  const shownListings = computed(() => publicSkills(listings.value, installed.value))
  const shownInstalled = computed(() => installedSkills(installed.value, listings.value))
  const visibleItems = computed(() => {
    const slug = categories.value[tab.value]
    const skills = tab.value === 'public' ? shownListings.value : shownInstalled.value
    if (!slug) return skills
    // Listings are compared by exact slug. Installed skills may carry a name or another spelling
    // instead, so they are matched against the whole category, and an unknown slug shows none of
    // them.
    if (tab.value === 'public') return skills.filter((skill) => skillCategorySlug(skill) === slug)
    const category = publicCategories.value.find((one) => one.slug === slug)
    return skills.filter((skill) => skillMatchesCategory(skill, category))
  })

  async function refreshAll(): Promise<void> {
    if (isDisposed) return
    const attempt = (latestRefresh = {})
    localLoading.value = true
    error.value = ''
    marketError.value = ''
    try {
      // Where the presentation turns installed skills off, the device isn't asked and the list
      // stays as it was.
      const list = presentation?.installedSkills === false ? undefined : await localMarket.listInstalled()
      if (list && attempt === latestRefresh) installed.value = list.items
    } catch (failure) {
      if (attempt === latestRefresh) error.value = describe(failure)
    }
    // A newer refresh has taken over and will clear the loading flag itself. A failure of the
    // device list doesn't stop here: the market is loaded all the same.
    if (attempt !== latestRefresh) return
    localLoading.value = false
    await loadPublicMarket()
  }

  let cancelRetry = () => {}
  async function loadPublicMarket(retries = 0): Promise<void> {
    if (isDisposed) return
    const attempt = (latestMarketLoad = {})
    // A load started by hand replaces a waiting retry; otherwise that retry would later overtake
    // it.
    cancelRetry()
    // Retries leave the message standing, so it doesn't vanish and come back with each attempt.
    if (retries === 0) marketError.value = ''
    marketLoading.value = true
    try {
      const known = await publicMarket.listCategories()
      if (attempt !== latestMarketLoad) return
      // A chosen category that is no longer published falls back to '', meaning all.
      const keep = (slug: string) => (known.some((category) => category.slug === slug) ? slug : '')
      const category = keep(categories.value.public)
      const keyword = query.value.trim()
      // Spreading an empty string adds nothing, so an empty category or keyword is left out of the
      // request altogether.
      const request = { ...(category && { category }), ...(keyword && { keyword }), limit: MAX_LISTINGS }
      const found = await publicMarket.browse(request)
      if (attempt !== latestMarketLoad) return
      // Categories, listings and selection are set together once both requests have succeeded.
      // When either fails, the lists from before stay on screen.
      publicCategories.value = known
      listings.value = found
      categories.value = { public: category, mine: keep(categories.value.mine) }
      marketError.value = ''
    } catch (failure) {
      if (attempt !== latestMarketLoad) return
      // Only the public tab retries. With `retries` at 0, 1 and 2 the delays are 2000, 5000 and
      // 10,000 ms; at 3 there is none, and the failure is reported as final.
      const delay = tab.value === 'public' ? RETRY_DELAYS_MS[retries] : undefined
      if (delay !== undefined) cancelRetry = scheduler.schedule(delay, () => void loadPublicMarket(retries + 1))
      const message = describe(failure)
      marketError.value = translate(`${TEXTS}.${delay === undefined ? 'marketLoadFailed' : 'marketLoadRetry'}`, {
        message,
      })
    } finally {
      // This also runs after the early returns above, so it has to check that no newer load still
      // needs the flag.
      if (attempt === latestMarketLoad) marketLoading.value = false
    }
  }

  /** What the other tab shows is read anew. */
  async function showTab(next: SkillTab): Promise<void> {
    tab.value = next
    // Before mounting only the tab is set, as the refresh on mounting reads everything anyway.
    // refreshAll loads the market too, because installed skills are shown with the published
    // texts.
    if (isShown) await (next === 'public' ? loadPublicMarket() : refreshAll())
  }

  const selectedSkill = shallowRef<SkillMarketItem>()
  const skillDetail = shallowRef<SkillMarketDetail>()
  const detailLoading = ref(false)
  const detailError = ref('')
  const selectedFilePath = ref('')

  // Clears what belonged to the previous skill and returns the new token. Called without a skill
  // it closes the detail, and the new token makes an inspection still running count for nothing.
  function resetDetail(skill?: SkillMarketItem): object {
    selectedSkill.value = skill
    skillDetail.value = undefined
    detailError.value = ''
    selectedFilePath.value = ''
    detailLoading.value = skill !== undefined
    return (latestDetail = {})
  }

  async function openSkillDetail(skill: SkillMarketItem): Promise<void> {
    if (isDisposed) return
    const attempt = resetDetail(skill)
    const properties = skillTelemetryProperties(skill)
    client.trackEvent('client.skill.viewed', properties)
    const isPublic = isPublicSkill(skill)
    try {
      const detail = await (isPublic ? publicMarket : localMarket).inspect(skill)
      if (attempt !== latestDetail) return
      skillDetail.value = detail
      selectedFilePath.value = detail.files[0]?.path ?? ''
      if (isPublic) {
        const failed = (failure: unknown) => client.trackFailure('client.skill.view_record_failed', failure, properties)
        // Not awaited: the detail shows without it, and a failure is only tracked, not shown.
        publicMarket.recordView(skill).catch(failed)
      }
    } catch (failure) {
      if (attempt !== latestDetail) return
      detailError.value = describe(failure)
      client.trackFailure('client.skill.view_failed', failure, properties)
    } finally {
      if (attempt === latestDetail) detailLoading.value = false
    }
  }

  function closeSkillDetail(): void {
    resetDetail()
  }

  // importArchive is held back from the actions that are handed out, because confirmImportArchive
  // below adds the change of tab.
  const { importArchive, ...actions } = useSkillActions({
    runtime,
    describe,
    refresh: refreshAll,
    showInstalled: (skills) => (installed.value = skills),
    async reopen({ id }) {
      const shown = selectedSkill.value
      if (shown?.id !== id) return
      // Installing can change the id of what is shown, as from "public:listing-quotes" to
      // "runtime:quotes", so names are compared in both directions as well. A skill of the account
      // is recognised by its id alone.
      const isSame = (skill: SkillMarketItem) => {
        if (skill.id === shown.id) return true
        if (shown.source === ACCOUNT_LIBRARY) return false
        const names = [shown.name, shown.displayName]
        return names.some((name) => matchesSkillName(skill, name)) || matchesSkillName(shown, skill.name)
      }
      const all = mergeSkillLists(shownInstalled.value, shownListings.value)
      // The merged list is searched first, so a skill that is both installed and published is
      // reopened with its installed record.
      const found = all.find(isSame) ?? visibleItems.value.find(isSame)
      if (found) await openSkillDetail(found)
    },
    closeDetail: closeSkillDetail,
  })

  onMounted(() => {
    isShown = true
    void refreshAll()
  })
  onReturn(refreshAll)
  onScopeDispose(() => {
    isDisposed = true
    // Tokens are objects, so none equals undefined: every request still running finds itself
    // overtaken.
    latestRefresh = latestMarketLoad = latestDetail = undefined
    cancelRetry()
  })

  return {
    activeTab: computed({ get: () => tab.value, set: (next) => void (next !== tab.value && showTab(next)) }),
    query,
    publicCategories,
    localLoading,
    error,
    marketError,
    visibleItems,
    showInitialLoading: computed(() => {
      // The device list counts on both tabs, the market only on the public one. With items already
      // there, a reload doesn't bring the loading view back.
      const isLoading = localLoading.value || (marketLoading.value && tab.value === 'public')
      return isLoading && visibleItems.value.length === 0
    }),
    secondaryCategories: computed(() => [
      { key: '', label: translate(`${TEXTS}.all`) },
      ...publicCategories.value.map(({ slug, name }) => ({ key: slug, label: name })),
    ]),
    activeSecondaryCategory: computed(() => categories.value[tab.value]),

    selectedSkill,
    skillDetail,
    detailLoading,
    detailError,
    selectedFilePath,
    ...useSkillFilePreview({ skill: selectedSkill, detail: skillDetail, selectedPath: selectedFilePath, localMarket }),
    openSkillDetail,
    closeSkillDetail,

    refreshAll,
    /** A skill of the account has changed while it is looked at. */
    async refreshLibraryDetail(): Promise<void> {
      // Taken before the refresh, so that afterwards it can be told whether another skill was
      // opened or the detail closed meanwhile.
      const [shown, attempt] = [selectedSkill.value, latestDetail]
      await refreshAll()
      // With an error the installed list may be out of date, so a skill missing from it is no
      // reason to close the detail.
      if (isDisposed || attempt !== latestDetail || shown?.source !== ACCOUNT_LIBRARY || error.value) return
      const present = installed.value.find(({ id }) => id === shown.id)
      if (present) await openSkillDetail(present)
      else closeSkillDetail()
    },
    /** Only published skills are searched. */
    searchSkills: () => showTab('public'),
    // Each tab keeps its own choice. The public one is part of the request and needs a new load;
    // the other only filters what is already here.
    selectSecondaryCategory(slug: string): void {
      if (slug === categories.value[tab.value]) return
      categories.value = { ...categories.value, [tab.value]: slug }
      if (tab.value === 'public') void loadPublicMarket()
    },

    ...actions,
    async confirmImportArchive(): Promise<void> {
      // showTab is called directly because setting activeTab does nothing when "mine" is already
      // shown, and the imported skill would then not be read. If importArchive answers false, the
      // tab stays.
      if (await importArchive()) await showTab('mine')
    },

    canDeleteLocalSkill,
    deleteSkillTitle,
  }
}

export type SkillCatalog = ReturnType<typeof useSkillMarketCatalog>
