import type { CatalogLocale } from '../locales.ts'
import english from './en-US.ts'
import chinese from './zh-CN.ts'

/** The desktop's texts. Hand copies of the roots to whatever merges more texts into them. */
export const MESSAGE_CATALOGS: Record<CatalogLocale, typeof english> = {
  'zh-CN': chinese,
  'en-US': english,
}
