/*
 * Plays a browser in one of several states for the sample page. The state decides the tabs,
 * downloads, failing commands and lease, all of which go into the played browsers. The host it
 * returns passes the panel's calls on to them, and on the way notes in `site` where the panel
 * wants its site, so that the page can draw something there.
 */
import {
  type BrowserUseDownload,
  browserUseScopeId,
  type BrowserUseRect,
  type BrowserUseTab,
} from '@quillstead/types/device-surfaces'
import { shallowRef } from 'vue'
import {
  playBrowsers,
  SAMPLE_TAB,
  sampleSession,
} from '../../../renderer/features/browser-use/panel/browser-panel.fixture.ts'

const ID = browserUseScopeId('sample')
const ICON = `data:image/svg+xml;base64,${btoa('<svg xmlns="http://www.w3.org/2000/svg" width="16" height="16"><rect width="16" height="16" rx="3" fill="#285d9f"/></svg>')}`

const TABS: BrowserUseTab[] = [
  {
    ...SAMPLE_TAB,
    url: 'https://art-walk.example/register',
    title: 'Take part · Art Walk',
    iconUrl: ICON,
    canGoBack: true,
  },
  { ...SAMPLE_TAB, tabId: 'tab-2', active: false, url: 'https://lindqvist.example/', title: 'Studio Lindqvist' },
]

const DOWNLOAD: BrowserUseDownload = { id: 'plan', name: 'Plan of the harbour.pdf', state: 'running', path: '' }

/** A browser with two tabs, and where its site has been put. */
export function sampleBrowser(state: string) {
  const [first, second] = TABS as [BrowserUseTab, BrowserUseTab]
  const lastError = { code: 'ERR_NAME_NOT_RESOLVED', message: '' }
  // States that aren't listed here give undefined, and spreading that leaves the first tab as it
  // is.
  const changes: Partial<Record<string, Partial<BrowserUseTab>>> = {
    loading: { loadingState: 'loading' },
    failed: { loadingState: 'error', lastError },
  }
  const isKnown = state !== 'empty' && state !== 'unavailable'
  const tabs = [{ ...first, ...changes[state] }, second]
  const downloads = state === 'downloading' ? [DOWNLOAD] : []
  const browsers = playBrowsers(isKnown ? [sampleSession(ID, { tabs, downloads })] : [])
  if (state === 'unavailable') {
    // Both commands reject, so neither asking for a browser nor making one succeeds.
    for (const command of ['status', 'create']) {
      browsers.answers[command] = () => Promise.reject(new Error('No browser engine was found'))
    }
  }
  const lease = { scopeId: ID, phase: state === '' ? ('hard' as const) : ('soft' as const) }
  // Other states get no lease at all. For example, `taken-over` gives a soft lease that is stale,
  // `shared` a soft one that isn't.
  if (['', 'shared', 'taken-over'].includes(state)) browsers.lease([{ ...lease, stale: state === 'taken-over' }])

  const site = shallowRef<BrowserUseRect | null>(null)
  // Taken out before they are replaced below, so that the wrappers call the played functions and
  // not themselves.
  const { attachOwnedBrowserUsePanel, detachOwnedBrowserUsePanel, updateBrowserUsePanelBounds } = browsers.host
  const host: typeof browsers.host = {
    ...browsers.host,
    attachOwnedBrowserUsePanel(request) {
      // Without a session there is nothing to show, so `site` stays null though the call still
      // goes on.
      if (isKnown) site.value = request.rect
      return attachOwnedBrowserUsePanel(request)
    },
    updateBrowserUsePanelBounds(request) {
      if (isKnown) site.value = request.rect
      return updateBrowserUsePanelBounds(request)
    },
    detachOwnedBrowserUsePanel(request) {
      site.value = null
      return detachOwnedBrowserUsePanel(request)
    },
  }
  return { host, site }
}
