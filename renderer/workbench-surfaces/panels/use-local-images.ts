import { onScopeDispose, shallowReactive, watch } from 'vue'
import { requireCommandResult } from '../../shell/bridge/desktop-bridge.ts'
import { readLocalFile } from '../../shell/bridge/local-files.ts'
import { messageOf } from '../../shell/diagnostics/thrown-values.ts'
import { translate } from '../../shell/text/translate.ts'
import type { ConversationPreviewImage } from '../surfaces/surface-types.ts'
import { localImagePath } from './preview-images.ts'

const MAX_IMAGE_BYTES = 32 * 1024 * 1024
const MAX_READS = 4

interface LocalImage {
  /** Of what it was read. */
  readonly key: string
  readonly address: string
  readonly error: string
  readonly isLoading: boolean
}

/** Reads the files among some images when they are asked for, a few at a time, and keeps them while they are listed. */
export function useLocalImages(images: () => readonly ConversationPreviewImage[], workspaceRoot: () => string) {
  const found = shallowReactive(new Map<string, LocalImage>())
  const waiting: (() => void)[] = []
  const reads = new Map<string, Promise<string>>()
  let running = 0
  let isOver = false
  onScopeDispose(() => (isOver = true))

  watch([images, workspaceRoot], () => {
    const keys = new Map(images().map((image) => [image.id, keyOf(image)]))
    for (const [id, { key }] of found) if (keys.get(id) !== key) found.delete(id)
  })

  function keyOf(image: ConversationPreviewImage): string {
    return JSON.stringify([workspaceRoot(), image.id, localImagePath(image), image.mimeType])
  }

  async function read(image: ConversationPreviewImage, key: string, isFirst: boolean): Promise<string> {
    const settle = (outcome: Partial<LocalImage>) => {
      // The list may have changed meanwhile.
      if (found.get(image.id)?.key === key)
        found.set(image.id, { key, address: '', error: '', isLoading: false, ...outcome })
    }
    found.set(image.id, { key, address: '', error: '', isLoading: true })
    await turn(isFirst)
    try {
      if (isOver) return ''
      const root = workspaceRoot()
      const options = root ? { workspaceRoot: root } : {}
      const file = requireCommandResult(await readLocalFile(localImagePath(image), MAX_IMAGE_BYTES, options))
      const content = file.base64Content?.trim()
      if (!content) throw new Error(translate('desktop.chat.imagePreview.emptyContent'))
      const address = `data:${(file.mimeType || image.mimeType || '').trim() || 'image/png'};base64,${content}`
      settle({ address })
      return address
    } catch (error) {
      settle({ error: messageOf(error) || translate('desktop.chat.imagePreview.loadFailed') })
      return ''
    } finally {
      const next = waiting.shift()
      if (next) next()
      else running--
    }
  }

  /** Whoever has had his turn gives his place to the next. */
  async function turn(isFirst: boolean): Promise<void> {
    if (running < MAX_READS) running++
    else await new Promise<void>((resolve) => (isFirst ? waiting.unshift(resolve) : waiting.push(resolve)))
  }

  return {
    /** Where the page can load it from; empty until that is known. */
    addressOf: (image: ConversationPreviewImage) =>
      localImagePath(image) ? (found.get(image.id)?.address ?? '') : image.src,
    errorOf: ({ id }: ConversationPreviewImage) => found.get(id)?.error ?? '',
    isLoading: ({ id }: ConversationPreviewImage) => found.get(id)?.isLoading ?? false,

    /** Answers the address, or nothing when the image can't be read. Those to be seen at once come first. */
    async load(image: ConversationPreviewImage, isFirst = false): Promise<string> {
      if (!localImagePath(image)) return image.src
      const key = keyOf(image)
      const known = found.get(image.id)
      if (known?.key === key && known.address) return known.address
      let reading = reads.get(key)
      if (!reading) {
        reading = read(image, key, isFirst).finally(() => reads.delete(key))
        reads.set(key, reading)
      }
      return reading
    },
  }
}
