import { createPinia } from 'pinia'
import { createApp } from 'vue'
import '../../../renderer/shell/kit/base.css'
import { useThemeMode } from '../../../renderer/shell/kit/theme-mode.ts'
import { isThemeName } from '../../../renderer/shell/kit/themes.ts'
import { setInterfaceLocale } from '../../../renderer/shell/text/i18n.ts'
import ArtifactPreviewPage from './ArtifactPreviewPage.vue'

// ?file=letter.md shows that one of samples.ts, ?theme=night another theme, ?lang=zh Chinese.
const query = new URLSearchParams(location.search)
const theme = query.get('theme')
useThemeMode({ preference: isThemeName(theme) ? theme : 'paper' })
await setInterfaceLocale(query.get('lang') === 'zh' ? 'zh-CN' : 'en-US')

createApp(ArtifactPreviewPage).use(createPinia()).mount('#app')
