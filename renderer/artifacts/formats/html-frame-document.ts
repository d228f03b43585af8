const FRAME_ADDRESS = 'about:srcdoc'

/** A web page as the text of a frame. Links within the page stay in the frame, wherever the other ones lead. */
export function prepareHtmlSrcdoc(html: string, baseAddress = ''): string {
  if (!html) return ''
  const page = new DOMParser().parseFromString(html, 'text/html')
  const ownBase = page.head.querySelector('base[href]')
  const base = page.createElement('base')
  base.setAttribute('href', ownBase?.getAttribute('href') ?? (baseAddress.trim() || FRAME_ADDRESS))
  const leadsAway = base.getAttribute('href') !== FRAME_ADDRESS
  for (const link of page.querySelectorAll('a[href], area[href]')) {
    const fragment = link.getAttribute('href')!.trim()
    if (!fragment.startsWith('#')) continue
    if (leadsAway) link.setAttribute('href', FRAME_ADDRESS + fragment)
    link.setAttribute('target', '_self')
  }
  const doctype = page.doctype ? new XMLSerializer().serializeToString(page.doctype) : ''
  const text = page.documentElement.outerHTML
  // In the parsed page the application's policy would complain about it.
  return doctype + (ownBase ? text : text.replace(/<head\b[^>]*>/, (head) => head + base.outerHTML))
}
