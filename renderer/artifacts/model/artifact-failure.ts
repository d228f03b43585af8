/*
 * Gives each failure a name that leads to both a text for the user and a code for the program. The
 * names are the keys of the table `CHINESE`, so a new failure begins with an entry there, and the
 * type follows by itself. Throwing an `ArtifactFailure` translates at once, while
 * `artifactFailureText` gives the same text without an error.
 */
import { translate, type TextParams } from '../../shell/text/translate.ts'

/** Something is wrong with an artifact, or with what was asked of it. The message is for the user. */
export class ArtifactFailure extends Error {
  override readonly name = 'ArtifactFailure'
  readonly code: string

  /**
   * What is left after `code` and `cause` are taken out goes to the text as its parameters:
   * `downloadRefused` with a `status` of 404 passes on just that status.
   */
  constructor(failure: ArtifactFailureName, { code, cause, ...params }: ArtifactFailureDetails = {}) {
    // The message is translated here and then fixed, so a later change of language doesn't reach
    // an error that already exists.
    super(artifactFailureText(failure, params), { cause })
    // Without a code of its own, `saveFailed` gets "artifact.saveFailed".
    this.code = code ?? `artifact.${failure}`
  }
}

/**
 * `code` and `cause` never reach the text, so no placeholder may bear either name.
 */
interface ArtifactFailureDetails extends TextParams {
  code?: string
  cause?: unknown
}

export function artifactFailureText(failure: ArtifactFailureName, params?: TextParams): string {
  return translate(`desktop.shared.artifacts.failure.${failure}`, params, CHINESE[failure])
}

/**
 * Taken from the table, so a name without a text doesn't compile.
 */
export type ArtifactFailureName = keyof typeof CHINESE

/**
 * The keys are more than local names: renaming one also changes its translation key and its
 * default code. Words in braces, such as {document}, must match the parameters that callers pass.
 */
const CHINESE = {
  noConversation: 'Runtime 文件缺少来源会话授权',
  runtimeByPath: 'Runtime 产出物必须通过产出物 ID 读取，不能作为本地路径打开',
  contentUnauthorized: '文件缺少会话授权',
  otherConversation: 'Artifact 与当前会话的授权关系已失效',
  versionChanged: '文件版本已变化，请重新选择文件',
  presentationUpdated: 'PPT 版本已更新，请重新打开预览',
  noExportFolder: '未选择 Artifact 导出目录',
  noBaseline: '缺少文件修订基线，请重新载入后再编辑',

  noContent: '产出物缺少当前版本内容引用',
  noFileContent: '文件缺少内容引用',
  notJson: '{document}不是有效的 UTF-8 JSON',
  noteNotText: '笔记产出物不是有效的 UTF-8 文本',
  noteMalformed: '笔记产出物文档结构无效',
  noteNotReadable: '笔记产出物不是可预览的文本文档',
  imageMissing: '图片产出物不包含可查看的图片',
  videoMissing: '视频产出物不包含可播放的视频',
  mediaLength: '媒体 Artifact 内容长度与不可变引用不一致',

  presentationNotDrawn: 'PPT 原版式预览暂不可用，请重试或下载原文件',
  presentationEmpty: '当前 PPT 产出物不包含可预览的页面或原生 PPTX 引用',
  presentationUnbound: 'PPT 缺少不可变版本或依赖引用',
  previewMismatch: 'PPT 预览来源不一致',
  pageIndex: 'PPT 页面索引无效',
  contentLength: 'PPT 内容长度不符',
  contentDigest: 'PPT 内容校验失败',
  playbackFrame: 'PPT 播放帧无效',
  engineUnreadable: '无法读取 PPT 播放组件',
  engineLength: 'PPT 播放组件长度不符',
  engineDigest: 'PPT 播放组件校验失败',
  playbackInputLimit: '此文稿超过当前浏览器播放输入上限',
  playbackClosed: 'PPT 播放已关闭',
  playbackBusy: 'PPT 播放操作尚未完成',
  playbackMismatch: 'PPT 播放响应不匹配',
  playbackFailed: 'PPT 播放计算失败',
  playbackTimeout: 'PPT 播放计算超时',
  playbackCrashed: 'PPT 播放组件运行失败',
  playbackTransfer: 'PPT 播放数据传输失败',
  playbackCanceled: 'PPT 播放已取消',
  playbackPageTooLarge: '此页内容过多，无法播放',
  playbackUnknownKind: '当前版本无法播放此类文稿',
  slidespecPages: 'SlideSpec 版本或页面结构无效',
  slidespecNativePages: 'SlideSpec 原生页面结构无效',
  slidespecSlots: 'SlideSpec 原生槽位结构无效',
  slidespecMismatch: 'PPT 清单、SlideSpec 与质量报告不一致',
  qualityMalformed: 'PPT 质量报告结构无效',
  deliveryMismatch: 'PPT 清单、页面文档与最终文件预览证明不一致',

  fileChanged: '文件版本已变化',
  accessRevoked: '文件访问权限已失效',
  notEditable: '当前文件不支持编辑',
  editingEnded: '当前文件不支持继续编辑',
  saveFailed: '文件保存失败，请稍后重试。',
  diskFull: '磁盘已满。',
  notWritable: '你没有修改此文件的权限。',
  changedBeforeSave: '文件已更新，当前草稿已保留。',
  changedAfterSave: '保存后的文件已被其他操作更新，当前草稿已保留。',
  otherFileSaved: '文件编辑来源已变化',
  editBaselineChanged: '文件编辑基线已变化，请重新载入后再编辑',
  noEditContext: '文件缺少可用的编辑上下文',
  editBaseMismatch: '文件身份或内容已变化，请核对最新版本后再保存。',
  changedDuringSave: '文件在保存期间已发生变化，当前草稿未覆盖权威版本。',
  noSavedVersion: '文件编辑事务没有返回已提交的文件版本',

  noLocalCopy: '当前文件没有本地工作副本',
  noArtifactActions: '当前文件没有 Artifact 操作',
  nothingToDownload: '产出物缺少可下载的内容',
  downloadRefused: '产出物下载失败（{status}）',

  shareKind: '当前只支持分享生成的笔记和 PPT',
  shareVersion: '当前成果缺少可发布的 Runtime 版本标识',
  shareNotLocal: '当前成果尚未接入云端源发布，请先将成果保存为本地文件',
  shareNoPath: '当前成果缺少可发布的本地文件路径',
  shareNoSession: '创建产物发布会话失败',
  shareNotCommitted: '提交产物发布会话失败',
  shareNoLink: '创建产物分享链接失败',
  sharePublishedOnly: '成果已发布，但分享链接创建失败',
  shareFileChanged: '文件在上传期间已变化，请重新分享',

  loadFailed: '产出物加载失败',
  resolverMissing: '产出物读取服务尚未就绪，请重新打开',
  otherArtifact: '产出物与当前会话不匹配，请重新打开',
}
