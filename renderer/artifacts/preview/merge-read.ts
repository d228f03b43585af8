import { applyPatch, movePatch, patchBetween, patchesBetween } from '../../shell/text/text-patch.ts'
import type { TextUnits } from '../../shell/text/text-units.ts'
import type { FileDraft } from './draft-store.ts'
import { mergeAside } from './merge-aside.ts'

/**
 * What becomes of the user's text when its file holds another one, whatever is written while the two are merged.
 * Undefined when both have changed the same.
 */
export async function mergeRead(
  read: string,
  units: TextUnits,
  findDraft: () => FileDraft | undefined,
): Promise<string | undefined> {
  let draft = findDraft()
  while (draft) {
    const { text, isDisputed } = await mergeAside(baseOf(draft, read), draft.text, read, units)
    const later = findDraft()
    if (later?.text === draft.text) return isDisputed ? undefined : text
    const written = later && movePatch(patchBetween(draft.text, later.text), patchesBetween(draft.text, text))
    if (written && !isDisputed) return applyPatch(text, written)
    draft = later
  }
  return read
}

/** A save that nobody has answered may have reached the file, and others may have gone on from there. */
function baseOf({ baseText, writtenText = baseText }: FileDraft, read: string): string {
  const distanceTo = (text: string) => {
    const { removed, inserted } = patchBetween(text, read)
    return removed.length + inserted.length
  }
  return distanceTo(writtenText) < distanceTo(baseText) ? writtenText : baseText
}
