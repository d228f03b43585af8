import { createApp, shallowReactive } from 'vue'
import { showByAddress } from '../../kit-gallery/page/show-by-address.ts'
import type { TimelinePageControls } from '../page-controls.ts'
import { changesOf } from './changes.ts'
import { drawnFrames, frameWork } from './frames.ts'
import { messages, steps } from './samples.ts'
import TimelinePage from './TimelinePage.vue'

// ?theme=night shows another theme, ?lang=zh Chinese, ?count=10000 that many messages.
await showByAddress((query) => {
  const entries = messages(0, Number(query.get('count') ?? 60))
  const controls: TimelinePageControls = {
    props: shallowReactive({
      conversationId: 'roof',
      entries,
      hasOlder: false,
      loading: false,
      loadingOlder: false,
    }),
    olderRequests: 0,
    messages,
    steps,
    changes: {},
    drawnFrames,
    frameWork,
  }
  controls.changes = changesOf(controls)
  window.timeline = controls
  return createApp(TimelinePage, { controls })
})
