/*
 * Turns a failed start into a message that the user can act on. The error's code, or else that of
 * a trial write into the data folder, is looked up in `OBSTACLES`; the name found there selects
 * the text in Chinese or English, which `tellWithoutWindow` then shows. When neither code is
 * listed, nothing is shown.
 */
import { tellWithoutWindow, type WindowlessNoticeOptions } from './windowless-notice.ts'
import { tryWriting } from './writable-folder.ts'

/**
 * Passed on whole to `tellWithoutWindow`, which takes its own options from it.
 */
export interface StartObstacleOptions extends WindowlessNoticeOptions {
  applicationName: string
  /** Where the application keeps the user's data. */
  folder: string
}

/**
 * Says in a sentence, in the system's language, what keeps the application from starting. Settles once the user has read
 * it. Answers false for failures that no user can put right.
 */
export async function tellStartObstacle(error: unknown, options: StartObstacleOptions): Promise<boolean> {
  const { applicationName, folder } = options
  // Without its folder nothing else works either, whatever has failed first.
  const obstacle = OBSTACLES[codeOf(error)] ?? OBSTACLES[codeOf(whyNothingIsWritten(folder))]
  // An error without a code, for instance, ends here as long as the folder can be written.
  if (!obstacle) return false
  // "zh-CN" and "zh-TW" both count as Chinese; any other language gets English.
  const texts = Intl.DateTimeFormat().resolvedOptions().locale.startsWith('zh') ? CHINESE : ENGLISH
  await tellWithoutWindow({ title: texts.title(applicationName), text: texts[obstacle](folder) }, options)
  return true
}

/**
 * Codes of the operating system come first, then the application's own. Several may share a text:
 * EDQUOT, a used-up quota, reads like a full disk.
 */
const OBSTACLES: Record<
  string,
  'diskFull' | 'notWritable' | 'noAnswer' | 'newerData' | 'noEngine' | 'onlySnap' | 'noDisplay'
> = {
  ENOSPC: 'diskFull',
  EDQUOT: 'diskFull',
  EACCES: 'notWritable',
  EPERM: 'notWritable',
  EROFS: 'notWritable',
  ENOTDIR: 'notWritable',
  EISDIR: 'notWritable',
  EIO: 'notWritable',
  INSTANCE_NOT_RESPONDING: 'noAnswer',
  DATA_IS_NEWER: 'newerData',
  ENGINE_MISSING: 'noEngine',
  ENGINE_CONFINED: 'onlySnap',
  DISPLAY_MISSING: 'noDisplay',
}

/**
 * The keys besides `title` are the values of `OBSTACLES`. Each text is called with the folder, and
 * those that don't need it ignore it.
 */
const ENGLISH = {
  title: (name: string) => `${name} can’t start`,
  diskFull: (folder: string) =>
    `The disk is full. Free some space and start again: your data is unharmed. It lies in ${folder}`,
  notWritable: (folder: string) =>
    `Nothing can be written into the folder with your data. Make it writable for you and start again: ${folder}`,
  noAnswer: () => 'It is running already but doesn’t answer. Restart the computer, or end that program first.',
  newerData: (folder: string) =>
    `A newer version has worked with your data. Install that version again: nothing has been changed in ${folder}`,
  noEngine: () =>
    'It draws its windows with a browser of this computer. Install Chromium, Google Chrome or Microsoft Edge.',
  onlySnap: () =>
    'The browser of this computer is a snap, which can’t open the folder with your data. Install Google Chrome.',
  noDisplay: () =>
    'The display that DISPLAY or WAYLAND_DISPLAY names doesn’t answer. Without them it runs without windows.',
}

/**
 * The type makes a text that is missing here, but present in English, a compile error.
 */
const CHINESE: typeof ENGLISH = {
  title: (name) => `${name} 无法启动`,
  diskFull: (folder) => `磁盘已满。请腾出一些空间后重新启动，你的数据完好无损，保存在 ${folder}`,
  notWritable: (folder) => `无法写入保存数据的文件夹。请为自己开启写入权限后重新启动：${folder}`,
  noAnswer: () => '应用已在运行，但没有响应。请先结束该程序，或重新启动电脑。',
  newerData: (folder) => `这些数据已由更新的版本使用过。请重新安装该版本，${folder} 中的内容没有任何改动。`,
  noEngine: () => '应用使用本机的浏览器显示窗口。请安装 Chromium、Google Chrome 或 Microsoft Edge。',
  onlySnap: () => '本机的浏览器是 snap 包，无法访问保存数据的文件夹。请安装 Google Chrome。',
  noDisplay: () => 'DISPLAY 或 WAYLAND_DISPLAY 指定的显示器没有响应。清除这些变量后，应用可以在无窗口模式下运行。',
}

/**
 * Hands the error back instead of throwing it, so that its code can be looked up; undefined when
 * writing works.
 */
function whyNothingIsWritten(folder: string): unknown {
  try {
    return void tryWriting(folder)
  } catch (error) {
    return error
  }
}

/**
 * Anything thrown that is no Error, or has no code, gives '', which `OBSTACLES` doesn't list.
 */
function codeOf(error: unknown): string {
  return error instanceof Error && 'code' in error ? String(error.code) : ''
}
