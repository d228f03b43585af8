const CHINESE = {
  cancelled: '操作已取消。',
  timeout: '{label}超时，请稍后重试。',
  networkTimeout: '{label}超时，请检查网络连接后重试。',
  proxy: '无法连接到系统代理，请检查代理软件是否已启动，或关闭系统代理后重试。',
  offline: '网络连接已中断，请在恢复连接后重试。',
  unreachable: '{label}暂时无法连接服务，请稍后重试。',
  interrupted: '连接暂时不可用，请稍后重试。',
  taskNotStarted: '任务暂时无法启动，请稍后重新发送。',
  server: '服务暂时异常，请稍后重试。',
  auth: '登录已过期，请重新登录。',
  permission: '无权执行该操作。',
  notFound: '目标不存在或已被删除。',
  folderGone: '文件夹已不存在。',
  conflict: '当前状态已变化，请刷新后重试。',
  validation: '输入内容不符合要求。',
  outsideWorkspace: '路径不在此工作区内。',
  tooLarge: '文件过大，无法在此打开。',
  refused: '无法在此执行该操作。',
  rateLimit: '操作过于频繁，请稍后重试。',
  unknown: '操作失败，请重试。',
}

export type FailureName = keyof typeof CHINESE

/** Answers nothing to readers of Chinese. */
export type FailureWords = (name: FailureName) => string | undefined

let words: FailureWords = () => undefined

/** This room words failures in Chinese. For everybody else the page has other words. */
export function configureFailureWords(newWords: FailureWords): void {
  words = newWords
}

/** `label` names what was tried, in Chinese. */
export function wordFailure(name: FailureName, label = ''): string {
  return words(name) ?? CHINESE[name].replace('{label}', label)
}
