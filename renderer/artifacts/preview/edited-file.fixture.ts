import { createApp } from 'vue'
import type { PreviewArtifact } from '../model/preview-artifact.ts'
import type { FileDraft } from './draft-store.ts'
import { type ArtifactSaveOptions, useArtifactSave } from './use-artifact-save.ts'

export type EditedFile = ReturnType<typeof useArtifactSave>

export interface EditedFileOptions extends Partial<ArtifactSaveOptions> {
  /** By the keys of their files. */
  keptDrafts?: Map<string, FileDraft>
  saveText(text: string, autosave: boolean | undefined): Promise<void>
  /** Sets up what shows the file. */
  show?(editing: EditedFile): void
}

/** A file that is edited, without a page around it. */
export function editFile({ keptDrafts = new Map(), saveText, show, ...more }: EditedFileOptions) {
  let editing!: EditedFile
  const app = createApp({
    setup() {
      editing = useArtifactSave({
        file: () => ({
          artifact: { id: 'a', title: 'Letter.md', path: '' } as PreviewArtifact,
          workspace: { id: 'w' } as never,
          repository: { saveText: ({ text, autosave }) => saveText(text, autosave) },
        }),
        draftKey: 'key',
        drafts: {
          get: (key) => keptDrafts.get(key),
          set: (key, draft) => void keptDrafts.set(key, draft),
          delete: (key) => void keptDrafts.delete(key),
          isMoved: () => false,
        },
        canEdit: () => true,
        units: () => 'words',
        onConflict: async () => {},
        onSaved: () => {},
        ...more,
      })
      show?.(editing)
      return () => null
    },
  })
  app.mount(document.createElement('div'))
  return { app, editing }
}
