import { type MessageGroup, translateValue } from './translate.ts'

/** Some texts speak of a Mac. Those for everybody else stand beside them, and their names end in "Elsewhere". */
export function translateForSystem(group: MessageGroup, path: readonly string[], fallback: string): string {
  const text = translateValue(group, path, undefined, fallback)
  if (navigator.platform.startsWith('Mac')) return text
  return translateValue(group, [...path.slice(0, -1), `${path.at(-1)}Elsewhere`], undefined, text)
}
