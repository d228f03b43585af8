/*
 * Stands between the user's files and the draft, and lets the gate sort out what the model can't
 * take. Picked attachments are already in the draft when they are sorted, so refused ones are
 * removed again, while imported files are sorted first and only the taken ones go in. Both ways
 * check after waiting that the user is still in the same place before they write a complaint.
 */
import type { Ref } from 'vue'
import type { InputModalityGate } from '../state/input-modalities.ts'
import type { useConversationWorkbenchDraftState } from '../state/use-draft-state.ts'

export interface ComposerGuardInputs {
  drafts: ReturnType<typeof useConversationWorkbenchDraftState>
  gate: InputModalityGate
  errorMessage: Ref<string>
  followPlace: () => () => boolean
}

/** Keeps from the message what the chosen model can't take in, and says so. */
export function useComposerGuards({ drafts, gate, errorMessage, followPlace }: ComposerGuardInputs) {
  async function pickAttachments(): Promise<void> {
    // Has to be taken before the first wait, since it remembers the place where the picking began.
    const isStillHere = followPlace()
    const before = new Set(drafts.attachments.value.map(({ id }) => id))
    await drafts.pickAttachments()
    // Picking doesn't hand back what was added, so the ids from before tell the new attachments
    // from the old.
    const added = drafts.attachments.value.filter(({ id }) => !before.has(id))
    const { taken, complaint } = await gate.sort(added)
    if (!complaint || !isStillHere()) return
    for (const attachment of added) if (!taken.includes(attachment)) drafts.removeAttachment(attachment.id)
    errorMessage.value = complaint
  }

  async function importAttachments(files: readonly File[]): Promise<void> {
    const isStillHere = followPlace()
    const sorted = await gate.sort(files.map((file) => ({ file, mediaType: file.type })))
    if (!isStillHere()) return
    // Started before the complaint is written and awaited after it, so the message doesn't wait
    // for the files.
    const importing = drafts.importAttachments(sorted.taken.map(({ file }) => file))
    if (sorted.complaint) errorMessage.value = sorted.complaint
    await importing
  }

  return { pickAttachments, importAttachments }
}
