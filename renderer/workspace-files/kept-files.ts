import type { InjectionKey, Ref } from 'vue'

/**
 * Shows the files that a shared project had at its end, which lie apart from its folder. Undefined where there are none.
 */
export const KEPT_FILES: InjectionKey<Readonly<Ref<(() => void) | undefined>>> = Symbol('kept-files')
