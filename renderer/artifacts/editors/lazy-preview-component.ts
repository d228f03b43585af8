import { defineComponent, h, shallowRef, type Component } from 'vue'
import { translate } from '../../shell/text/translate.ts'
import LoadingText from './LoadingText.vue'
import type { TextEditor } from './text-editor.ts'
import { useLoaded } from './use-loaded.ts'

/** What the loaded component can do, as far as it can. */
const METHODS = [
  'setMode',
  'getContent',
  'setContent',
  'focus',
  'blur',
  'getSelection',
  'replaceRange',
  'getEditorElement',
] as const satisfies (keyof TextEditor | 'setMode')[]

type Methods = Partial<Record<(typeof METHODS)[number], (...details: unknown[]) => unknown>>

/** A component that shows its text until the one that it stands for has been loaded. */
export function createLazyPreviewComponent(name: string, loader: () => Promise<{ default: Component }>): Component {
  /** Whoever writes when one takes the place of another goes on at once. */
  let known: { default: Component } | undefined
  return defineComponent({
    name,
    inheritAttrs: false,
    setup(_, { attrs, slots, expose }) {
      const component = shallowRef<Methods | null>(null)
      const { loaded, hasFailed, load } = useLoaded(name, async () => (known = await loader()), known)
      expose(
        Object.fromEntries(
          METHODS.map((method) => [method, (...details: unknown[]) => component.value?.[method]?.(...details)]),
        ),
      )
      return () => {
        if (loaded.value) return h(loaded.value.default, { ...attrs, ref: component }, slots)
        const text = attrs['modelValue'] ?? attrs['model-value'] ?? attrs['content']
        return h(LoadingText, {
          text: typeof text === 'string' ? text : undefined,
          hasFailed: hasFailed.value,
          message: hasFailed.value
            ? translate('desktop.shared.artifacts.editor.previewFailed', {}, '预览组件加载失败')
            : translate('desktop.shared.artifacts.editor.preparingPreview', {}, '正在准备预览…'),
          retryLabel: translate('desktop.shared.artifacts.editor.reloadPreview', {}, '重新加载'),
          onRetry: load,
        })
      }
    },
  })
}
