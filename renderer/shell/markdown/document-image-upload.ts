import { inject, type InjectionKey } from 'vue'
import { getLogger } from '../diagnostics/logger.ts'
import { clientFeedback } from '../feedback/client-feedback.ts'
import { translate } from '../text/translate.ts'

/** Stores an image and answers the address under which the document will find it again. */
export type ImageUploader = (file: File) => Promise<string>

/** A screen provides its uploader to the editors in it. Without one, documents take no images. */
export const DOCUMENT_IMAGE_UPLOADER: InjectionKey<ImageUploader> = Symbol('document-image-upload')

/** To be called while a component is set up. */
export function useDocumentImageUpload(): ImageUploader {
  const uploader = inject(DOCUMENT_IMAGE_UPLOADER, undefined)
  return (file) => uploadDocumentImage(file, uploader)
}

/** Tells the user how it goes, and rejects when it fails. */
export async function uploadDocumentImage(file: File, uploader?: ImageUploader): Promise<string> {
  if (!uploader) throw new Error(translate('desktop.shared.markdown.image.unsupported'))
  if (!ACCEPTED_TYPES.includes(file.type)) {
    refuse(translate('desktop.shared.markdown.image.format', { type: file.type || 'unknown' }))
  }
  if (file.size > MAX_MIB * 1024 * 1024) refuse(translate('desktop.shared.markdown.image.tooLarge', { size: MAX_MIB }))

  const closeLoading = clientFeedback.loading(translate('desktop.shared.markdown.image.uploading'), { source: SOURCE })
  try {
    const url = await uploader(file)
    if (!url) throw new Error(translate('desktop.shared.markdown.image.noAddress'))
    clientFeedback.success(translate('desktop.shared.markdown.image.uploaded'), { source: SOURCE })
    return url
  } catch (error) {
    getLogger(SOURCE).error('上传文档图片失败', error)
    clientFeedback.error(translate('desktop.shared.markdown.image.failed'), { source: SOURCE })
    throw error
  } finally {
    closeLoading()
  }
}

const SOURCE = 'DocumentImageUpload'
const MAX_MIB = 10
const ACCEPTED_TYPES = ['image/jpeg', 'image/png', 'image/gif', 'image/webp', 'image/svg+xml']

function refuse(reason: string): never {
  clientFeedback.warning(reason, { source: SOURCE })
  throw new Error(reason)
}
