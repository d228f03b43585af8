export async function copyTextToClipboard(text: string): Promise<void> {
  // Pages that don't come from a safe origin have no clipboard.
  const clipboard = navigator.clipboard as Clipboard | undefined
  if (!clipboard?.writeText) throw new Error('当前环境不支持复制到剪贴板')
  await clipboard.writeText(text)
}
