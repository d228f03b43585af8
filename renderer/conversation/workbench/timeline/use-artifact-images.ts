/*
 * Looks for an address from which the page can load each picture, and reports how the loading
 * goes. Sources that can be displayed are used as they are; the others are asked for through
 * previewUrl, all together, and the answers are kept by picture id. Failures and retries are
 * tracked in one record by id and source, which viewOf reads and the mark functions write to.
 */
import { shallowRef, watch } from 'vue'
import type { ConversationEntryArtifact } from '../../domain/entry.ts'
import { imageArtifactSource } from '../../projections/artifact-images.ts'
import type { ArtifactOpenActions } from '../definitions/artifact-open-actions.ts'
import { isDisplayAddress } from '../media/use-display-source.ts'
import { useImageLoadRetry } from '../media/use-image-load-retry.ts'

export interface ArtifactImagesInputs {
  images: () => readonly ConversationEntryArtifact[]
  actions: () => ArtifactOpenActions | undefined
  workspaceRoot: () => string | undefined
}

/** How a delivered picture shows. */
export interface ArtifactImageView {
  /** Absent while nobody knows where it can be loaded from. */
  readonly address?: string
  readonly state: 'shown' | 'retrying' | 'failed'
  readonly elementKey: string
}

/** The pictures among what was delivered: where the page can load each from, and how that goes. */
export function useArtifactImages({ images, actions, workspaceRoot }: ArtifactImagesInputs) {
  const loads = useImageLoadRetry()
  const addresses = shallowRef<ReadonlyMap<string, string>>(new Map())

  // A string compares by value, so fresh arrays with the same ids and sources don't start another
  // round.
  const wanted = () =>
    JSON.stringify([workspaceRoot(), images().map((image) => [image.id, imageArtifactSource(image)])])
  watch(
    [actions, wanted],
    async (_now, _before, onCleanup) => {
      let isLate = false
      onCleanup(() => (isLate = true))
      loads.reset()
      const missing = images().filter((image) => !isDisplayAddress(imageArtifactSource(image)))
      // Promise.all keeps the order, so found[index] belongs to missing[index]. askFor turns a
      // rejection into an empty string, or one failure would lose all the answers.
      const found = await Promise.all(missing.map(({ id }) => askFor(id)))
      // A newer round, or the end of the watcher, has set this during the await; old answers would
      // overwrite newer ones.
      if (isLate) return
      addresses.value = new Map(missing.map(({ id }, index) => [id, found[index]!]))
      for (const image of missing) {
        if (addressOf(image)) loads.clear(image.id)
        else loads.markTerminalFailure(image.id, imageArtifactSource(image))
      }
    },
    { immediate: true },
  )

  async function askFor(id: string): Promise<string> {
    try {
      return (await actions()?.previewUrl?.(id)) ?? ''
    } catch {
      return ''
    }
  }

  function addressOf(image: ConversationEntryArtifact): string {
    const source = imageArtifactSource(image)
    return isDisplayAddress(source) ? source : (addresses.value.get(image.id) ?? '')
  }

  return {
    viewOf(image: ConversationEntryArtifact): ArtifactImageView {
      const address = addressOf(image)
      // Without an address the raw source stands in, the same key under which the watcher marks
      // the failure, so that it is found here.
      const source = address || imageArtifactSource(image)
      const isFailed = loads.isFailed(image.id, source)
      return {
        ...(address && { address }),
        state: isFailed ? 'failed' : loads.isRetrying(image.id, source) ? 'retrying' : 'shown',
        elementKey: loads.elementKey(image.id, source),
      }
    },
    markLoaded: (image: ConversationEntryArtifact) => loads.markLoaded(image.id, addressOf(image)),
    markBroken(image: ConversationEntryArtifact): void {
      const address = addressOf(image)
      loads.markFailed(image.id, address, /^https?:/i.test(address))
    },
    loadAgain: (image: ConversationEntryArtifact) => loads.clear(image.id),
  }
}
