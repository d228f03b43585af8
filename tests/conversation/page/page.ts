import type { FileEntry } from '@quillstead/types/file-reference'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { createPinia } from 'pinia'
import { computed, createApp, ref } from 'vue'
import { createMemoryHistory, createRouter } from 'vue-router'
import ConversationWorkbenchRoute from '../../../renderer/conversation/workbench/route/ConversationWorkbenchRoute.vue'
import {
  type ConversationWorkbenchPreviewSource,
  PREVIEW_SOURCE,
} from '../../../renderer/conversation/workbench/state/preview/preview-source.ts'
import { createSamplePreviewSource } from '../../../renderer/conversation/workbench/state/preview/scenes.ts'
import { idOf } from '../../../renderer/conversation/catalog/catalog.fixture.ts'
import '../../../renderer/shell/kit/base.css'
import { clientFeedback } from '../../../renderer/shell/feedback/client-feedback.ts'
import { desktopFeedbackHost } from '../../../renderer/shell/frame/desktop-feedback.ts'
import { useThemeMode } from '../../../renderer/shell/kit/theme-mode.ts'
import { isThemeName } from '../../../renderer/shell/kit/themes.ts'
import { useAuthStore } from '../../../renderer/shell/session/auth-store.ts'
import { installKitTexts } from '../../../renderer/shell/support/kit-texts.ts'
import { setInterfaceLocale } from '../../../renderer/shell/text/i18n.ts'
import { translate } from '../../../renderer/shell/text/translate.ts'
import { scriptedCatalog } from '../../../renderer/model-connections/scripted-models.fixture.ts'
import { CONVERSATION, scriptFilePort, WORKSPACE } from '../../../renderer/workspace-files/file-port.fixture.ts'
import { sampleFiles } from '../../file-panel/page/samples.ts'
import { sampleRows } from '../../model-connections/page/samples.ts'
import { sampleLists } from '../../sidebar/page/samples.ts'
import { playShell } from '../../sidebar/page/scripted-shell.ts'
import { drawnConversation } from './drawn-conversation.ts'
import { sampleDeliveries, sampleOpenActions } from './sample-deliveries.ts'
import { sampleSteps } from './sample-steps.ts'
import { playTemplates } from './sample-templates.ts'
import { sampleGoal } from './sample-goal.ts'
import { sampleQuestions } from './sample-questions.ts'
import Scene from './Scene.vue'

// Shows the screen of a conversation without an agent. ?theme=night shows another theme, ?lang=zh Chinese, ?new the
// beginning of a conversation, ?rail the navigation narrow, ?drawn=1 the conversation of the pictures, ?goal=1
// what the agent pursues in it, ?ask=one,words the questions at its end, which `ask()` changes later. All
// other keys choose the scene, see renderer/conversation/workbench/state/preview/scenes.ts. ?steps=1 shows steps of the
// agent, see sample-steps.ts, with ?unfolded what came of each. ?deliveries shows what the agent hands over, and
// ?templates (or ?templates=none) a message that asks for a presentation.
const query = new URLSearchParams(location.search)
const theme = query.get('theme')
useThemeMode({ preference: isThemeName(theme) ? theme : 'paper' })
const isChinese = query.get('lang') === 'zh'
await setInterfaceLocale(isChinese ? 'zh-CN' : 'en-US')
installKitTexts()
const lists = sampleLists(isChinese).drawn!
playShell(lists)
answerWorkspaces(lists.workspaces[0]!)
clientFeedback.configure(true, desktopFeedbackHost)

const catalog = scriptedCatalog({ cloud: [], rows: sampleRows() })
const { models } = await catalog.load()
const modelSelection = models[0]!.selection

const files = scriptFilePort(ownFiles()).port

const questionNames = ref(query.get('ask') ?? '')
Object.assign(window, { ask: (names: string) => (questionNames.value = names) })

