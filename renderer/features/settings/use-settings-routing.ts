/*
 * Ties the open section to the route's query in both directions. A watcher turns the address into
 * activeSection, and setActiveSection writes a choice back by replacing the current entry. goBack
 * either pushes the return path of the page or strips the dialog's parameters from the address
 * below it.
 */
import { computed, ref, watch } from 'vue'
import { useRoute, useRouter } from 'vue-router'
import type { SettingsPurpose } from '../../shell/state/settings-navigation.ts'
import { useLocalizedText } from '../../shell/text/translate.ts'
import {
  buildSettingsSections,
  parseSettingsSection,
  sanitizeSettingsReturnRoute,
  type SettingsSectionKey,
} from './settings-sections.ts'

/** Keeps the open section in the address: in "section" on the page, in "settings" while the dialog is open. */
export function useSettingsRouting(isDialog: () => boolean = () => false) {
  const route = useRoute()
  const router = useRouter()
  const { t } = useLocalizedText()
  const queryKey = () => (isDialog() ? 'settings' : 'section')

  const activeSection = ref<SettingsSectionKey>('account')
  // The key is worked out inside the getter, so a reactive isDialog makes the watcher follow the
  // other parameter. Missing or unknown values mean the account.
  watch(
    () => route.query[queryKey()],
    (value) => (activeSection.value = parseSettingsSection(value) ?? 'account'),
    { immediate: true },
  )
  const sections = computed(() => buildSettingsSections(t))
  const currentSection = computed(
    () => sections.value.find(({ key }) => key === activeSection.value) ?? sections.value[0]!,
  )

  async function setActiveSection(key: SettingsSectionKey) {
    // Set before the navigation, so the section changes at once; the watcher then reads the same
    // key from the new address.
    activeSection.value = key
    const { path, query, hash } = route
    await router.replace({ path, query: { ...query, [queryKey()]: key }, hash })
  }

  async function goBack() {
    const { path, query, hash } = route
    if (!isDialog()) return router.push(sanitizeSettingsReturnRoute(query['returnTo']))
    // Only the dialog's two parameters are taken out; the others, the path and the hash stay as
    // they were.
    const { settings: _section, settings_for: _purpose, ...others } = query
    return router.replace({ path, query: others, hash })
  }

  const isFor = (purpose: SettingsPurpose) => isDialog() && route.query['settings_for'] === purpose

  return { isFor, activeSection, currentSection, sections, setActiveSection, goBack, t }
}
