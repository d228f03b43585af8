/*
 * Asks for consent, clears the browser's data through the settings store, and reports the result
 * to the user and to telemetry. The confirmation dialog is the one way in: the clearing function
 * isn't returned, but handed over as the dialog's onOk.
 */
import { ref } from 'vue'
import { clientFeedback } from '../../../shell/feedback/client-feedback.ts'
import type { useDesktopSettings } from '../../../shell/state/desktop-settings.ts'
import { trackClientEvent, trackClientFailure } from '../../../shell/telemetry/telemetry.ts'
import { translate } from '../../../shell/text/translate.ts'
import { forgetRecentWebsites } from '../../../workbench-surfaces/browsing/recent-websites.ts'
import { tellFailure } from '../tell-failure.ts'

/** Clears what the built-in browser has kept of the web, once the user has agreed. */
export function useBrowserData(
  { clearBrowserData }: Pick<ReturnType<typeof useDesktopSettings>, 'clearBrowserData'>,
  source: string,
) {
  const isClearing = ref(false)

  function askToClear() {
    clientFeedback.confirm({
      title: translate('desktop.settings.browser.feedback.clearTitle'),
      content: translate('desktop.settings.browser.feedback.clearContent'),
      okText: translate('desktop.settings.browser.feedback.clearOk'),
      variant: 'danger',
      onOk: clear,
    })
  }

  async function clear() {
    isClearing.value = true
    try {
      const { removedProfileBytes } = await clearBrowserData()
      // Comes after the clearing has succeeded, so a failure leaves the recent websites as they
      // were.
      forgetRecentWebsites()
      // 1,572,864 bytes give '1.5'. The same rounded figure goes to telemetry, as a number, and
      // into the message.
      const megabytes = (removedProfileBytes / 1024 / 1024).toFixed(1)
      trackClientEvent('client.browser_use.data_cleared', { removed_profile_mb: Number(megabytes) })
      const text =
        removedProfileBytes > 0
          ? translate('desktop.settings.browser.feedback.clearSuccess', { size: megabytes })
          : translate('desktop.settings.browser.feedback.clearSuccessEmpty')
      clientFeedback.success(text, { source })
    } catch (error) {
      tellFailure(error, translate('desktop.settings.browser.feedback.clearFailed'), source)
      trackClientFailure('client.browser_use.data_clear_failed', error)
      // Thrown on after it has been reported, so that the promise given to onOk rejects and
      // doesn't pass for success.
      throw error
    } finally {
      isClearing.value = false
    }
  }

  return { isClearing, askToClear }
}
