/*
 * Turns a defect key into an `Error` with text for the user, looked up as
 * `sharedProject.connection_` plus the key, so `lost` becomes `sharedProject.connection_lost`.
 */
import { translate } from '../../../shell/text/translate.ts'

/** Why the page can't use its connection to shared projects, or a part of it. */
export type ConnectionDefect = keyof typeof TEXTS

export function connectionError(defect: ConnectionDefect, options?: ErrorOptions): Error {
  return new Error(translate(`sharedProject.connection_${defect}`, {}, TEXTS[defect]), options)
}

/**
 * The keys make up `ConnectionDefect` and the end of each translation key, so renaming one changes
 * both its callers and its lookup.
 */
const TEXTS = {
  loginChanged: '登录状态已改变，请重新连接项目',
  loginOver: '登录会话已结束',
  loginReplaced: '登录会话已改变',
  notReady: '项目连接尚未就绪',
  lost: '项目连接已失效',
  lostForAll: '项目连接已失效，请重新连接',
  accessLost: '项目权限或连接已失效',
  closed: '项目连接已关闭',
  unavailable: '项目连接暂不可用',
  released: '项目已关闭',
  cancelled: '已取消打开项目',
  tooMany: '同时打开的项目过多，请先关闭一个项目',
  notShared: '此连接只接受共享项目',
  bindingInvalid: '共享项目绑定不完整或已改变',
  bindingChanged: '项目共享范围已改变，请刷新后重新连接',
  replicasInvalid: '本机副本状态无效',
  editorUnavailable: '本机编辑目录入口不可用',
  laneClosed: '项目通道已关闭',
  laneBusy: '项目通道已有读取者',
  recordSize: '项目数据帧大小无效',
  recordInvalid: '项目通道返回了无效数据',
} as const
