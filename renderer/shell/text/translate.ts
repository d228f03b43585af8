import { readonly, ref, type Ref } from 'vue'
import type { MessageGroup, MessageKey } from '../../locales/message-keys.ts'

export type { MessageGroup, MessageKey }

/** What fills the `{name}` placeholders of a text. */
export type TextParams = Readonly<Record<string, unknown>>

/** The part of the localisation plug-in that looks texts up. */
export interface TextSource {
  global: { t(key: string, params: TextParams): string }
}

/** From now on texts come from there, and whatever was computed from texts is computed anew. */
export function installTranslator(source: TextSource): void {
  translator = source.global.t
  revision.value++
}

export { installTranslator as installTranslate }

/** The text in the user's language. Before the page has its texts, and without one for the key, it is the fallback. */
export function translate(key: MessageKey, params?: TextParams, fallback: string = key): string {
  return lookUp(key, params) ?? interpolateText(fallback, params)
}

/**
 * The text for a value that came from outside. The path, of several parts where groups lie in groups, leads from the
 * group to the text.
 */
export function translateValue(
  group: MessageGroup,
  path: string | readonly string[],
  params?: TextParams,
  fallback: string = [path].flat().join('.'),
): string {
  const key = keyBelow(group, path)
  return (key && lookUp(key, params)) ?? interpolateText(fallback, params)
}

/** Whether there is a text for a value that came from outside. */
export function hasText(group: MessageGroup, path: string | readonly string[]): boolean {
  const key = keyBelow(group, path)
  return key !== undefined && lookUp(key) !== undefined
}

/** Fills the placeholders whose value is known. */
export function interpolateText(text: string, params?: TextParams): string {
  if (!params) return text
  return text.replaceAll(/\{([^}]+)\}/g, (placeholder, name: string) => String(params[name] ?? placeholder))
}

/** Whatever computes texts outside a template calls `t` there, or reads the revision, to follow the language. */
export function useLocalizedText(): { t: typeof translate; localeRevision: Readonly<Ref<number>> } {
  return { t: translate, localeRevision: readonly(revision) }
}

let translator: TextSource['global']['t'] | undefined
const revision = ref(0)

function lookUp(key: string, params: TextParams = {}): string | undefined {
  // Reading the revision makes the caller's computation depend on it.
  if (revision.value === 0 || !translator) return undefined
  try {
    const text = translator(key, params)
    return text === key ? undefined : text || undefined
  } catch {
    return undefined
  }
}

/** A dot in a value would lead to some other text. */
function keyBelow(group: MessageGroup, path: string | readonly string[]): string | undefined {
  const parts = [path].flat()
  return parts.length > 0 && parts.every((part) => /^[\w-]+$/.test(part)) ? [group, ...parts].join('.') : undefined
}
