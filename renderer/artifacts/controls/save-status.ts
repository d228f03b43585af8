/** How the text of a file stands, as the last line of its editor says it. */
export interface SaveStatus {
  /** A draft is kept on this computer, and not yet in the file. */
  type: 'saving' | 'saved' | 'draft' | 'error'
  /** What else the user should know, such as why it failed. */
  message?: string
  /** When it was saved. */
  savedAt?: Date
  /** Saves once more, where nobody does so by itself. */
  retry?(): void
}
