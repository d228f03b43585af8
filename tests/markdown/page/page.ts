import { createApp, reactive } from 'vue'
import '../../../renderer/shell/kit/base.css'
import { useThemeMode } from '../../../renderer/shell/kit/theme-mode.ts'
import { isThemeName } from '../../../renderer/shell/kit/themes.ts'
import { createMarkdownParser } from '../../../renderer/shell/markdown/markdown-parser.ts'
import type { MarkdownRendererProps } from '../../../renderer/shell/markdown/surface-types.ts'
import { setInterfaceLocale } from '../../../renderer/shell/text/i18n.ts'
import MarkdownPage from './MarkdownPage.vue'
import { SAMPLES } from './samples.ts'

export interface MarkdownPageControls {
  props: MarkdownRendererProps & { diagnosticId?: string }
  /** What the surface has told or asked for, each with its name. */
  events: [name: string, ...details: unknown[]][]
  setLanguage(language: string): void
  /** Shows the text as if a stranger had written it. */
  showInert(text: string): void
  editor?: { getContent(): string; focus(): void } | null
}

declare global {
  interface Window {
    markdown: MarkdownPageControls
  }
}

// ?theme=night shows another theme, ?lang=zh the Chinese sample, ?empty no text, ?editor the visual editor.
const query = new URLSearchParams(location.search)
const theme = query.get('theme')
useThemeMode({ preference: isThemeName(theme) ? theme : 'paper' })
const language = query.get('lang') === 'zh' ? 'zh' : 'en'
await setInterfaceLocale(language === 'zh' ? 'zh-CN' : 'en-US')

const props: MarkdownPageControls['props'] = reactive({ content: query.has('empty') ? '' : SAMPLES[language] })
window.markdown = {
  props,
  events: [],
  setLanguage: setInterfaceLocale,
  showInert(text) {
    const nodes = createMarkdownParser({ resourceLinks: 'inert' }).parse(text)
    Object.assign(props, { nodes, interactive: false, externalUrlOpenMode: 'custom', localPathOpenMode: 'custom', mode: 'docs' })
  },
}
createApp(MarkdownPage, { editing: query.has('editor') }).mount('#app')
