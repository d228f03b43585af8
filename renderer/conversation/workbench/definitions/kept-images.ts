import { inject, provide, type InjectionKey } from 'vue'
import type { ContentRef } from '@quillstead/types/product-record'

/** Images that the conversation keeps, such as those of slides that the agent makes. */
export interface KeptImages {
  readonly conversationId: string | undefined
  /** Shows one large. Absent where nothing can be opened. */
  readonly open?: ((image: ContentRef, title: string) => void) | undefined
}

const KEPT_IMAGES: InjectionKey<() => KeptImages> = Symbol('kept images')

/** Tells everything below the calling component where such images are found. */
export function provideKeptImages(images: () => KeptImages): void {
  provide(KEPT_IMAGES, images)
}

export function useKeptImages(): () => KeptImages {
  return inject(KEPT_IMAGES, () => () => ({ conversationId: undefined }), true)
}
