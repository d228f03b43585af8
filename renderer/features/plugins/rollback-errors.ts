/** Something has failed, and so has taking back what was done before. The message says what stayed as it was. */
abstract class RollbackError extends Error {
  /** What failed first, then what went wrong while it was taken back. */
  readonly causes: readonly [first: unknown, rollback: unknown]

  constructor(message: string, causes: readonly [unknown, unknown]) {
    super(message)
    this.causes = causes
  }
}

export class QuillsteadPluginActivationRollbackError extends RollbackError {
  override readonly name = 'QuillsteadPluginActivationRollbackError'
}

export class PluginSkillRollbackError extends RollbackError {
  override readonly name = 'PluginSkillRollbackError'
}
