const FRAME_ADDRESS = 'about:srcdoc'

/** A web page as the text of a frame. Links within the page stay in the frame, wherever the other ones lead. */
export function prepareHtmlSrcdoc(html: string, baseAddress = ''): string {
  if (!html) return ''
  const page = new DOMParser().parseFromString(html, 'text/html')
  let base = page.head.querySelector('base[href]')
  if (!base) {
    base = page.createElement('base')
    base.setAttribute('href', baseAddress.trim() || FRAME_ADDRESS)
    page.head.prepend(base)
  }
  const leadsAway = base.getAttribute('href') !== FRAME_ADDRESS
  for (const link of page.querySelectorAll('a[href], area[href]')) {
    const fragment = link.getAttribute('href')!.trim()
    if (!fragment.startsWith('#')) continue
    if (leadsAway) link.setAttribute('href', FRAME_ADDRESS + fragment)
    link.setAttribute('target', '_self')
  }
  const doctype = page.doctype ? new XMLSerializer().serializeToString(page.doctype) : ''
  return doctype + page.documentElement.outerHTML
}
