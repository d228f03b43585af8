import { computed, type Ref, shallowRef, watch } from 'vue'
import { getLogger } from '../../../shell/diagnostics/logger.ts'
import { translate } from '../../../shell/text/translate.ts'
import type { WorkbenchImageItem } from '../definitions/workbench-images.ts'
import { isDisplayAddress } from '../media/use-display-source.ts'

export interface ArtifactImagePrefetcherInputs {
  images: Readonly<Ref<readonly WorkbenchImageItem[]>>
  /** Changes with every change of an artifact. */
  artifactRevision: Readonly<Ref<string>>
  /** Answers an address that the page can load. */
  resolveArtifactPreview: (artifactId: string) => Promise<string>
}

const MAX_PREFETCHED = 4

/** Finds out where delivered pictures can be loaded from, first of all those beside the one that is looked at. */
export function createArtifactImagePrefetcher(inputs: ArtifactImagePrefetcherInputs) {
  const { images, artifactRevision, resolveArtifactPreview } = inputs
  const addresses = shallowRef<ReadonlyMap<string, string>>(new Map())
  let underWay = new Map<string, Promise<void>>()

  watch(
    artifactRevision,
    () => {
      underWay = new Map()
      addresses.value = new Map()
    },
    { flush: 'sync' },
  )

  function isUnresolved(image: WorkbenchImageItem | undefined): image is WorkbenchImageItem {
    if (image?.source !== 'artifact' || addresses.value.has(image.id)) return false
    return !isDisplayAddress(image.src.trim() || (image.localPath?.trim() ?? ''))
  }

  /** Those who ask for the same picture wait for the same answer. */
  async function resolve(artifactId: string): Promise<void> {
    if (!isUnresolved(images.value.find(({ id }) => id === artifactId))) return
    const current = underWay
    const known = current.get(artifactId)
    if (known) return known
    const resolving = askFor(artifactId, () => current === underWay)
    current.set(artifactId, resolving)
    try {
      await resolving
    } finally {
      current.delete(artifactId)
    }
  }

  async function askFor(artifactId: string, isCurrent: () => boolean): Promise<void> {
    const address = (await resolveArtifactPreview(artifactId)).trim()
    if (!address) throw new Error(translate('desktop.chat.timeline.imageNotPreviewable'))
    if (isCurrent()) addresses.value = new Map([...addresses.value, [artifactId, address]])
  }

  /** The list has no ends: after the last one comes the first. */
  function prefetchAround(artifactId: string): void {
    const { length } = images.value
    const selected = images.value.findIndex(({ id }) => id === artifactId)
    if (selected < 0) return
    const distance = (index: number) => Math.min(Math.abs(index - selected), length - Math.abs(index - selected))
    const nearest = images.value
      .map((image, index) => ({ image, distance: distance(index) }))
      .filter(({ image }) => isUnresolved(image))
      .toSorted((one, other) => one.distance - other.distance || one.image.order - other.image.order)
    for (const { image } of nearest.slice(0, MAX_PREFETCHED)) {
      resolve(image.id).catch((error: unknown) => {
        const logger = getLogger('ConversationImagePrefetch')
        logger.warn('Speculative Artifact image prefetch failed; selected navigation can retry', {
          artifactId: image.id,
          error,
        })
      })
    }
  }

  return {
    /** With the addresses that are known. */
    images: computed(() =>
      images.value.map((image) => {
        const address = image.source === 'artifact' ? addresses.value.get(image.id) : undefined
        return address ? { ...image, src: address, localPath: address } : image
      }),
    ),
    resolve,
    prefetchAround,
  }
}
