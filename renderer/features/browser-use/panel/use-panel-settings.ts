import { shallowRef } from 'vue'
import {
  DEFAULT_QUILLSTEAD_BROWSER_USE_SETTINGS,
  type QuillsteadBrowserUseSettings,
} from '../../../shell/state/browser-use-settings.ts'
import type { BrowserPanelHost } from './browser-panel-host.ts'

/** The user's settings, as they were when the panel opened, with what has been changed in it. */
export function usePanelSettings(
  host: Pick<BrowserPanelHost, 'loadQuillsteadBrowserUseSettings' | 'saveQuillsteadBrowserUseSettings'>,
) {
  const settings = shallowRef(host.loadQuillsteadBrowserUseSettings())

  /** Onto what is stored now: other windows and the settings page change it too. */
  function change(changes: Partial<QuillsteadBrowserUseSettings>): void {
    settings.value = { ...settings.value, ...changes }
    host.saveQuillsteadBrowserUseSettings({ ...host.loadQuillsteadBrowserUseSettings(), ...changes })
  }
  return { settings, change, reset: () => change(DEFAULT_QUILLSTEAD_BROWSER_USE_SETTINGS) }
}
