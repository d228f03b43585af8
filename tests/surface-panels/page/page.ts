/*
 * Turns the address into a list of sample panels and mounts the panel page with them. The
 * terminal, skill and computer samples answer in place of the desktop shell, and are set up before
 * the samples are made. A test can later replace the last sample's activity through window.panels.
 */
import { createPinia } from 'pinia'
import { createApp, shallowReactive } from 'vue'
import { clientFeedback } from '../../../renderer/shell/feedback/client-feedback.ts'
import { desktopFeedbackHost } from '../../../renderer/shell/frame/desktop-feedback.ts'
import { installKitTexts } from '../../../renderer/shell/support/kit-texts.ts'
import type { PanelPageControls } from '../page-controls.ts'
import { computerAnswers } from '../../computer-use/page/sample-computer.ts'
import { signInSample } from '../../kit-gallery/page/sample-sign-in.ts'
import { showByAddress } from '../../kit-gallery/page/show-by-address.ts'
import { allowComputer } from './allow-computer.ts'
import { longActivity } from './long-activity.ts'
import PanelPage from './PanelPage.vue'
import { SAMPLE_KINDS, type SampleKind, samplePanel } from './samples.ts'
import { skillAnswers } from './sample-skill.ts'
import { playTerminals } from './sample-terminals.ts'

// Shows panels with samples, ?panel=diff one of them. ?state=empty shows another state, see samples.ts, ?theme=night
// another theme, ?lang=zh Chinese.
await showByAddress((query) => {
  const isChinese = query.get('lang') === 'zh'
  installKitTexts()
  clientFeedback.configure(true, desktopFeedbackHost)

  const state = query.get('state') ?? ''
  playTerminals(state, {
    ...skillAnswers(state, isChinese),
    ...allowComputer(),
    ...computerAnswers(state === 'empty' ? 'waiting' : 'ready', isChinese),
  })
  const panel = query.get('panel')
  // The cast checks nothing: the name goes to samplePanel as it stands in the address. An empty
  // ?panel= counts as absent and shows all kinds.
  const kinds = panel ? [panel as SampleKind] : SAMPLE_KINDS
  // Shallow, so that a new activity redraws the panel while the entries inside stay plain objects
  // and keep their identity.
  const samples = kinds.map((kind) => shallowReactive(samplePanel(kind, state, isChinese)))
  const growAnswer: PanelPageControls['growAnswer'] = (step, calls, resultSize) => {
    // Reaches the last sample, so the sub-agent's panel must be the only one or the last.
    Object.assign(samples.at(-1)!, { activity: longActivity(step, calls, resultSize) })
  }
  // The panel adds the rest.
  window.panels = { growAnswer } as PanelPageControls
  const app = createApp(PanelPage, { samples }).use(createPinia())
  signInSample()
  return app
})
