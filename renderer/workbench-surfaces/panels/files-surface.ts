import { type Component, defineComponent, h, provide } from 'vue'
import { filePreviewKey } from '../../workspace-files/file-preview.ts'
import WorkbenchFilesSurface from '../../workspace-files/WorkbenchFilesSurface.vue'
import { createWorkbenchFilePreview } from './file-preview.ts'

const ConversationFilesSurface: Component = defineComponent({
  name: 'ConversationFilesSurface',
  inheritAttrs: false,
  setup(_, { attrs }) {
    provide(filePreviewKey, createWorkbenchFilePreview())
    return () => h(WorkbenchFilesSurface as Component, attrs)
  },
})

/** The files of a conversation, which open right there. The preview comes with this panel, not with the conversation. */
export default ConversationFilesSurface as typeof WorkbenchFilesSurface
