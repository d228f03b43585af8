/*
 * Keeps the reactive state for showing one file of a skill: which file is selected, the text to
 * show for it, and whether its deferred content is being read or has failed. A change of path,
 * detail or attempt count drops the former read with its result, then starts a new one if the
 * selected file is deferred. Each read holds its own abort signal, and one that was overtaken
 * writes nothing.
 */
import { computed, onScopeDispose, type Ref, ref, shallowRef, watch } from 'vue'
import { translate } from '../../../shell/text/translate.ts'
import type { SkillMarketDetail, SkillMarketFile, SkillMarketItem } from '../../plugins/index.ts'
import type { LocalSkillMarket } from '../owner/market-runtime.ts'
import { isPublicSkill } from './skill-labels.ts'

export interface SkillFilePreviewInputs {
  skill: Readonly<Ref<SkillMarketItem | undefined>>
  detail: Readonly<Ref<SkillMarketDetail | undefined>>
  selectedPath: Readonly<Ref<string>>
  localMarket: Pick<LocalSkillMarket, 'readFile'>
}

const MAX_DEFERRED_BYTES = 1_048_576

/** The file of a skill that is looked at. Some come without their content, which is read once somebody looks. */
export function useSkillFilePreview({ skill, detail, selectedPath, localMarket }: SkillFilePreviewInputs) {
  const loadedFile = shallowRef<SkillMarketFile>()
  const fileLoading = ref(false)
  const fileError = ref('')
  const attempts = ref(0)

  const detailFiles = computed(() => detail.value?.files ?? [])
  // A path that matches no file falls back to the first one. Without files the result is
  // undefined.
  const selectedFile = computed(
    () => detailFiles.value.find(({ path }) => path === selectedPath.value) ?? detailFiles.value[0],
  )
  const selectedFileContent = computed(() => {
    const file = selectedFile.value
    if (!file) return translate('desktop.skillMarket.noFilePreview')
    if (file.deferred && !loadedFile.value) return ''
    const { isBinary, content } = loadedFile.value ?? file
    if (isBinary) return translate('desktop.skillMarket.binaryPreview')
    return content || translate('desktop.skillMarket.emptyFilePreview')
  })

  async function read(file: SkillMarketFile, signal: AbortSignal): Promise<void> {
    // A file of exactly 1,048,576 bytes is still read. One of 1,048,577 is refused without a
    // request.
    if (file.size > MAX_DEFERRED_BYTES) {
      fileError.value = translate('desktop.skillMarket.resourceTooLarge')
      return
    }
    fileLoading.value = true
    try {
      // Thrown inside the try, so that it ends in the same message as a failed read.
      if (!localMarket.readFile || isPublicSkill(skill.value!)) throw new Error('Nobody reads the files of this skill')
      const loaded = await localMarket.readFile(skill.value!, detail.value!, file.path, signal)
      if (!signal.aborted) loadedFile.value = loaded
    } catch {
      if (!signal.aborted) fileError.value = translate('desktop.skillMarket.resourceFailed')
    } finally {
      // A newer read may own the flag by now, so an aborted one must not clear it.
      if (!signal.aborted) fileLoading.value = false
    }
  }

  let reading = new AbortController()
  watch(
    [selectedPath, detail, attempts],
    () => {
      reading.abort()
      reading = new AbortController()
      // The watcher runs synchronously, so the old content is gone before it could be shown under
      // the new path.
      loadedFile.value = undefined
      fileLoading.value = false
      fileError.value = ''
      const file = selectedFile.value
      if (file?.deferred && skill.value) void read(file, reading.signal)
    },
    { flush: 'sync' },
  )
  onScopeDispose(() => reading.abort())

  return {
    detailFiles,
    selectedFile,
    selectedFileContent,
    fileLoading,
    fileError,
    // The count itself is not shown. Its change sets off the watcher, which reads again.
    retryFile: () => void attempts.value++,
  }
}
