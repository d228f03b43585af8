import { createApp, shallowReactive } from 'vue'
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
const controls: TimelinePageControls = {
  props: shallowReactive({ conversationId: 'roof', entries: messages(0, count), hasOlder: false }),
  olderRequests: 0,
  messages,
  steps,
  changes: {},
  drawnFrames,
  frameWork,
}
controls.changes = changesOf(controls)
window.timeline = controls
createApp(TimelinePage, { controls }).mount('#app')
