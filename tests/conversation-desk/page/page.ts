import { createApp } from 'vue'
import '../../../renderer/shell/kit/base.css'
import { useThemeMode } from '../../../renderer/shell/kit/theme-mode.ts'
import { isThemeName } from '../../../renderer/shell/kit/themes.ts'
import { installKitTexts } from '../../../renderer/shell/support/kit-texts.ts'
import { setInterfaceLocale } from '../../../renderer/shell/text/i18n.ts'
import ComposerInUse from './ComposerInUse.vue'
import ComposerStates from './ComposerStates.vue'

// ?theme=night shows another theme, ?lang=zh Chinese, ?still all states at once, ?landing the composer of a new
// conversation, ?full a storage without room.
const query = new URLSearchParams(location.search)
const theme = query.get('theme')
useThemeMode({ preference: isThemeName(theme) ? theme : 'paper' })
await setInterfaceLocale(query.get('lang') === 'zh' ? 'zh-CN' : 'en-US')
installKitTexts()

createApp(query.has('still') ? ComposerStates : ComposerInUse, { landing: query.has('landing') }).mount('#app')
