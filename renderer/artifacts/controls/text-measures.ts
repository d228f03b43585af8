import { onScopeDispose, shallowRef, watch, type Ref } from 'vue'

/** An empty text has one line. */
export function countLines(text: string): number {
  return (text.match(/\r\n?|\n/g)?.length ?? 0) + 1
}

/** As people count them: a pair of surrogates is one. */
export function countCharacters(text: string): number {
  return text.length - (text.match(/[\uD800-\uDBFF][\uDC00-\uDFFF]/g)?.length ?? 0)
}

/** Each Chinese character is a word. */
export function countWords(text: string): number {
  return text.match(/\p{Script=Han}|(?:(?!\p{Script=Han})[\p{L}\p{N}'’-])+/gu)?.length ?? 0
}

const MAX_QUICK_LENGTH = 100_000
const PAUSE_MS = 300

/** The text as it is to be counted. A long one is taken in a pause, or each key would wait for it. */
export function useCountedText(text: () => string): Readonly<Ref<string>> {
  const counted = shallowRef(text())
  let pause: ReturnType<typeof setTimeout> | undefined
  watch(text, (changed) => {
    clearTimeout(pause)
    const take = () => void (counted.value = changed)
    if (changed.length <= MAX_QUICK_LENGTH) take()
    else pause = setTimeout(take, PAUSE_MS)
  })
  onScopeDispose(() => clearTimeout(pause))
  return counted
}