const samples = createSamplePreviewSource(translate)
const source: ConversationWorkbenchPreviewSource = {
  sceneOf(asked, options) {
    const sample = samples.sceneOf(asked, options)
    const creation = {
      ...sample.creation,
      workspaces: lists.workspaces.map(({ kind, ...workspace }) => ({ ...workspace, removable: kind !== 'default' })),
      workspaceId: lists.workspaces[0]!.id,
      model: modelSelection.modelId,
      modelSelection,
    }
    if (asked['drawn'] !== '1') return { ...sample, creation }
    const withApproval = asked['approval_preview'] === '1'
    const steps = query.get('steps')
    const drawn = query.has('deliveries')
      ? sampleDeliveries(isChinese)
      : steps
        ? sampleSteps(isChinese, steps)
        : drawnConversation(isChinese, { withApproval })
    const entries = computed(() => [...drawn, ...sampleQuestions(isChinese, questionNames.value)])
    return {
      ...sample,
      creation,
      get entries() {
        return entries.value
      },
      ...(asked['goal'] === '1' && { goal: sampleGoal(isChinese) }),
      artifactOpenActions: sampleOpenActions,
      composerOperation: 'streaming',
      draft: '',
      attachments: [],
    }
  },
}

const router = createRouter({
  history: createMemoryHistory(),
  routes: [
    { path: '/__vnext/workbench/new', component: ConversationWorkbenchRoute },
    { path: '/__vnext/workbench/conversations/:conversationId', component: ConversationWorkbenchRoute },
    { path: '/:path(.*)*', component: {} },
  ],
})
const app = createApp(Scene, { isRail: query.has('rail'), catalog, files })
  .use(createPinia())
  .use(router)
  .provide(PREVIEW_SOURCE, source)
const user = isChinese
  ? { id: 'lin', full_name: '林晚', email: 'linwan@example.com' }
  : { id: 'mara', full_name: 'Mara Lindqvist', email: 'mara@lindqvist.example' }
useAuthStore().setAuth('token', user, 'refresh', 'session')
const path = query.has('new') ? 'new' : `conversations/${idOf(1)}`
await router.replace({ path: `/__vnext/workbench/${path}`, query: Object.fromEntries(query) })
if (query.has('unfolded')) unfoldSteps()
if (query.has('templates')) playTemplates(isChinese, query.get('templates') === 'none')
rememberWebsites(['nordlund.example', 'slate-guide.example'])
app.mount('#app')

/** The sample files, as those of this conversation and its folder. */
function ownFiles(): FileEntry[] {
  const text = JSON.stringify(sampleFiles(isChinese, 0))
    .replaceAll(CONVERSATION, idOf(1))
    .replaceAll(WORKSPACE.runtimeScopeId, lists.workspaces[0]!.runtimeScopeId)
  return JSON.parse(text) as FileEntry[]
}

/** The folder of the conversation is known to the shell. */
function answerWorkspaces(workspace: WorkspaceRecord) {
  const bridge = window.__QUILLSTEAD_DESKTOP__!
  const invokeResult = bridge.invokeResult.bind(bridge)
  bridge.invokeResult = async (command, payload) =>
    command === 'quillstead_workspace_resolve' ? workspace : invokeResult(command, payload)
}

/** Where the agent's browser was for this conversation. */
function rememberWebsites(hosts: string[]) {
  const websites = hosts.map((host, age) => {
    return { kind: 'website', sessionKey: idOf(1), url: `https://${host}/`, lastUsedAt: -age }
  })
  localStorage.setItem('quillstead.browser.recent-surfaces.v1', JSON.stringify(websites))
}

/** Presses each step once, as soon as it is there. */
function unfoldSteps() {
  const pressed = new WeakSet()
  new MutationObserver(() => {
    const folded = ".conversation-timeline .step-line > button[aria-expanded='false']"
    for (const step of document.querySelectorAll<HTMLElement>(folded)) {
      if (!pressed.has(step)) step.click()
      pressed.add(step)
    }
  }).observe(document.body, { childList: true, subtree: true })
}
