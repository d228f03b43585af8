/*
 * Holds the state of one conversation's browser and keeps it in step with the host. Replies to
 * commands and pushed updates both end in `apply`, which stores the record, clears an outdated
 * error and lets the placement settle the native view. The session id is derived from the
 * conversation key, so a change of conversation swaps session, tab and lease together. On
 * mounting, the status is read before a requested address is opened, and the placement starts once
 * the panel is drawn.
 */
import {
  browserUseProfileId,
  browserUseScopeId,
  type BrowserUseRect,
  type BrowserUseSession,
  type BrowserUseStatus,
} from '@quillstead/types/device-surfaces'
import { computed, nextTick, onBeforeUnmount, onMounted, ref, type ShallowRef, shallowRef, watch } from 'vue'
import type { BrowserUseInteractiveLease } from '../../../shell/bridge/browser-use-lease.ts'
import { getLogger } from '../../../shell/diagnostics/logger.ts'
import type { QuillsteadBrowserUseSettings } from '../../../shell/state/browser-use-settings.ts'
import { createSubscriptionRegistry } from '../subscription-registry.ts'
import { isBlankPage, newTabUrl, normalizeBrowserAddress } from './browser-address.ts'
import type { BrowserPanelHost } from './browser-panel-host.ts'
import { browserFailureText, sessionIn } from './load-failure.ts'
import { createBrowserViewPlacement } from './view-placement.ts'

/** What the panel is told from outside. */
export interface BrowserPanelInput {
  /** Whose browser it is, as a rule the conversation's. */
  readonly activeSessionKey: string
  /** An address to open, once for each id. */
  readonly requestedUrl: string
  /**
   * Ids are compared after trimming. One whose opening failed is forgotten again, so it can be
   * tried anew.
   */
  readonly navigationRequestId: string
  readonly layoutResizing?: boolean
  /**
   * Only a change of this number counts, not its size.
   */
  readonly layoutResizeSignal: number
  readonly layoutPanelRect: BrowserUseRect | null
}

export interface BrowserSessionOptions {
  input: BrowserPanelInput
  host: BrowserPanelHost
  settings: Readonly<ShallowRef<QuillsteadBrowserUseSettings>>
  surface(): HTMLElement | null
  panel(): HTMLElement | null
  sessionUpdated(session: BrowserUseSession): void
  /**
   * Called once the reply has been applied, and not for a request that failed.
   */
  requestApplied(requestId: string): void
}

export type BrowserSession = ReturnType<typeof useBrowserSession>

const ENGINE = 'electron_chromium'
const UPDATES = 'browser-use-session-updates'

