import { createApp } from 'vue'
import { useThemeMode } from '../../../shell/kit/theme-mode.ts'
import { restoreInterfaceLocale } from '../../../shell/text/i18n.ts'
import type { HearMarks } from './overlay-marks.ts'
import QuillsteadComputerUseDesktopOverlay from './QuillsteadComputerUseDesktopOverlay.vue'

/** Makes a page of nothing but the marks, through which everything else is seen. */
export async function startOverlayPage(hear: HearMarks): Promise<void> {
  for (const { style } of [document.documentElement, document.body]) style.background = 'transparent'
  useThemeMode({ preference: 'system' })
  await restoreInterfaceLocale()
  createApp(QuillsteadComputerUseDesktopOverlay, { hear }).mount('#app')
}
