import type { ContentStore } from '../content/content-store.ts'
import type { ToolPicture } from '../tool-contract/tool.ts'
import type { KeptTexts } from './kept-texts.ts'

/** For models that see. Nothing when they can't take the picture. */
export async function shownToModels(bytes: Uint8Array, texts: Pick<KeptTexts, 'picture'>): Promise<ToolPicture[]> {
  const picture = await texts.picture(bytes)
  if ('error' in picture) return []
  return [{ mediaType: picture.mediaType, bytes: (await picture.smaller?.read()) ?? bytes }]
}

/** The same for one that a tool has kept. */
export async function readKeptPicture(
  contents: Pick<ContentStore, 'byId' | 'read'>,
  texts: Pick<KeptTexts, 'picture'>,
  contentId: string,
): Promise<ToolPicture[]> {
  return shownToModels(await contents.read(contents.byId(contentId)), texts)
}
