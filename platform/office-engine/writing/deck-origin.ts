import { readProperty, writeProperty } from '@quillstead/office-package/custom-properties'
import type { EditableParts } from '@quillstead/office-package/editable-parts'
import { referencesPath, targetsIn } from '@quillstead/office-package/office-parts'
import { unpack } from '@quillstead/office-package/unpack'
import type { DeckOrigin } from './page.ts'

const NAME = 'Quillstead'
const LIMITS = { maxFiles: 100, maxBytes: 1024 * 1024 }

/** Null in files that aren't ours, or whose note somebody has changed. */
export function readOrigin(parts: Pick<EditableParts, 'parts' | 'targets'>): DeckOrigin | null {
  try {
    const { artifactId, version, templateRef } = JSON.parse(readProperty(parts, NAME) ?? '{}') as Partial<DeckOrigin>
    const isWhole = typeof artifactId === 'string' && typeof templateRef === 'string' && Number.isSafeInteger(version)
    return isWhole ? { artifactId, version: version!, templateRef } : null
  } catch {
    return null
  }
}

/** Of a file that is not opened for it. One that can't be read isn't ours. */
export function originOf(file: Uint8Array): DeckOrigin | null {
  try {
    const parts = unpack(file, LIMITS, (path) => path === '_rels/.rels' || path.startsWith('docProps/'))
    return readOrigin({ parts, targets: (path) => targetsIn(parts.get(referencesPath(path)), path) })
  } catch {
    return null
  }
}

export function writeOrigin(parts: EditableParts, { artifactId, version, templateRef }: DeckOrigin): void {
  writeProperty(parts, NAME, JSON.stringify({ artifactId, version, templateRef }))
}
