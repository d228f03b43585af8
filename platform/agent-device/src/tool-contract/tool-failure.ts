/** What the model can do something about. It goes to the model and to the user as it is. */
export class ToolFailure extends Error {
  override readonly name = 'ToolFailure'
}
