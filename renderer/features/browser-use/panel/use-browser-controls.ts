/*
 * Turns what the user presses and types in the panel into host commands for the current session.
 * The commands run through the session's `act`, which takes the browser over from the agent,
 * clears the old error and applies the reply. The changed session then comes back through the
 * watchers here and refreshes the address text. While the agent holds the hard lock, typing, tab
 * changes and navigation return without effect.
 */
import { computed, ref, type ShallowRef, watch } from 'vue'
import type { QuillsteadBrowserUseSettings } from '../../../shell/state/browser-use-settings.ts'
import { isBlankPage, newTabUrl, normalizeBrowserAddress } from './browser-address.ts'
import type { BrowserPanelHost } from './browser-panel-host.ts'
import type { BrowserSession } from './use-browser-session.ts'

/** What the user can do with the browser. While the agent operates it, nothing. */
export function useBrowserControls(
  browser: BrowserSession,
  host: BrowserPanelHost,
  settings: Readonly<ShallowRef<QuillsteadBrowserUseSettings>>,
) {
  const { activeTab, session, sessionId, isLocked, panelError, target, act } = browser
  const address = ref('')
  let isFocused = false
  // The text is held back from syncing only while both flags are set, so a focused field that
  // nobody has typed in still follows the page.
  let isEdited = false

  const isLoading = computed(() => activeTab.value?.loadingState === 'loading')
  const canGoBack = computed(() => !isLocked.value && activeTab.value?.canGoBack === true)
  const canGoForward = computed(() => !isLocked.value && activeTab.value?.canGoForward === true)
  const typedUrl = computed(() => normalizeBrowserAddress(address.value, settings.value))
  const canOpen = computed(() => !isLocked.value && typedUrl.value !== '')

  /** Never over what the user is typing. */
  function syncAddress(): void {
    // A blank page or a missing tab leaves the old text standing.
    const url = activeTab.value?.url.trim()
    if (url && !isBlankPage(url) && !(isFocused && isEdited)) address.value = url
  }
  watch(sessionId, () => (address.value = ''))
  // The empty value that a session change puts there is skipped, so it can't wipe the text.
  watch(browser.requestedAddress, (url) => url && (address.value = url))
  watch(
    () => activeTab.value?.tabId,
    (_, left) => {
      // Another tab's address would be wrong for one that has none yet.
      if (left && isBlankPage(activeTab.value?.url) && !(isFocused && isEdited)) address.value = ''
    },
  )
  watch(session, syncAddress, { immediate: true })

  const navigate = (reason: string, url: string) =>
    act(reason, () => host.navigateBrowserUse({ ...target(), url, navigationSource: 'user' }))

  return {
    address,
    isLoading,
    canGoBack,
    canGoForward,
    canOpen,

    focusAddress(): void {
      isFocused = true
      // An edit counts for one visit to the field: coming back to it starts as unedited.
      isEdited = false
    },
    blurAddress(): void {
      // The flag has to fall before the sync, or edited text would still be protected. Text that
      // was typed but not opened thus gives way to the tab's address on leaving.
      isFocused = false
      syncAddress()
    },
    typeAddress(text: string): void {
      if (isLocked.value) return
      address.value = text
      isEdited = true
      browser.takeOver('user_address_input')
    },

    async selectTab(tabId: string): Promise<void> {
      if (isLocked.value || tabId === activeTab.value?.tabId) return
      await act('user_select_tab', () => host.activateBrowserUseTab({ browserSessionId: sessionId.value, tabId }))
    },
    async closeTab(tabId: string): Promise<void> {
      if (isLocked.value) return
      const request = { browserSessionId: sessionId.value, tabId, fallbackUrl: newTabUrl(settings.value) }
      await act('user_close_tab', () => host.closeBrowserUseTab(request))
    },
    async addTab(): Promise<void> {
      if (isLocked.value) return
      const request = { browserSessionId: sessionId.value, url: newTabUrl(settings.value) }
      await act('user_new_tab', () => host.createBrowserUseTab({ ...request, navigationSource: 'user' }))
    },
    async goBack(): Promise<void> {
      if (!canGoBack.value) return
      await act('user_go_back', () => host.goBackBrowserUse({ browserSessionId: sessionId.value }))
    },
    async goForward(): Promise<void> {
      if (!canGoForward.value) return
      await act('user_go_forward', () => host.goForwardBrowserUse({ browserSessionId: sessionId.value }))
    },
    async reloadOrStop(): Promise<void> {
      if (isLocked.value) return
      if (isLoading.value) {
        await act('user_reload', () => host.stopBrowserUseLoading({ browserSessionId: sessionId.value }))
      } else {
        // Reloading is a navigation to the tab's own address. Without one it takes the typed text,
        // then the new tab page.
        await navigate('user_reload', activeTab.value?.url || address.value || newTabUrl(settings.value))
      }
    },
    async openAddress(): Promise<void> {
      if (canOpen.value) await navigate('user_navigate', typedUrl.value)
    },
    async retry(): Promise<void> {
      if (isLocked.value) return
      const url = activeTab.value?.url || typedUrl.value || address.value || newTabUrl(settings.value)
      // A blank page that didn't fail has nothing to load again, so only the message goes, for
      // example after the status couldn't be read. If the tab itself is in error, even a blank
      // address is navigated to.
      if (isBlankPage(url) && activeTab.value?.loadingState !== 'error') panelError.value = ''
      else await navigate('user_retry_navigation', url)
    },
  }
}
