import { PREVIEW_HOSTS } from '../page-origin.ts'

/**
 * Whether this is a document of the application itself, in a window. Any other, and whatever stands in a frame, may
 * hold foreign content. Below the roots lie the application's documents; each ends with a slash.
 */
export function isOwnDocument(applicationRoots: readonly string[]): boolean {
  return window === window.top && applicationRoots.some((root) => location.href.startsWith(root))
}

/**
 * Whether this is a document on an origin of its own that the application shows: a file, or a site. Documents that a site
 * has made itself have its origin, too, though no host.
 */
export function isPreviewDocument(): boolean {
  return location.origin.endsWith(PREVIEW_HOSTS)
}

/** Whether a page of the application shows this document as a web site, which has more than one file. */
export function isSiteDocument(): boolean {
  const isFrame = window !== window.top && window.parent === window.top
  return isFrame && isPreviewDocument() && /\.(site|runner)\./.test(location.hostname)
}
