import { computed, defineAsyncComponent, shallowRef, watch } from 'vue'
import { getLogger } from '../../shell/diagnostics/logger.ts'
import { messageOf } from '../../shell/diagnostics/thrown-values.ts'
import { clientFeedback } from '../../shell/feedback/client-feedback.ts'
import { copyTextToClipboard } from '../../shell/support/clipboard.ts'
import { translate } from '../../shell/text/translate.ts'
import type { ArtifactShareContents } from '../model/artifact-repository.ts'
import type { ArtifactShareState, PreviewArtifact } from '../model/preview-artifact.ts'
import type { SavedFile } from './use-artifact-save.ts'

export interface ArtifactShareOptions {
  file(): SavedFile
  canShare(): boolean
  /** Others get the last words too. */
  save(): Promise<unknown>
  onUpdated(): void
}

/** Shares the file by a link that anybody can open, and takes that back. */
export function useArtifactShare({ file, canShare, save, onUpdated }: ArtifactShareOptions) {
  const state = shallowRef<ArtifactShareState | null>(null)
  const isBusy = shallowRef(false)
  const isOpen = shallowRef(false)
  /** What the user has read of before they share. */
  const contents = shallowRef<ArtifactShareContents>()
  const isReading = shallowRef(false)
  let generation = 0

  async function load() {
    const current = ++generation
    const { artifact, workspace, repository } = file()
    state.value = existingShareOf(artifact)
    if (!canShare() || !repository.getShareState) return
    try {
      const found = await repository.getShareState({ artifact, workspace })
      if (current === generation && !isBusy.value) state.value = found ?? existingShareOf(artifact)
    } catch (error) {
      const details = { artifactId: artifact.id, error: messageOf(error) }
      getLogger(SOURCE).warn('artifact share state load failed', details)
    }
  }

  function toggle() {
    if (file().repository.share) isOpen.value = !isOpen.value
    else clientFeedback.info(translate('desktop.shared.artifacts.preview.shareUnsupported'), { source: SOURCE })
  }

  /** Whoever shares again only brings the shared copy up to date. That alone has to be said: the dialog shows the rest. */
  async function share(success?: 'shareSynced') {
    const { artifact, workspace, repository } = file()
    if (!repository.share) return toggle()
    const existingShare = state.value ?? existingShareOf(artifact)
    await act('shareFailed', success, async () => {
      await save()
      const options = { expiresAt: null, brought: contents.value?.brought }
      return repository.share!({ artifact, workspace, options, existingShare })
    })
  }

  /** With the last words, which may name another picture. */
  async function readContents() {
    const { artifact, workspace, repository } = file()
    if (!repository.getShareContents) return
    isReading.value = true
    try {
      await save()
      const found = await repository.getShareContents({ artifact, workspace })
      if (file().artifact.id === artifact.id) contents.value = found
    } catch (error) {
      getLogger(SOURCE).warn('what a file takes from its folder is not known', { error: messageOf(error) })
    } finally {
      isReading.value = false
    }
  }

  async function revoke() {
    const { artifact, workspace, repository } = file()
    const shareId = state.value?.shareId
    if (!shareId) return
    if (!repository.revokeShare) {
      state.value = null
      clientFeedback.info(translate('desktop.shared.artifacts.preview.shareDisabledLocally'), { source: SOURCE })
      return
    }
    await act('shareDisableFailed', 'shareDisabled', async () => {
      await repository.revokeShare!({ shareId, artifact, workspace })
      return null
    })
  }

  async function act(
    failed: 'shareFailed' | 'shareDisableFailed',
    success: 'shareSynced' | 'shareDisabled' | undefined,
    work: () => Promise<ArtifactShareState | null>,
  ) {
    const { id } = file().artifact
    const isSameFile = () => file().artifact.id === id
    isBusy.value = true
    // What was asked before this is out of date.
    generation++
    try {
      const next = await work()
      if (isSameFile()) state.value = next
      onUpdated()
      if (success) clientFeedback.success(translate(`desktop.shared.artifacts.preview.${success}`), { source: SOURCE })
    } catch (error) {
      const message = messageOf(error) || translate(`desktop.shared.artifacts.preview.${failed}`)
      clientFeedback.error(message, { source: SOURCE })
    } finally {
      isBusy.value = false
      if (!isSameFile()) void load()
    }
  }

  async function copyLink() {
    try {
      await copyTextToClipboard(state.value?.url ?? '')
      clientFeedback.success(translate('desktop.shared.artifacts.preview.shareLinkCopied'), { source: SOURCE })
    } catch {
      clientFeedback.error(translate('desktop.shared.artifacts.preview.shareCopyFailed'), { source: SOURCE })
    }
  }

  watch(
    [() => file().artifact.id, () => file().artifact.runtimeVersion, () => file().repository, canShare],
    () => void load(),
    { immediate: true },
  )
  watch(
    () => file().artifact.id,
    () => {
      isOpen.value = false
      contents.value = undefined
    },
  )
  watch(isOpen, (isShown) => isShown && void readContents())

  return {
    state: computed(() => state.value),
    contents,
    isBusy: computed(() => isBusy.value || isReading.value),
    isOpen,
    toggle,
    share,
    revoke,
    copyLink,
  }
}

/** Loads when somebody first wants to share something. */
export const ArtifactShareDialog = defineAsyncComponent({
  loader: () => import('../publication/QuillsteadArtifactShareDialog.vue'),
  onError(_error, _retry, fail) {
    clientFeedback.error(translate('desktop.shared.artifacts.preview.shareFailed'), { source: SOURCE })
    fail()
  },
})

const SOURCE = 'QuillsteadArtifactPreview'

function existingShareOf({ share }: PreviewArtifact): ArtifactShareState | null {
  return share?.shareId && share.url && !share.revokedAt ? share : null
}
