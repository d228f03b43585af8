import { createApp } from 'vue'
import '../../../renderer/shell/kit/base.css'
import { useThemeMode } from '../../../renderer/shell/kit/theme-mode.ts'
import { isThemeName } from '../../../renderer/shell/kit/themes.ts'
import { installKitTexts } from '../../../renderer/shell/support/kit-texts.ts'
import { setInterfaceLocale } from '../../../renderer/shell/text/i18n.ts'
import ComputerPage from './ComputerPage.vue'
import { isPanelState, playComputer } from './sample-computer.ts'

// Shows the marks of a click over another program. ?marks shows those of all kinds, ?panel=failed the panel in that
// state, ?theme=night another theme, ?lang=zh Chinese.
const query = new URLSearchParams(location.search)
const theme = query.get('theme')
useThemeMode({ preference: isThemeName(theme) ? theme : 'paper' })
const isChinese = query.get('lang') === 'zh'
await setInterfaceLocale(isChinese ? 'zh-CN' : 'en-US')
installKitTexts()

const panel = query.get('panel')
const state = isPanelState(panel) ? panel : null
if (state) playComputer(state, isChinese)
createApp(ComputerPage, { state, hasAllMarks: query.has('marks') }).mount('#app')
