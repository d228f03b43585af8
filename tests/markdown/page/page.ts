/*
 * Builds the page from its address: the query picks the text and decides on the visual editor, and
 * window.markdown hands tests the reactive props, the event list and the switches.
 */
import { createApp, reactive } from 'vue'
import { createMarkdownParser } from '../../../renderer/shell/markdown/markdown-parser.ts'
import { setInterfaceLocale } from '../../../renderer/shell/text/i18n.ts'
import '../page-controls.ts'
import { showByAddress } from '../../kit-gallery/page/show-by-address.ts'
import MarkdownPage from './MarkdownPage.vue'
import { SAMPLES } from './samples.ts'

// ?theme=night shows another theme, ?lang=zh the Chinese sample, ?empty no text, ?editor the visual editor.
await showByAddress((query) => {
  const sample = SAMPLES[query.get('lang') === 'zh' ? 'zh' : 'en']
  window.markdown = {
    props: reactive({ content: query.has('empty') ? '' : sample }),
    events: [],
    setLanguage: setInterfaceLocale,
    showInert(text) {
      const nodes = createMarkdownParser({ resourceLinks: 'inert' }).parse(text)
      const modes = { externalUrlOpenMode: 'custom', localPathOpenMode: 'custom', mode: 'docs' }
      // Written into the same reactive object, so the shown page follows without being mounted
      // again. Text parsed with inert links goes in as ready nodes.
      Object.assign(window.markdown.props, { nodes, interactive: false, ...modes })
    },
  }
  return createApp(MarkdownPage, { editing: query.has('editor') })
})
