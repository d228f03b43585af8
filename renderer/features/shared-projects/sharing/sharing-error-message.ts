import { codeOf, memberOf } from '../../../shell/diagnostics/thrown-values.ts'
import { translate } from '../../../shell/text/translate.ts'

/** The page itself has refused a step, or an answer of the device. The message is for the owner. */
export class SharingError extends Error {
  override readonly name = 'SharingError'

  constructor(defect: keyof typeof DEFECTS) {
    super(translate(`sharedProject.${defect}`, {}, DEFECTS[defect]))
  }
}

/** What the owner is told when a step of the sharing has failed. */
export function sharingErrorMessage(error: unknown): string {
  if (error instanceof SharingError) return error.message
  if (codeOf(error) === 'WORKSPACE_UNAVAILABLE') return folderMessage(memberOf(error, 'details'))
  return (MESSAGES[codeOf(error) ?? ''] ?? FAILED)()
}

/** The files and folders that can't be read, for which the owner may have others than these left out. */
export function unreadablePathsOf(error: unknown): string[] {
  const details = codeOf(error) === 'WORKSPACE_UNAVAILABLE' ? memberOf(error, 'details') : undefined
  const paths = memberOf(details, 'defect') === 'unreadable' ? memberOf(details, 'paths') : undefined
  return Array.isArray(paths) ? paths.map(String) : []
}

/** Names what stands in the way, so that the owner can leave it out. */
function folderMessage(details: unknown): string {
  const [defect, path] = [memberOf(details, 'defect'), memberOf(details, 'path')]
  const key = FOLDER_DEFECTS.find((one) => one === defect)
  if (key === undefined) return translate('sharedProject.sharingFolderGone')
  const paths = memberOf(details, 'paths')
  const count = Array.isArray(paths) ? paths.length : 1
  if (key === 'unreadable' && count > 1) return translate('sharedProject.sharingFolder_unreadableMany', { count })
  return translate(`sharedProject.sharingFolder_${key}`, { path: String(path) })
}

const FOLDER_DEFECTS = ['unreadable', 'too_many', 'too_large', 'name'] as const

const DEFECTS = {
  sharingStatusMismatch: '分享状态与当前项目不一致，请刷新',
  sharingPhaseUnknown: '无法识别分享状态',
  sharingDigestInvalid: '披露清单校验信息不完整',
  sharingReviewMismatch: '披露清单与当前分享操作不一致',
  sharingFilesIncomplete: '文件清单不完整',
  sharingReadFirst: '请先查看完整披露清单',
  sharingConnectionUnavailable: '协作连接暂不可用，请检查网络后重试',
  archiveReplyInvalid: '本机保留文件的校验未通过',
  historyReplyInvalid: '本机保留记录的校验未通过',
} as const

const MESSAGES: Record<string, () => string> = {
  RUNTIME_CONFLICT: () =>
    translate('sharedProject.sharingChanged', {}, '项目状态或披露内容已变化。请刷新；必要时取消准备后重新选择。'),
  RUNTIME_PRECONDITION_FAILED: () =>
    translate('sharedProject.sharingMustWait', {}, '仍有任务或外部操作等待完成或确认。处理完后再准备清单。'),
  BACKPRESSURE: () => translate('sharedProject.sharingBusy', {}, '设备正在处理上一项操作，进度会自动刷新。'),
  DEADLINE_EXCEEDED: () =>
    translate('sharedProject.sharingStillWorking', {}, '设备仍可能在处理，进度会自动刷新。请先查看记录再决定下一步。'),
  UNAVAILABLE: () => translate('sharedProject.sharingUnavailable', {}, '协作连接暂时不可用，请稍后重试。'),
  AUTHENTICATION_REJECTED: () =>
    translate('sharedProject.sharingSessionOver', {}, '会话连接已失效，请刷新状态后重试。'),
  SESSION_REJECTED: () => translate('sharedProject.sharingNotAllowed', {}, '当前账号无权管理此项目的共享。'),
  RESOURCE_NOT_FOUND: () =>
    translate('sharedProject.sharingGone', {}, '项目已不存在或当前账号无法访问，请刷新左侧项目列表。'),
  INVALID_REQUEST: () =>
    translate('sharedProject.sharingIncomplete', {}, '项目共享信息不完整，请刷新左侧项目列表后重试。'),
}

const FAILED = () => translate('sharedProject.sharingFailed', {}, '暂时无法完成项目共享操作，请刷新状态后重试。')
