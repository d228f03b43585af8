const CHINESE = {
  close: '关闭',
  closeToast: '关闭通知',
  closeBanner: '关闭状态提示',
  clearSearch: '清空搜索',
  ok: '确认',
  cancel: '取消',
  retry: '重试',
  loading: '正在加载',
  empty: '暂无数据',
  loadFailed: '加载失败',
  moreBelow: '下方还有内容',
  diagnosticId: '诊断 ID: ',
  noOptions: '暂无可选项',
  noActions: '暂无可用操作',
  running: '运行中',
  approval: '待审批',
  unread: '未读',
}

export type KitWord = keyof typeof CHINESE

/** Answers nothing for as long as there are no other words. */
export type KitWords = (name: KitWord) => string | undefined

let words: KitWords = () => undefined

/** The kit speaks Chinese by itself. From now on it has these words. */
export function configureKitWords(newWords: KitWords): void {
  words = newWords
}

/** What the kit says when its caller says nothing. */
export function kitWord(name: KitWord): string {
  return words(name) || CHINESE[name]
}
