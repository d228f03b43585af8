import { inject, type InjectionKey, onBeforeUnmount, provide } from 'vue'

/** Where somebody writes. Places are counted in UTF-16 code units. */
export interface KeptCaret {
  /** Names the text. */
  readonly place: string
  readonly from: number
  readonly to: number
}

export type CaretRange = Pick<KeptCaret, 'from' | 'to'>

interface CaretHolder {
  caret: KeptCaret | undefined
}

const CARET: InjectionKey<CaretHolder> = Symbol('kept caret')

/** The screens of a project are made anew with each connection. The caret comes back where it was. */
export function provideKeptCaret(holder: CaretHolder): void {
  provide(CARET, holder)
}

/**
 * For a field that may be made anew while somebody writes in it. Answers where the caret was in the one before, once;
 * that field shows it and takes the focus.
 */
export function useKeptCaret(
  place: () => string,
  read: () => CaretRange | undefined,
  holder = inject(CARET, undefined),
): () => CaretRange | undefined {
  onBeforeUnmount(() => {
    const range = holder && read()
    if (range) holder.caret = { place: place(), ...range }
  })
  return () => {
    const { caret } = holder ?? {}
    if (!caret || caret.place !== place()) return undefined
    holder!.caret = undefined
    return { from: caret.from, to: caret.to }
  }
}

export const messagePlace = (conversationId: string) => `message ${conversationId}`
export const filePlace = (path: string) => `file ${path}`