/** The browser that the user and the agent of a conversation share, with its site over the panel. */
export function useBrowserSession({ input, host, settings, ...options }: BrowserSessionOptions) {
  const status = shallowRef<BrowserUseStatus | null>(null)
  const isReading = ref(false)
  const panelError = ref('')
  const viewMode = ref<'browser' | 'debug'>('browser')
  const areSettingsOpen = ref(false)
  const leases = shallowRef<readonly BrowserUseInteractiveLease[]>([])
  /** The address that is to be shown, though no tab has it yet. */
  const requestedAddress = ref('')
  // Set by a requested address too, so the home page can't replace it. A change of session resets
  // it.
  let isHomeDone = false
  let appliedRequestId = ''
  let isDisposed = false

  const ownerKey = computed(() => input.activeSessionKey.trim())
  const sessionId = computed(() => browserUseScopeId(ownerKey.value))
  const session = computed(() =>
    status.value?.sessions.find(({ browserSessionId }) => browserSessionId === sessionId.value),
  )
  const activeTab = computed(() => {
    const { tabs = [], activeTabId } = session.value ?? {}
    // If the named tab is gone, the one flagged active is taken, then the first. With tabs a and
    // c, c flagged, and an active id of b, the result is c.
    return tabs.find(({ tabId }) => tabId === activeTabId) ?? tabs.find(({ active }) => active) ?? tabs[0]
  })
  const lease = computed(() => leases.value.find(({ scopeId }) => scopeId === sessionId.value))
  // A lease in another phase leaves the controls usable, and the user's next action marks it
  // stale.
  const isLocked = computed(() => lease.value?.phase === 'hard')
  const error = computed(() => {
    const { loadingState, lastError } = activeTab.value ?? {}
    // A failure of the panel's own commands goes before the load error of the tab.
    return (
      panelError.value || (loadingState === 'error' ? browserFailureText(lastError?.message || lastError?.code) : '')
    )
  })
  const showError = (failure: unknown) => void (panelError.value = browserFailureText(failure))

  /** What the active tab's commands name it by. */
  const target = () => {
    const tabId = activeTab.value?.tabId
    // Without a tab the property is left out altogether instead of being sent as undefined.
    return { browserSessionId: sessionId.value, ...(tabId && { tabId }) }
  }

  const placement = createBrowserViewPlacement({
    host,
    surface: options.surface,
    panel: options.panel,
    layout: () => ({
      resizing: input.layoutResizing === true,
      panelRect: input.layoutPanelRect,
      resizeSignal: input.layoutResizeSignal,
    }),
    // Null keeps the placement from attaching anything before a conversation is known.
    sessionId: () => (ownerKey.value ? sessionId.value : null),
    ownerSessionKey: () => ownerKey.value,
    session: () => session.value,
    isHidden: () =>
      host.isGlobalBlockingLayerActive.value ||
      host.isNativeSurfaceOccluded.value ||
      viewMode.value === 'debug' ||
      areSettingsOpen.value,
    ensureSession: ensure,
    applySession: apply,
    openHome,
    showError,
  })

  function apply(record: BrowserUseSession): void {
    // Replies can still arrive after unmounting, among them the one to the placement's last
    // detach.
    if (isDisposed) return
    // This must come first: the check of the active tab below has to see the new record, not the
    // old one.
    status.value = withSession(status.value, record)
    if (record.browserSessionId === sessionId.value) {
      if (activeTab.value?.loadingState !== 'error') panelError.value = ''
      options.sessionUpdated(record)
    }
    // Also after an attach, whose reply thus starts another pass. That pass ends by itself once
    // the view is at the measured place.
    placement.settle()
  }

  /** Wakes the session, or begins it. */
  async function ensure(): Promise<void> {
    if (!ownerKey.value) return
    const browserSessionId = sessionId.value
    if (session.value) {
      // A session that is awake needs nothing, so this can be called before each attach.
      if (session.value.lifecycleState !== 'suspended') return
      return apply(sessionIn(await host.restoreBrowserUseSession({ browserSessionId })))
    }
    const { incognitoByDefault, downloadDirectory } = settings.value
    const created = await host.createBrowserUseSession({
      browserSessionId,
      ownerSessionKey: ownerKey.value,
      profileId: browserUseProfileId(ownerKey.value, incognitoByDefault ? 'conversation' : 'shared'),
      persistentProfile: !incognitoByDefault,
      ...(downloadDirectory && { downloadDirectory }),
      engine: ENGINE,
    })
    apply(sessionIn(created))
  }

  async function load(): Promise<void> {
    isReading.value = true
    panelError.value = ''
    try {
      // Read before anything is opened, so that `ensure` finds a session that already exists
      // instead of creating it.
      status.value = await host.getBrowserUseStatus()
      await openRequested()
      placement.schedule()
    } catch (failure) {
      showError(failure)
      // The browser itself may well be there.
      if (status.value) placement.schedule()
    } finally {
      isReading.value = false
    }
  }

  /** Also while the agent has the controls: it is no press on them. */
  async function openRequested(): Promise<void> {
    const [requestedUrl, requestId] = [input.requestedUrl.trim(), input.navigationRequestId.trim()]
    if (!requestedUrl || !requestId || requestId === appliedRequestId || !ownerKey.value) return
    // Noted before the first await, because `load` and the watcher may both come here with the
    // same id.
    appliedRequestId = requestId
    isHomeDone = true
    viewMode.value = 'browser'
    requestedAddress.value = requestedUrl
    try {
      await ensure()
      const url = normalizeBrowserAddress(requestedUrl, settings.value)
      const { browserSessionId, ...tab } = target()
      const request = { browserSessionId, url, navigationSource: 'requested_url' as const }
      // A blank tab is used up; a tab with a page in it is kept, and the address gets a new one.
      // That is why the tab id goes only into the navigation.
      const reply = isBlankPage(activeTab.value?.url)
        ? await host.navigateBrowserUse({ ...request, ...tab })
        : await host.createBrowserUseTab(request)
      apply(sessionIn(reply))
      options.requestApplied(requestId)
    } catch (failure) {
      // A newer request may have taken the place meanwhile, and its id must stay.
      if (appliedRequestId === requestId) appliedRequestId = ''
      throw failure
    }
  }

  async function openHome(): Promise<void> {
    if (isHomeDone || viewMode.value !== 'browser' || input.requestedUrl.trim() || isLocked.value) return
    // Set even if the checks below end the matter, so a tab that turns blank later isn't sent
    // home.
    isHomeDone = true
    const url = newTabUrl(settings.value)
    if (!isBlankPage(activeTab.value?.url) || isBlankPage(url)) return
    // If the session changes or the view is hidden during the navigation, the number moves on and
    // the reply is dropped.
    const begunIn = placement.generation()
    const reply = await host.navigateBrowserUse({ ...target(), url, navigationSource: 'initial_home' })
    if (begunIn === placement.generation()) apply(sessionIn(reply))
  }

  /** Something that the user does there. It takes the browser over from the agent. */
  async function act(reason: string, command: () => Promise<BrowserUseSession>): Promise<void> {
    takeOver(reason)
    panelError.value = ''
    try {
      const reply = await command()
      if (reply) apply(sessionIn(reply))
    } catch (failure) {
      // The failure ends here as the panel's text. No reply was applied, so the placement has to
      // be asked separately.
      showError(failure)
      placement.schedule()
    }
  }

  function takeOver(reason: string): void {
    if (lease.value && !isLocked.value) host.markBrowserUseInteractiveLeaseStale({ scopeId: sessionId.value, reason })
  }

  watch(sessionId, () => {
    isHomeDone = false
    requestedAddress.value = ''
  })
  // The owner is watched as well: a request that came before the conversation was known is opened
  // as soon as it is.
  watch([() => input.requestedUrl, () => input.navigationRequestId, ownerKey], () => {
    openRequested().catch((failure: unknown) => {
      showError(failure)
      placement.schedule()
    })
  })

  const registry = createSubscriptionRegistry()
  let stopLeases: (() => void) | undefined
  onMounted(async () => {
    // The copy gives the shallow ref a new array, without which a list changed in place would go
    // unnoticed.
    stopLeases = host.subscribeBrowserUseInteractiveLeases((all) => (leases.value = [...all]))
    void load()
    registry
      .acquire(UPDATES, () => host.listenBrowserUseSessionUpdates(apply))
      .ready.catch((failure: unknown) => {
        if (!isDisposed) showError(failure)
      })
    // The placement needs the drawn surface to observe. The panel may be gone again by then, hence
    // the check.
    await nextTick()
    if (!isDisposed) placement.start()
  })
  onBeforeUnmount(() => {
    // Set before the rest, so that what the clean-up itself sets off no longer changes the state.
    isDisposed = true
    placement.dispose()
    stopLeases?.()
    registry.release(UPDATES).catch((failure: unknown) => {
      getLogger('QuillsteadBrowserUsePanel').warn(
        '[QuillsteadBrowserUsePanel] failed to release session update listener',
        { error: failure },
      )
    })
  })

  return {
    status,
    isReading,
    panelError,
    error,
    viewMode,
    areSettingsOpen,
    requestedAddress,
    sessionId,
    session,
    activeTab,
    lease,
    isLocked,
    target,
    act,
    takeOver,
  }
}

/** In its old place, or first. */
function withSession(status: BrowserUseStatus | null, record: BrowserUseSession): BrowserUseStatus {
  const { engineCapabilities, browserSessionId } = record
  // An update may come before the status was read; the record alone then makes a provisional one.
  if (!status) {
    return {
      capability: 'browser_use',
      available: true,
      defaultEngine: engineCapabilities.engine,
      engineCapabilities,
      sessions: [record],
    }
  }
  const index = status.sessions.findIndex((session) => session.browserSessionId === browserSessionId)
  // Both branches build a new array. From a and b, a record for b gives a and the new b; a record
  // for c gives c, a, b.
  return { ...status, sessions: index < 0 ? [record, ...status.sessions] : status.sessions.with(index, record) }
}
