import { createApp } from 'vue'
import '../../../renderer/shell/kit/base.css'
import { useThemeMode } from '../../../renderer/shell/kit/theme-mode.ts'
import { isThemeName } from '../../../renderer/shell/kit/themes.ts'
import { installKitTexts } from '../../../renderer/shell/support/kit-texts.ts'
import { setInterfaceLocale } from '../../../renderer/shell/text/i18n.ts'
import Gallery from './Gallery.vue'

// ?theme=night shows another theme, ?lang=zh the Chinese samples, ?still everything that floats at once.
const query = new URLSearchParams(location.search)
const theme = query.get('theme')
useThemeMode({ preference: isThemeName(theme) ? theme : 'paper' })
const chinese = query.get('lang') === 'zh'
await setInterfaceLocale(chinese ? 'zh-CN' : 'en-US')
installKitTexts()

createApp(Gallery, { chinese, still: query.has('still') }).mount('#app')
