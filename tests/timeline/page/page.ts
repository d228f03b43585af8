import { type App, createApp, shallowReactive } from 'vue'
import '../../../renderer/shell/kit/base.css'
import { useThemeMode } from '../../../renderer/shell/kit/theme-mode.ts'
import { isThemeName } from '../../../renderer/shell/kit/themes.ts'
import { setInterfaceLocale } from '../../../renderer/shell/text/i18n.ts'
import type { TimelinePageControls } from '../page-controls.ts'
import { changesOf } from './changes.ts'
import { drawnFrames, frameWork } from './frames.ts'
import { messages, steps } from './samples.ts'
import TimelinePage from './TimelinePage.vue'

// ?theme=night shows another theme, ?lang=zh Chinese, ?count=10000 that many messages.
const query = new URLSearchParams(location.search)
const theme = query.get('theme')
useThemeMode({ preference: isThemeName(theme) ? theme : 'paper' })
await setInterfaceLocale(query.get('lang') === 'zh' ? 'zh-CN' : 'en-US')

const count = Number(query.get('count') ?? 60)
let app: App | undefined
const controls: TimelinePageControls = {
  props: { conversationId: '', entries: [], hasOlder: false },
  olderRequests: 0,
  messages,
  steps,
  changes: {},
  drawnFrames,
  frameWork,
  begin() {
    app?.unmount()
    document.documentElement.removeAttribute('style')
    const usual = { entries: messages(0, count), hasOlder: false, loading: false, loadingOlder: false }
    Object.assign(controls, { olderRequests: 0, props: shallowReactive({ conversationId: 'roof', ...usual }) })
    controls.changes = changesOf(controls)
    app = createApp(TimelinePage, { controls })
    app.mount('#app')
  },
}
window.timeline = controls
controls.begin()
