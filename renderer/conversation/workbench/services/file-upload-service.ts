import { codeOf } from '../../../shell/diagnostics/thrown-values.ts'
import { ApiError } from '../../../shell/http/api-error.ts'
import { BaseApiService } from '../../../shell/http/api-service.ts'
import { translate } from '../../../shell/text/translate.ts'
import type { UploadedFile } from './multipart-file-uploader.ts'

/** Nobody knows whether the file has arrived. Another try with the same operation can't store it twice. */
export class UploadOutcomeUnconfirmed extends Error {
  override readonly name = 'UploadOutcomeUnconfirmed'
  readonly operationId: string

  constructor(operationId: string, cause?: unknown) {
    const text = '上传结果尚未确认，重试将恢复同一次上传'
    super(translate('desktop.vnext.conversation.uploads.unconfirmed', {}, text), { cause })
    this.operationId = operationId
  }
}

/** The file is stored, but the service couldn't make its content ready for use. */
export class UploadPreparationFailed extends Error {
  override readonly name = 'UploadPreparationFailed'
  readonly operationId: string

  constructor(operationId: string) {
    const text = '原文件已保存，但内容准备失败；请检查上传状态'
    super(translate('desktop.vnext.conversation.uploads.preparationFailed', {}, text))
    this.operationId = operationId
  }
}

interface UploadReply {
  file: UploadedFile
  preparation: 'ready' | 'failed'
}

/** Uploads that can be taken up again after a failure. */
export class FileUploadService extends BaseApiService {
  constructor() {
    super('/v1/file-uploads')
  }

  /** Whoever tries again hands over the operation of the failure. */
  async upload(file: Blob, operationId: string = crypto.randomUUID(), signal?: AbortSignal): Promise<UploadedFile> {
    const fields = { operation_id: operationId }
    const reply = (await this.uploadFile(this.baseEndpoint, file, fields, { signal }).catch((error: unknown) => {
      throw isUnanswered(error) ? new UploadOutcomeUnconfirmed(operationId, error) : error
    })) as UploadReply
    if (reply.preparation === 'failed') throw new UploadPreparationFailed(operationId)
    return reply.file
  }
}

export const fileUploadService = new FileUploadService()

/** Also when something between here and the service has answered in its place. */
function isUnanswered(error: unknown): boolean {
  if (codeOf(error) === 'AUTH_REFRESH_UNAVAILABLE') return true
  return error instanceof ApiError && [0, 408, 502, 503, 504].includes(error.status)
}
