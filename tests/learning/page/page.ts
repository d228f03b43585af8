import { createApp, h } from 'vue'
import { normalizeLocale } from '../../../renderer/locales/locales.ts'
import '../../../renderer/shell/kit/base.css'
import { useThemeMode } from '../../../renderer/shell/kit/theme-mode.ts'
import { isThemeName } from '../../../renderer/shell/kit/themes.ts'
import { installKitTexts } from '../../../renderer/shell/support/kit-texts.ts'
import { setInterfaceLocale } from '../../../renderer/shell/text/i18n.ts'
import GrowthInUse from './GrowthInUse.vue'
import { sampleGrowth } from './sample-growth.ts'

// ?state=fresh, dreaming or failing shows how that looks. ?theme=night shows another theme, ?lang=zh Chinese.
const query = new URLSearchParams(location.search)
const theme = query.get('theme') ?? ''
useThemeMode({ preference: isThemeName(theme) ? theme : 'paper' })
await setInterfaceLocale(normalizeLocale(query.get('lang') ?? 'en'))
installKitTexts()

const port = sampleGrowth(query.get('state') ?? '')
createApp({ render: () => h(GrowthInUse, { port }) }).mount('#app')
