import { createApp } from 'vue'
import { scriptedCatalog } from '../../../renderer/model-connections/scripted-models.fixture.ts'
import '../../../renderer/shell/kit/base.css'
import { useThemeMode } from '../../../renderer/shell/kit/theme-mode.ts'
import { isThemeName } from '../../../renderer/shell/kit/themes.ts'
import { setInterfaceLocale } from '../../../renderer/shell/text/i18n.ts'
import PickerInUse from './PickerInUse.vue'
import PickerStates from './PickerStates.vue'
import { manyRows, sampleRows } from './samples.ts'
import { showSettings } from './settings.ts'

// ?theme=night shows another theme, ?lang=zh Chinese, ?still all states at once, ?many 20 providers of 400 models,
// ?section=models the settings, and ?settings lets the user open them.
const query = new URLSearchParams(location.search)
const theme = query.get('theme')
useThemeMode({ preference: isThemeName(theme) ? theme : 'paper' })
await setInterfaceLocale(query.get('lang') === 'zh' ? 'zh-CN' : 'en-US')

if (query.has('section') || query.has('settings')) {
  showSettings(query)
} else if (query.has('still')) {
  createApp(PickerStates).mount('#app')
} else {
  const catalog = scriptedCatalog({ cloud: [], rows: query.has('many') ? manyRows(20, 400) : sampleRows() })
  // For measurements.
  Object.assign(window, { catalog })
  createApp(PickerInUse, { catalog }).mount('#app')
}
