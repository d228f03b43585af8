// Checked by the type check alone: a key that no catalog holds must not pass.
import type { MessageGroup, MessageKey } from './message-keys.ts'

declare const theme: 'paper' | 'night'

export const keys: MessageKey[] = [
  'desktop.shared.common.cancel',
  'taskHub.report.types.wrong_link',
  'desktop.taskHub.report.types.wrong_link',
  'desktop.skillMarket.plugin.catalog.codexCli.features.official-auth.name',
  `desktop.settings.general.theme.${theme}`,
  // @ts-expect-error a slip of the pen
  'desktop.shared.common.cancle',
  // @ts-expect-error a group of texts
  'desktop.shared.common',
]

export const groups: MessageGroup[] = [
  'desktop.taskHub.report.types',
  // @ts-expect-error a text
  'desktop.shared.common.cancel',
]
