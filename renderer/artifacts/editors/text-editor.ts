/** What the editors of the preview can do for whoever shows them. */
export interface TextEditor {
  getContent(): string
  /** Nobody is told of a text that is set. */
  setContent(text: string): void
  focus(): void
  blur(): void
  getSelection(): SelectedText | undefined
  /** Counts as the user's own change. False when there is no editor yet. */
  replaceRange(from: number, to: number, text: string): boolean
  getEditorElement(): HTMLElement | null
  /** False when there is no such step. */
  undo(): boolean
  redo(): boolean
}

/** Places are counted in UTF-16 code units. */
export interface SelectedText {
  text: string
  range: { from: number; to: number }
}
