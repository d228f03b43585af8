import { inject, type InjectionKey } from 'vue'
import { getLogger } from '../diagnostics/logger.ts'
import { clientFeedback } from '../feedback/client-feedback.ts'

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
  if (!uploader) throw new Error('当前宿主不支持文档图片上传')
  if (!ACCEPTED_TYPES.includes(file.type)) refuse(`不支持的图片格式: ${file.type || 'unknown'}`)
  if (file.size > MAX_MIB * 1024 * 1024) refuse(`图片不能超过 ${MAX_MIB} MB`)

  const closeLoading = clientFeedback.loading('图片上传中...', { source: SOURCE })
  try {
    const url = await uploader(file)
    if (!url) throw new Error('图片服务未返回持久 URL')
    clientFeedback.success('图片上传成功', { source: SOURCE })
    return url
  } catch (error) {
    getLogger(SOURCE).error('上传文档图片失败', error)
    clientFeedback.error('图片上传失败，请重试', { source: SOURCE })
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
