/** What panels say, in the language of the page. */
export type PanelTexts = typeof ENGLISH

/**
 * Reads the language at each call, so a panel drawn later follows a change of it. `zh`, `zh-CN`
 * and `zh-Hant` all give Chinese; a page that names no language gets English.
 */
export function panelTexts(): PanelTexts {
  return document.documentElement.lang.startsWith('zh') ? CHINESE : ENGLISH
}

/**
 * The type of the texts is derived from this object, so a key added here must be added to the
 * Chinese ones too. The hyphenated keys are the problem codes by which the path panel looks up its
 * message.
 */
const ENGLISH = {
  copy: 'Copy',
  copied: 'Copied',
  notCopied: 'Could not be copied',
  close: 'Close',
  showAgain: 'Show again',

  folder: 'Folder',
  parentFolder: 'Parent folder',
  fileName: 'File name',
  name: 'Name',
  emptyFolder: 'Empty folder',
  saveAs: 'Save as',
  chooseFolders: 'Choose folders',
  chooseFolder: 'Choose a folder',
  save: 'Save',
  choose: 'Choose',
  cancel: 'Cancel',
  ok: 'OK',
  signInTo: 'Sign in to',
  userName: 'Name',
  password: 'Password',
  'closed-folder': 'This folder cannot be opened',
  'no-name': 'Type a name for the file',
  'existing-file': 'This file exists already. Save again to replace it.',
}

const CHINESE: PanelTexts = {
  copy: '复制',
  copied: '已复制',
  notCopied: '无法复制',
  close: '关闭',
  showAgain: '再次显示',

  folder: '文件夹',
  parentFolder: '上级文件夹',
  fileName: '文件名',
  name: '名称',
  emptyFolder: '空文件夹',
  saveAs: '另存为',
  chooseFolders: '选择文件夹',
  chooseFolder: '选择一个文件夹',
  save: '保存',
  choose: '选择',
  cancel: '取消',
  ok: '确定',
  signInTo: '登录',
  userName: '用户名',
  password: '密码',
  'closed-folder': '无法打开此文件夹',
  'no-name': '请输入文件名',
  'existing-file': '文件已存在。再次点击“保存”即可替换。',
}
