import type { ProductFilePort } from '@quillstead/types/product-file-port'
import { createPinia } from 'pinia'
import { createApp } from 'vue'
import { scriptFilePort } from '../../../renderer/workspace-files/file-port.fixture.ts'
import { filePreviewKey } from '../../../renderer/workspace-files/file-preview.ts'
import { createFileQueryContext, fileQueryContextKey } from '../../../renderer/workspace-files/file-query-context.ts'
import { showByAddress } from '../../kit-gallery/page/show-by-address.ts'
import FilePanelPage from './FilePanelPage.vue'
import { samplePreview } from './sample-preview.ts'
import { sampleFiles } from './samples.ts'

// ?theme=night shows another theme, ?lang=zh Chinese, ?count=10000 that many more in the project.
await showByAddress((query) => {
  const script = scriptFilePort(sampleFiles(query.get('lang') === 'zh', Number(query.get('count') ?? 0)))
  const { listFiles } = script.port
  // As over the bridge, each answer is a task of its own.
  script.port.listFiles = async (...request) => {
    await new Promise((resolve) => setTimeout(resolve))
    return listFiles(...request)
  }
  const context = createFileQueryContext(agentPort() ?? script.port)
  context.reset('mara')
  // Tests change the files and tell so.
  Object.assign(window, { files: script, context })
  return createApp(FilePanelPage)
    .use(createPinia())
    .provide(fileQueryContextKey, context)
    .provide(filePreviewKey, samplePreview)
})

/** Tests may put a real agent behind the page, whose methods then are called by name. */
function agentPort(): ProductFilePort | undefined {
  const { askAgent } = window as { askAgent?: (method: string, ...request: unknown[]) => Promise<never> }
  return (
    askAgent && {
      listFiles: (target, query) => askAgent('listFiles', target, query),
      inspectFile: (target, file, options) =>
        askAgent('inspectFile', target, file, { refreshReference: options?.refreshReference }),
      readFile: (target, request) => askAgent('readFile', target, request),
      openFile: (target, file) => askAgent('openFile', target, file),
      readContent: (target, file, content) => askAgent('readFileContent', target, file, content),
    }
  )
}
