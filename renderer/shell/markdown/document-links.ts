import type { InjectionKey } from 'vue'

/** Whoever shows a document provides where its links lead. Gets an address as the document names it. */
export const DOCUMENT_LINK_FOLLOWER: InjectionKey<(address: string) => unknown> = Symbol('document-link-follower')

/** Whoever shows files beside each other provides how another one is opened there. Gets its path. */
export const LINKED_FILE_OPENER: InjectionKey<(path: string) => unknown> = Symbol('linked-file-opener')

/** The address of the link that was pressed, unless the press has selected a part of the text. */
export function pressedLink(event: MouseEvent): string | undefined {
  const link = event.target instanceof Element ? event.target.closest('a[href]') : null
  if (!link) return undefined
  // No document leads the page away.
  event.preventDefault()
  return window.getSelection()?.isCollapsed === false ? undefined : (link.getAttribute('href') ?? undefined)
}
