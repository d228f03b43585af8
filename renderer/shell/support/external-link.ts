import { askDesktop, isDesktopClient } from '../bridge/desktop-bridge.ts'

/** Opens a web link in the user's browser. */
export async function openExternalLink(url: string): Promise<void> {
  const link = url.trim()
  if (!/^https?:\/\//i.test(link)) throw new Error('仅支持 http 或 https 链接')
  if (isDesktopClient()) await askDesktop('workspace_open_external_url', { url: link })
  else openInNewTab(link)
}

export { openExternalLink as openExternalUrl }

/**
 * With the feature "noopener" a browser never says whether it refused, so the tab opens empty and is cut loose before
 * it leaves for the link.
 */
function openInNewTab(link: string): void {
  const tab = window.open('about:blank', '_blank')
  if (!tab) throw new Error('浏览器拦截了链接打开请求')
  const { document } = tab
  tab.opener = null
  const departure = Object.assign(document.createElement('a'), { href: link, rel: 'noreferrer' })
  document.body.append(departure)
  departure.click()
}
