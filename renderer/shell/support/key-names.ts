/** Texts name the command key as a Mac does: "⌘N". Elsewhere its work is done by Control. */
export function nameKeys(text: string): string {
  return navigator.userAgent.includes('Mac OS') ? text : text.replaceAll('⌘', 'Ctrl+')
}
