import type { CatalogLocale } from '../locales.ts'
import type english from './en-US.ts'

/** The desktop's texts, each language in a file of its own: a page shows one at a time. */
export const CATALOG_LOADERS: Record<CatalogLocale, () => Promise<{ default: typeof english }>> = {
  'zh-CN': () => import('./zh-CN.ts'),
  'en-US': () => import('./en-US.ts'),
}
