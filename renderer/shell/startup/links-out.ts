import { h } from 'vue'
import { listenDesktopEvent } from '../bridge/desktop-bridge.ts'
import { getLogger } from '../diagnostics/logger.ts'
import { memberOf } from '../diagnostics/thrown-values.ts'
import { clientFeedback } from '../feedback/client-feedback.ts'
import { openExternalLink } from '../support/external-link.ts'
import { translate } from '../text/translate.ts'

/**
 * Asks the user before a web page that is shown here has an address opened: by it the page could send away what it knows.
 * One "yes" counts for the whole host, for as long as this window lives.
 */
export function followLinksOut(): void {
  const allowedHosts = new Set<string>()
  listenDesktopEvent('link-out', ({ payload }) => {
    const wanted = memberOf(payload, 'url')
    const url = typeof wanted === 'string' ? URL.parse(wanted) : null
    if (!url || !/^https?:$/.test(url.protocol)) return
    const open = () => openExternalLink(url.href).catch((error: unknown) => clientFeedback.error(error))
    if (allowedHosts.has(url.host)) return void open()
    clientFeedback.confirm({
      title: translate('desktop.shared.markdown.externalLinkTitle'),
      content: h('div', [
        h('p', translate('desktop.shared.markdown.externalLinkFromPage')),
        h('p', { style: 'color: var(--ds-text-primary); margin-block-start: 8px' }, url.href),
      ]),
      okText: translate('desktop.shared.markdown.externalLinkConfirm'),
      onOk: () => {
        allowedHosts.add(url.host)
        return open()
      },
    })
  }).catch((error: unknown) => getLogger('LinksOut').warn('Links of web pages are not followed', error))
}
