import { onBeforeUnmount, shallowRef, watch } from 'vue'
import { createLocalPreviewUrl } from '../../../shell/bridge/local-files.ts'
import type { ArtifactReadResult } from '../../model/artifact-repository.ts'
import type { FileViewProps } from './file-view.ts'

/**
 * An address from which the engine loads the file by itself: straight from the disk, from the web, or from what was
 * read. Those of the disk end after a while, so whoever fails to load one asks for the next.
 */
export function useFileAddress(props: FileViewProps, { failed, type }: { failed(): void; type?: string }) {
  const address = shallowRef('')
  let isFresh = false
  let made = ''
  let generation = 0

  function dropMade() {
    if (made) URL.revokeObjectURL(made)
    made = ''
  }

  async function find() {
    const current = ++generation
    const { artifact, workspace, read } = props
    if (read) {
      // Whoever wants a certain type can't leave it to a server.
      const next = type ? '' : webAddressOf(read)
      dropMade()
      address.value = next || (made = URL.createObjectURL(blobOf(read, type)))
      return
    }
    const workspaceRoot = workspace.path
    const found = await createLocalPreviewUrl(artifact.localPath!, { workspaceRoot }).catch(() => '')
    if (current !== generation) return
    isFresh = true
    address.value = found
    if (!found) failed()
  }

  // The host describes the same file anew whenever it likes, which must not start a film again.
  watch([() => props.read, () => props.revision, () => props.artifact.localPath], find, { immediate: true })
  onBeforeUnmount(() => {
    generation++
    dropMade()
  })

  return {
    address,
    /** It shows, so the next failure only means that it has ended. */
    loaded() {
      isFresh = false
    },
    /** Takes another one, unless this one never worked. */
    renew() {
      if (props.read || isFresh) failed()
      else void find()
    },
  }
}

function webAddressOf({ previewUrl = '' }: ArtifactReadResult): string {
  return /^https?:/i.test(previewUrl) ? previewUrl : ''
}

function blobOf({ base64Content, textContent = '', mimeType }: ArtifactReadResult, type = mimeType): Blob {
  return new Blob([base64Content === undefined ? textContent : Uint8Array.fromBase64(base64Content)], { type })
}
