import { createApp, h } from 'vue'
import { normalizeLocale } from '../../../renderer/locales/locales.ts'
import '../../../renderer/shell/kit/base.css'
import { useThemeMode } from '../../../renderer/shell/kit/theme-mode.ts'
import { isThemeName } from '../../../renderer/shell/kit/themes.ts'
import { installKitTexts } from '../../../renderer/shell/support/kit-texts.ts'
import { setInterfaceLocale } from '../../../renderer/shell/text/i18n.ts'
import BrowserPage from './BrowserPage.vue'

// ?state=shared, taken-over, loading, downloading, failed, empty or unavailable shows how that looks; without one the agent is in
// control. ?theme=night shows another theme, ?lang=zh Chinese.
const query = new URLSearchParams(location.search)
const theme = query.get('theme') ?? ''
useThemeMode({ preference: isThemeName(theme) ? theme : 'paper' })
await setInterfaceLocale(normalizeLocale(query.get('lang') ?? 'en'))
installKitTexts()
createApp({ render: () => h(BrowserPage, { state: query.get('state') ?? '' }) }).mount('#app')
