/** Says what went wrong in words for the user, who sees them as they are. All other failures get a general sentence. */
export class ExtensionMarketError extends Error {
  override readonly name = 'ExtensionMarketError'
}
