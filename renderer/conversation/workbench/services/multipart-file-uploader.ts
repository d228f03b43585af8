import { getLogger } from '../../../shell/diagnostics/logger.ts'
import { buildApiUrl } from '../../../shell/http/api-origin.ts'
import { buildAuthHeaders, getHttpAuthConfig } from '../../../shell/http/auth-config.ts'
import { translate } from '../../../shell/text/translate.ts'

export interface UploadOptions {
  folder?: string
  /** Gets whole percentages, as far as the length is known. */
  onProgress?: (percentage: number) => void
  /** The file is for an agent. */
  runtimeIngress?: boolean
}

export interface UploadedFile {
  readonly file_id: string
  readonly [field: string]: unknown
}

/** Sends files to the cloud service as forms, which can tell how far they are. Failures say what the user may read. */
export class MultipartFileUploader {
  async uploadFile(file: File, options: UploadOptions = {}): Promise<UploadedFile> {
    const { folder = 'attachments', runtimeIngress = false, onProgress } = options
    logger().info('开始上传文件', { name: file.name, size: file.size })
    const form = new FormData()
    form.append('files', file)
    form.append('folder', folder)
    form.append('runtime_ingress', String(runtimeIngress))
    try {
      return await this.uploadWithProgress(buildApiUrl('/api/v1/upload/files'), form, buildAuthHeaders(), onProgress)
    } catch (error) {
      logger().error('文件上传失败', error, { name: file.name })
      throw error
    }
  }

  /** One after another. The first failure ends it. */
  async uploadFiles(files: readonly File[], options?: UploadOptions): Promise<UploadedFile[]> {
    const uploaded: UploadedFile[] = []
    for (const file of files) {
      try {
        uploaded.push(await this.uploadFile(file, options))
      } catch (error) {
        logger().error('批量上传中某文件失败', error, { name: file.name })
        throw error
      }
    }
    return uploaded
  }

  uploadWithProgress(
    url: string,
    form: FormData,
    headers: Readonly<Record<string, string>>,
    onProgress?: (percentage: number) => void,
  ): Promise<UploadedFile> {
    return new Promise((resolve, reject) => {
      // `fetch` doesn't tell how much of a body is sent.
      const request = new XMLHttpRequest()
      request.open('POST', url)
      for (const [name, value] of Object.entries(headers)) request.setRequestHeader(name, value)
      request.upload.addEventListener('progress', ({ lengthComputable, loaded, total }) => {
        if (!lengthComputable) return
        const percentage = Math.round((loaded / total) * 100)
        logger().debug('上传进度', { percentage })
        onProgress?.(percentage)
      })
      request.addEventListener('load', () => void Promise.try(readAnswer, request).then(resolve, reject))
      request.addEventListener('error', () => {
        logger().error('上传网络错误')
        reject(new Error(translate('desktop.vnext.conversation.uploads.network', {}, '网络错误，上传失败')))
      })
      request.addEventListener('abort', () => {
        logger().warn('上传已中止')
        reject(new Error(translate('desktop.vnext.conversation.uploads.aborted', {}, '上传已中止')))
      })
      request.send(form)
    })
  }
}

export const multipartFileUploader = new MultipartFileUploader()

const logger = () => getLogger('MultipartFileUploader')

function readAnswer({ status, statusText, responseText }: XMLHttpRequest): UploadedFile {
  if (status === 401 || status === 403) {
    reportRefusedSignIn(status, statusText)
    throw new Error(translate('desktop.vnext.conversation.uploads.sessionExpired', {}, '登录已过期，请重新登录'))
  }
  if (status < 200 || status > 299) {
    logger().error('上传请求失败', undefined, { status })
    const reason = `${status} ${statusText}`
    throw new Error(translate('desktop.vnext.conversation.uploads.refused', { reason }, '上传失败: {reason}'))
  }
  const answer = parseAnswer(responseText)
  if (answer.status !== 200) {
    throw new Error(answer.message || translate('desktop.vnext.conversation.uploads.failed', {}, '上传失败'))
  }
  if (!answer.data) throw unreadable(responseText)
  const [file] = answer.data.files ?? []
  if (!file) {
    throw new Error(translate('desktop.vnext.conversation.uploads.missingRecord', {}, '上传失败：未返回文件信息'))
  }
  logger().info('文件上传成功', file)
  return file
}

interface UploadAnswer {
  status?: number
  message?: string
  data?: { files?: UploadedFile[] }
}

function parseAnswer(text: string): UploadAnswer {
  try {
    return (JSON.parse(text) as UploadAnswer | null) ?? {}
  } catch (error) {
    throw unreadable(error)
  }
}

function unreadable(cause: unknown): Error {
  logger().error('解析上传响应失败', cause)
  return new Error(translate('desktop.vnext.conversation.uploads.unreadable', {}, '解析响应失败'), { cause })
}

/** The session decides what to do about it. Nobody waits: the upload has failed in any case. */
function reportRefusedSignIn(status: number, statusText: string): void {
  const response = new Response(null, { status, statusText: statusText || 'Unauthorized' })
  getHttpAuthConfig()
    .onAuthError?.(response)
    .catch((error: unknown) => logger().warn('The sign-in could not be renewed after an upload', { error }))
}
