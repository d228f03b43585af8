import { createPinia } from 'pinia'
import { createApp } from 'vue'
import '../../../renderer/shell/kit/base.css'
import { clientFeedback } from '../../../renderer/shell/feedback/client-feedback.ts'
import { desktopFeedbackHost } from '../../../renderer/shell/frame/desktop-feedback.ts'
import { useThemeMode } from '../../../renderer/shell/kit/theme-mode.ts'
import { isThemeName } from '../../../renderer/shell/kit/themes.ts'
import { useAuthStore } from '../../../renderer/shell/session/auth-store.ts'
import { installKitTexts } from '../../../renderer/shell/support/kit-texts.ts'
import { setInterfaceLocale } from '../../../renderer/shell/text/i18n.ts'
import PanelPage from './PanelPage.vue'
import { samplePanel } from './samples.ts'
import { playTerminals } from './sample-terminals.ts'

// Shows one panel with samples. ?panel=diff chooses it, ?state=empty another state of it, see samples.ts. ?theme=night
// shows another theme, ?lang=zh Chinese, ?width=640 another width.
const query = new URLSearchParams(location.search)
const theme = query.get('theme')
useThemeMode({ preference: isThemeName(theme) ? theme : 'paper' })
const isChinese = query.get('lang') === 'zh'
await setInterfaceLocale(isChinese ? 'zh-CN' : 'en-US')
installKitTexts()
clientFeedback.configure(true, desktopFeedbackHost)

const state = query.get('state') ?? ''
playTerminals(state)
const sample = samplePanel(query.get('panel') ?? 'diff', state, isChinese)
const app = createApp(PanelPage, { sample, width: Number(query.get('width')) || undefined }).use(createPinia())
const user = { id: 'mara', full_name: 'Mara Lindqvist', email: 'mara@lindqvist.example' }
useAuthStore().setAuth('token', user, 'refresh', 'session')
app.mount('#app')
