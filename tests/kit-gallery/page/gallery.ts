import { createApp } from 'vue'
import { installKitTexts } from '../../../renderer/shell/support/kit-texts.ts'
import Gallery from './Gallery.vue'
import { showByAddress } from './show-by-address.ts'

// ?theme=night shows another theme, ?lang=zh the Chinese samples, ?still everything that floats at once.
await showByAddress((query) => {
  installKitTexts()
  return createApp(Gallery, { chinese: query.get('lang') === 'zh', still: query.has('still') })
})
