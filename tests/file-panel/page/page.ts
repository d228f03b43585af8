import type { ProductFilePort } from '@quillstead/types/product-file-port'
import { createPinia } from 'pinia'
import { createApp } from 'vue'
import '../../../renderer/shell/kit/base.css'
import { useThemeMode } from '../../../renderer/shell/kit/theme-mode.ts'
import { isThemeName } from '../../../renderer/shell/kit/themes.ts'
import { setInterfaceLocale } from '../../../renderer/shell/text/i18n.ts'
import { scriptFilePort } from '../../../renderer/workspace-files/file-port.fixture.ts'
import { filePreviewKey } from '../../../renderer/workspace-files/file-preview.ts'
import { createFileQueryContext, fileQueryContextKey } from '../../../renderer/workspace-files/file-query-context.ts'
import FilePanelPage from './FilePanelPage.vue'
import { samplePreview } from './sample-preview.ts'
import { sampleFiles } from './samples.ts'

// ?theme=night shows another theme, ?lang=zh Chinese, ?count=10000 that many more in the project.
const query = new URLSearchParams(location.search)
const theme = query.get('theme')
useThemeMode({ preference: isThemeName(theme) ? theme : 'paper' })
const isChinese = query.get('lang') === 'zh'
await setInterfaceLocale(isChinese ? 'zh-CN' : 'en-US')

const script = scriptFilePort(sampleFiles(isChinese, Number(query.get('count') ?? 0)))
const { listFiles } = script.port
// As over the bridge, each answer is a task of its own.
script.port.listFiles = async (...request) => {
  await new Promise((resolve) => setTimeout(resolve))
  return listFiles(...request)
}
/** Tests may put a real agent behind the page, whose methods then are called by name. */
const { askAgent } = window as { askAgent?: (method: string, ...request: unknown[]) => Promise<never> }
const agentPort: ProductFilePort | undefined = askAgent && {
  listFiles: (target, query) => askAgent('listFiles', target, query),
  inspectFile: (target, file, options) =>
    askAgent('inspectFile', target, file, { refreshReference: options?.refreshReference }),
  readFile: (target, request) => askAgent('readFile', target, request),
  openFile: (target, file) => askAgent('openFile', target, file),
  readContent: (target, file, content) => askAgent('readFileContent', target, file, content),
}

const context = createFileQueryContext(agentPort ?? script.port)
context.reset('mara')
// Tests change the files and tell so.
Object.assign(window, { files: script, context })

createApp(FilePanelPage)
  .use(createPinia())
  .provide(fileQueryContextKey, context)
  .provide(filePreviewKey, samplePreview)
  .mount('#app')
