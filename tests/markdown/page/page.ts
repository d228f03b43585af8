import { type App, createApp, reactive } from 'vue'
import '../../../renderer/shell/kit/base.css'
import { useThemeMode } from '../../../renderer/shell/kit/theme-mode.ts'
import { isThemeName } from '../../../renderer/shell/kit/themes.ts'
import { createMarkdownParser } from '../../../renderer/shell/markdown/markdown-parser.ts'
import { setInterfaceLocale } from '../../../renderer/shell/text/i18n.ts'
import type { MarkdownPageControls } from '../page-controls.ts'
import MarkdownPage from './MarkdownPage.vue'
import { SAMPLES } from './samples.ts'

// ?theme=night shows another theme, ?lang=zh the Chinese sample, ?empty no text, ?editor the visual editor.
const query = new URLSearchParams(location.search)
const theme = query.get('theme')
useThemeMode({ preference: isThemeName(theme) ? theme : 'paper' })
const language = query.get('lang') === 'zh' ? 'zh' : 'en'
await setInterfaceLocale(language === 'zh' ? 'zh-CN' : 'en-US')

let app: App | undefined
window.markdown = {
  props: { content: '' },
  events: [],
  setLanguage: setInterfaceLocale,
  showInert(text) {
    const nodes = createMarkdownParser({ resourceLinks: 'inert' }).parse(text)
    const modes = { externalUrlOpenMode: 'custom', localPathOpenMode: 'custom', mode: 'docs' }
    Object.assign(window.markdown.props, { nodes, interactive: false, ...modes })
  },
  begin() {
    app?.unmount()
    const props: MarkdownPageControls['props'] = reactive({ content: query.has('empty') ? '' : SAMPLES[language] })
    Object.assign(window.markdown, { props, events: [] })
    app = createApp(MarkdownPage, { editing: query.has('editor') })
    app.mount('#app')
  },
}
window.markdown.begin()
