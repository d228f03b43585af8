export type FolderDefect = 'unreadable' | 'unwritable' | 'too_many' | 'too_large' | 'name' | 'same_name'

const SENTENCES: Record<FolderDefect, (path: string) => string> = {
  unreadable: (path) => `“${path}” can’t be read`,
  unwritable: (path) => `“${path}” can’t be written`,
  too_many: (path) => `There are more files and folders than a project can have, most of them in “${path}”`,
  too_large: (path) => `“${path}” is larger than a project can hold`,
  name: (path) => `“${path}” has a name that not every computer can hold`,
  same_name: (path) => `“${path}” differs from another name only in a way that this disk can’t hold`,
}

/** Something in a folder stands in the way. The message is for the user. */
export class FolderFailure extends Error {
  override readonly name = 'FolderFailure'
  readonly defect: FolderDefect
  /** Seen from the folder. */
  readonly path: string
  /** All in which there is the same defect, as far as they were looked for. */
  readonly paths: readonly string[]
  /** Of the system, such as "ENOSPC". */
  readonly code: string | undefined

  constructor(defect: FolderDefect, path: string, cause?: unknown, paths: readonly string[] = [path]) {
    super(SENTENCES[defect](path), { cause })
    this.defect = defect
    this.path = path
    this.paths = paths
    this.code = (cause as { code?: string } | undefined)?.code
  }
}
