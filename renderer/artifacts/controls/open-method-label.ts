import type { LocalOpenMethod } from '@quillstead/types/workspace-files'
import { translate } from '../../shell/text/translate.ts'

/** What an application is called. The shell names the system's choice in one language only. */
export function openMethodLabel({ id, label }: LocalOpenMethod): string {
  if (id !== 'default') return label
  const application = /（(.+)）$/.exec(label)?.[1]
  return [translate('desktop.shared.artifacts.preview.systemDefaultApp'), application].filter(Boolean).join(' · ')
}
