import type { KeptTexts } from '../../attachments/kept-texts.ts'
import type { ContentStore } from '../../content/content-store.ts'
import type { ToolPicture } from '../tool.ts'

/** A picture that a tool has kept, for models that see. Nothing when they can't take it. */
export async function readKeptPicture(
  contents: Pick<ContentStore, 'byId' | 'read'>,
  texts: Pick<KeptTexts, 'picture'>,
  contentId: string,
): Promise<ToolPicture[]> {
  const original = await contents.read(contents.byId(contentId))
  const picture = await texts.picture(original)
  if ('error' in picture) return []
  return [{ mediaType: picture.mediaType, bytes: (await picture.smaller?.read()) ?? original }]
}
