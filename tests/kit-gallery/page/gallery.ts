import { createApp } from 'vue'
import '../../../renderer/shell/kit/base.css'
import { useThemeMode } from '../../../renderer/shell/kit/theme-mode.ts'
import { isThemeName } from '../../../renderer/shell/kit/themes.ts'
import Gallery from './Gallery.vue'

// ?theme=night shows another theme, ?lang=zh the Chinese samples, ?still everything that floats at once.
const query = new URLSearchParams(location.search)
const theme = query.get('theme')
useThemeMode({ preference: isThemeName(theme) ? theme : 'paper' })
const chinese = query.get('lang') === 'zh'
document.documentElement.lang = chinese ? 'zh-CN' : 'en'

createApp(Gallery, { chinese, still: query.has('still') }).mount('#app')
