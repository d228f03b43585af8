/**
 * Whether this is a document of the application itself, in a window. Any other, and whatever stands in a frame, may
 * hold foreign content. Below the roots lie the application's documents; each ends with a slash.
 */
export function isOwnDocument(applicationRoots: readonly string[]): boolean {
  return window === window.top && applicationRoots.some((root) => location.href.startsWith(root))
}
