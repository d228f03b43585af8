import { translate } from '../../shell/text/translate.ts'

/** For a page without a title of its own. Pages count from 1. */
export function pageTitle(title: string, page: number): string {
  return translate('desktop.shared.artifacts.pageTitle', { title, page }, '{title} · 第 {page} 页')
}
