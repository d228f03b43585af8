import { pagesWithoutText } from '../attachments/document.ts'
import type { ToolPicture } from '../tool-contract/tool.ts'
import type { KeptTexts, PictureForModels } from './kept-texts.ts'

/** Each costs as much as a few pages of text, and takes a second. */
const MAX_PAGES = 8

/** Which pages models that see get as pictures beside a text: the first that hold none. */
export function pagesToShow(text: string): number[] {
  return pagesWithoutText(text).slice(0, MAX_PAGES)
}

export interface ScannedPage extends PictureForModels {
  number: number
}

/** As far as there is something to see on them. */
export async function readPages(
  pdf: Uint8Array,
  numbers: readonly number[],
  texts: Pick<KeptTexts, 'page'>,
  signal?: AbortSignal,
): Promise<ScannedPage[]> {
  const pages = await Promise.all(
    numbers.map(async (number) => {
      const page = await texts.page(pdf, number, signal)
      return 'error' in page ? [] : [{ number, ...page }]
    }),
  )
  return pages.flat()
}

/** The same beside the result of a tool. */
export async function showPages(
  pdf: Uint8Array,
  numbers: readonly number[],
  texts: Pick<KeptTexts, 'page'>,
): Promise<ToolPicture[]> {
  const pages = await readPages(pdf, numbers, texts)
  return Promise.all(pages.map(async ({ mediaType, smaller }) => ({ mediaType, bytes: await smaller!.read() })))
}

export function tellPages(numbers: readonly number[]): string {
  if (numbers.length === 0) return ''
  return `\n[If you can see pictures, these pages come as such: ${numbers.join(', ')}. For others ask for their lines alone.]`
}
