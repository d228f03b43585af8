import { ref, type Ref, watch } from 'vue'
import { createLocalPreviewUrl } from '../../../shell/bridge/local-files.ts'

/** The address by which the page can show a picture, sound or film: files of this machine need one of their own. */
export function useDisplaySource(
  source: () => string | undefined,
  workspaceRoot: () => string | undefined,
): Ref<string> {
  const address = ref('')
  watch(
    source,
    async (now = '', _before, onCleanup) => {
      address.value = isDisplayAddress(now) ? now : ''
      if (!now || address.value) return
      let isLate = false
      onCleanup(() => (isLate = true))
      const root = workspaceRoot()
      const made = await createLocalPreviewUrl(now, root ? { workspaceRoot: root } : {}).catch(() => '')
      if (!isLate) address.value = made
    },
    { immediate: true },
  )
  return address
}

/** Whether the page can load it as it is. */
export function isDisplayAddress(source: string): boolean {
  return /^(https?:\/\/|blob:|data:(image|video|audio)\/|quillstead-(attachment|preview):\/\/)/i.test(source)
}
