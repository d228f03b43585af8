import { readProperty, writeProperty } from '@quillstead/office-package/custom-properties'
import type { EditableParts } from '@quillstead/office-package/editable-parts'
import type { DeckOrigin } from './page.ts'

const NAME = 'Quillstead'

/** Null in files that aren't ours, or whose note somebody has changed. */
export function readOrigin(parts: EditableParts): DeckOrigin | null {
  try {
    const { artifactId, version, templateRef } = JSON.parse(readProperty(parts, NAME) ?? '{}') as Partial<DeckOrigin>
    const isWhole = typeof artifactId === 'string' && typeof templateRef === 'string' && Number.isSafeInteger(version)
    return isWhole ? { artifactId, version: version!, templateRef } : null
  } catch {
    return null
  }
}

export function writeOrigin(parts: EditableParts, { artifactId, version, templateRef }: DeckOrigin): void {
  writeProperty(parts, NAME, JSON.stringify({ artifactId, version, templateRef }))
}
