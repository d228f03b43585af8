/**
 * What the model can do something about, in English. Pages tell it in the user's language: each sentence stands in the
 * texts of `deviceFailures`, with `{name}` for what is filled in, and lint names those that are missing there.
 */
export class ToolFailure extends Error {
  override readonly name = 'ToolFailure'
}
