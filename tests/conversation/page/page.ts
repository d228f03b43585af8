import { computed, ref } from 'vue'
import type { PreviewScene } from '../../../renderer/conversation/workbench/state/preview/preview-source.ts'
import type { OtherWay } from '../../../renderer/agent-runtime/session/turn-recall.ts'
import { idOf } from '../../../renderer/conversation/catalog/catalog.fixture.ts'
import { playCases } from '../../case-showcase/page/sample-cases.ts'
import { showByAddress } from '../../kit-gallery/page/show-by-address.ts'
import { drawnFrames } from '../../timeline/page/frames.ts'
import { drawnConversation } from './drawn-conversation.ts'
import { lengthen } from './sample-length.ts'
import { sampleDeliveries, sampleOpenActions } from './sample-deliveries.ts'
import { sampleGoal } from './sample-goal.ts'
import { sampleQuestions } from './sample-questions.ts'
import { prepareScreen } from './sample-screen.ts'
import { sampleSteps } from './sample-steps.ts'
import { playTemplates } from './sample-templates.ts'
import { sampleWeb } from './sample-web.ts'

// Shows the screen of a conversation without an agent. ?theme=night shows another theme, ?lang=zh Chinese, ?new the
// beginning of a conversation, with ?growth=fresh or failing for what the agent has learned, ?rail the navigation
// narrow, ?drawn=1 the conversation of the pictures, ?goal=1 what the agent pursues in it, ?ask=one,words the questions
// at its end, which `ask()` changes later. All other keys choose the scene, see
// renderer/conversation/workbench/state/preview/scenes.ts. ?steps=1 shows steps of the agent, see sample-steps.ts, with
// ?unfolded what came of each. ?deliveries shows what the agent hands over, and ?templates (or ?templates=none) a
// message that asks for a presentation, ?branched where the conversation has also gone on, and ?web a picture of the
// web and a question about a page. ?times=2500 repeats the conversation of the pictures so often, and `grow()` writes
// on in its last answer.
await showByAddress(async (query) => {
  const isChinese = query.get('lang') === 'zh'
  const questionNames = ref(query.get('ask') ?? '')
  const times = Number(query.get('times') ?? 1)
  const long = times > 1 ? lengthen(drawnConversation(isChinese), times) : undefined
  Object.assign(window, { ask: (names: string) => (questionNames.value = names), grow: long?.grow, drawnFrames })

  const screen = await prepareScreen({
    isChinese,
    isRail: query.has('rail'),
    isNew: query.has('new'),
    isFirst: query.has('first'),
    query: Object.fromEntries(query),
    sceneOf: (sample, asked) => (asked['drawn'] === '1' ? drawnScene(sample, asked) : sample),
  })
  if (query.has('unfolded')) screen.onUnmount(unfoldSteps())
  if (query.has('new')) playCases('', isChinese)
  if (query.has('templates')) playTemplates(isChinese, query.get('templates') === 'none')
  rememberWebsites(['nordlund.example', 'slate-guide.example'])
  return screen

  function drawnScene(sample: PreviewScene, asked: Readonly<Record<string, unknown>>): PreviewScene {
    const withApproval = asked['approval_preview'] === '1'
    const steps = query.get('steps')
    const drawn = query.has('deliveries')
      ? sampleDeliveries(isChinese)
      : steps
        ? sampleSteps(isChinese, steps)
        : query.has('web')
          ? sampleWeb(isChinese)
          : drawnConversation(isChinese, { withApproval })
    const entries = computed(
      () => long?.entries.value ?? [...drawn, ...sampleQuestions(isChinese, questionNames.value)],
    )
    return {
      ...sample,
      get entries() {
        return entries.value
      },
      ...(asked['goal'] === '1' && { goal: sampleGoal(isChinese) }),
      ...(query.has('branched') && { otherWays: [sampleWay(isChinese)] }),
      artifactOpenActions: sampleOpenActions,
      composerOperation: 'streaming',
      draft: '',
      attachments: [],
    }
  }
})

function sampleWay(isChinese: boolean): OtherWay {
  const text = isChinese ? '问一下 Hale & Sons 脚手架要多少钱。' : 'Ask Hale & Sons what the scaffolding would cost.'
  return { branchId: 'other', afterMessageId: 'request', text, messageCount: 2 }
}

/** Where the agent's browser was for this conversation. */
function rememberWebsites(hosts: string[]) {
  const websites = hosts.map((host, age) => {
    return { kind: 'website', sessionKey: idOf(1), url: `https://${host}/`, lastUsedAt: -age }
  })
  localStorage.setItem('quillstead.browser.recent-surfaces.v1', JSON.stringify(websites))
}

/** Presses each step once, as soon as it is there. Answers how to stop. */
function unfoldSteps(): () => void {
  const pressed = new WeakSet()
  const observer = new MutationObserver(() => {
    const folded = ".conversation-timeline .step-line > button[aria-expanded='false']"
    for (const step of document.querySelectorAll<HTMLElement>(folded)) {
      if (!pressed.has(step)) step.click()
      pressed.add(step)
    }
  })
  observer.observe(document.body, { childList: true, subtree: true })
  return () => observer.disconnect()
}
