import { beforeEach, expect, test, vi } from 'vitest'
import { API, installApi, reply, signIn } from '../../../shell/http/http.fixture.ts'
import { fileUploadService, UploadOutcomeUnconfirmed } from './file-upload-service.ts'
import { multipartFileUploader } from './multipart-file-uploader.ts'

interface Answer {
  status?: number
  statusText?: string
  body?: unknown
  event?: 'load' | 'error' | 'abort'
}

/** Lets each request end with the next of the answers. */
function scriptRequests(...answers: Answer[]) {
  const seen: { url: string; headers: Record<string, string>; form: FormData }[] = []
  class ScriptedRequest extends EventTarget {
    readonly upload = new EventTarget()
    status = 0
    statusText = ''
    responseText = ''
    #url = ''
    readonly #headers: Record<string, string> = {}

    open(_method: string, url: string) {
      this.#url = url
    }

    setRequestHeader(name: string, value: string) {
      this.#headers[name] = value
    }

    send(form: FormData) {
      seen.push({ url: this.#url, headers: this.#headers, form })
      const { status = 200, statusText = '', body, event = 'load' } = answers.shift()!
      const responseText = typeof body === 'string' ? body : JSON.stringify(body)
      Object.assign(this, { status, statusText, responseText })
      for (const progress of [{ loaded: 5 }, { lengthComputable: true, loaded: 1, total: 3 }]) {
        this.upload.dispatchEvent(Object.assign(new Event('progress'), progress))
      }
      this.dispatchEvent(new Event(event))
    }
  }
  vi.stubEnv('QUILLSTEAD_API_ORIGIN', API)
  vi.stubGlobal('XMLHttpRequest', ScriptedRequest)
  return seen
}

beforeEach(() => {
  for (const level of ['info', 'warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
})

const file = new File(['text'], 'notes.txt')
const stored = { status: 200, data: { files: [{ file_id: 'f-1' }] } }

test('uploads a file as a form, and tells how far it is', async () => {
  const tokens = signIn()
  const seen = scriptRequests({ body: stored }, { body: stored })
  const onProgress = vi.fn()
  await expect(multipartFileUploader.uploadFile(file, { onProgress })).resolves.toEqual({ file_id: 'f-1' })
  expect(onProgress.mock.calls).toEqual([[33]])
  expect(seen[0]).toMatchObject({ url: `${API}/api/v1/upload/files`, headers: { Authorization: 'Bearer access-1' } })
  expect([...seen[0]!.form.keys()]).toEqual(['files', 'folder', 'runtime_ingress'])
  tokens.access = ''
  await multipartFileUploader.uploadFile(file)
  expect(seen[1]!.headers).toEqual({})
})

test.for<[string, Answer]>([
  ['no room', { body: { status: 500, message: 'no room' } }],
  ['上传失败', { body: { status: 500 } }],
  ['上传失败：未返回文件信息', { body: { status: 200, data: { files: [] } } }],
  ['解析响应失败', { body: { status: 200 } }],
  ['解析响应失败', { body: '<html>' }],
  ['上传失败: 500 Broken', { status: 500, statusText: 'Broken' }],
  ['网络错误，上传失败', { event: 'error' }],
  ['上传已中止', { event: 'abort' }],
])('fails with %s', async ([message, answer]) => {
  const seen = scriptRequests({ body: stored }, answer)
  const failure = await multipartFileUploader.uploadFiles([file, file, file]).catch((error: unknown) => error)
  expect(failure).toMatchObject({ message })
  expect(seen).toHaveLength(2)
})

test('leaves a refused sign-in to the session, and waits for nothing', async () => {
  const onAuthError = vi.fn(() => Promise.reject(new Error('offline')))
  signIn(onAuthError)
  scriptRequests({ status: 403 })
  await expect(multipartFileUploader.uploadFile(file)).rejects.toThrow('登录已过期，请重新登录')
  expect(onAuthError.mock.calls).toMatchObject([[{ status: 403, statusText: 'Unauthorized' }]])
})

test('an upload without an answer can be taken up again', async () => {
  let answer = () => reply({}, 504)
  const seen = installApi(() => answer())
  const failure = await fileUploadService.upload(file).catch((error: unknown) => error)
  expect(failure).toBeInstanceOf(UploadOutcomeUnconfirmed)
  const { operationId } = failure as UploadOutcomeUnconfirmed
  answer = () => reply({ file: { file_id: 'f-1' }, preparation: 'ready' })
  await expect(fileUploadService.upload(file, operationId)).resolves.toEqual({ file_id: 'f-1' })
  expect(seen.map(({ init }) => (init.body as FormData).get('operation_id'))).toEqual([operationId, operationId])

  answer = () => reply({ file: { file_id: 'f-1' }, preparation: 'failed' })
  await expect(fileUploadService.upload(file, operationId)).rejects.toMatchObject({
    name: 'UploadPreparationFailed',
    operationId,
  })
  answer = () => reply({ message: 'too large' }, 413)
  await expect(fileUploadService.upload(file)).rejects.toMatchObject({ name: 'ApiError', status: 413 })
})
