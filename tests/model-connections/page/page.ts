import { createApp } from 'vue'
import { scriptedCatalog } from '../../../renderer/model-connections/scripted-models.fixture.ts'
import { showByAddress } from '../../kit-gallery/page/show-by-address.ts'
import PickerInUse from './PickerInUse.vue'
import PickerStates from './PickerStates.vue'
import { manyRows, sampleRows } from './samples.ts'
import { playSettings } from './settings.ts'

// ?theme=night shows another theme, ?lang=zh Chinese, ?still all states at once, ?many 20 providers of 400 models,
// ?section=models the settings, and ?settings lets the user open them.
await showByAddress((query) => {
  if (query.has('section') || query.has('settings')) return playSettings(query)
  if (query.has('still')) return createApp(PickerStates)
  const catalog = scriptedCatalog({ cloud: [], rows: query.has('many') ? manyRows(20, 400) : sampleRows() })
  // For measurements.
  Object.assign(window, { catalog })
  return createApp(PickerInUse, { catalog })
})
