import type { App } from 'vue'
import { normalizeLocale } from '../../../renderer/locales/locales.ts'
import { desktopFeedbackHost } from '../../../renderer/shell/frame/desktop-feedback.ts'
import '../../../renderer/shell/kit/base.css'
import { type ThemeModeController, useThemeMode } from '../../../renderer/shell/kit/theme-mode.ts'
import { isThemeName } from '../../../renderer/shell/kit/themes.ts'
import { setInterfaceLocale } from '../../../renderer/shell/text/i18n.ts'

type Prepare = (query: URLSearchParams, theme: ThemeModeController) => App | Promise<App>

/**
 * Shows what the address of the page asks for: ?theme=night another theme, ?lang=zh Chinese, and whatever `prepare` makes of
 * the rest. Tests go on by `showNext('?…')`, which spares them a new page for each.
 */
export async function showByAddress(prepare: Prepare): Promise<void> {
  let leave = () => {}
  async function showNext(address: string): Promise<void> {
    leave()
    history.replaceState(null, '', address)
    const query = new URLSearchParams(location.search)
    const preference = query.get('theme')
    const theme = useThemeMode({ preference: isThemeName(preference) ? preference : 'paper' })
    await setInterfaceLocale(normalizeLocale(query.get('lang') ?? 'en'))
    const { fetch } = window
    const app = await prepare(query, theme)
    app.mount('#app')
    leave = () => {
      app.unmount()
      theme.dispose()
      desktopFeedbackHost.clear()
      Object.assign(window, { fetch })
      localStorage.clear()
      sessionStorage.clear()
      document.documentElement.removeAttribute('style')
    }
  }
  Object.assign(window, { showNext })
  await showNext(location.search)
}
