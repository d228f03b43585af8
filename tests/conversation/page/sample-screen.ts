import type { DesktopBridge } from '@quillstead/types/desktop-bridge'
import type { FileEntry } from '@quillstead/types/file-reference'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { createPinia } from 'pinia'
import { type App, createApp } from 'vue'
import { createMemoryHistory, createRouter, type LocationQuery, type LocationQueryRaw } from 'vue-router'
import { idOf } from '../../../renderer/conversation/catalog/catalog.fixture.ts'
import ConversationWorkbenchRoute from '../../../renderer/conversation/workbench/route/ConversationWorkbenchRoute.vue'
import {
  type ConversationWorkbenchPreviewSource,
  PREVIEW_SOURCE,
  type PreviewScene,
} from '../../../renderer/conversation/workbench/state/preview/preview-source.ts'
import { createSamplePreviewSource } from '../../../renderer/conversation/workbench/state/preview/scenes.ts'
import { skillItem } from '../../../renderer/features/plugins/skills/skill-items.fixture.ts'
import { scriptedCatalog } from '../../../renderer/model-connections/scripted-models.fixture.ts'
import { clientFeedback } from '../../../renderer/shell/feedback/client-feedback.ts'
import { desktopFeedbackHost } from '../../../renderer/shell/frame/desktop-feedback.ts'
import '../../../renderer/shell/kit/base.css'
import { installKitTexts } from '../../../renderer/shell/support/kit-texts.ts'
import { setInterfaceLocale } from '../../../renderer/shell/text/i18n.ts'
import { translate } from '../../../renderer/shell/text/translate.ts'
import { CONVERSATION, scriptFilePort, WORKSPACE } from '../../../renderer/workspace-files/file-port.fixture.ts'
import { signInSample } from '../../kit-gallery/page/sample-sign-in.ts'
import { sampleFiles } from '../../file-panel/page/samples.ts'
import { sampleRows } from '../../model-connections/page/samples.ts'
import { sampleLists } from '../../sidebar/page/samples.ts'
import { playShell } from '../../sidebar/page/scripted-shell.ts'
import { sampleGrowth } from './sample-growth.ts'
import { readSampleSlide } from './sample-slides.ts'
import Scene from './Scene.vue'

/**
 * Only the language is required. The rest falls back to an existing conversation with models
 * connected, a wide rail and an unchanged scene.
 */
export interface SampleScreen {
  isChinese: boolean
  isRail?: boolean
  isNew?: boolean
  /** Before any model is connected. */
  isFirst?: boolean
  /**
   * Goes to the route, where the scene is chosen by it, and its `growth` key also decides what the
   * agent has learned.
   */
  query?: LocationQueryRaw
  /** Changes what the query asks for. */
  sceneOf?: (sample: PreviewScene, query: LocationQuery) => PreviewScene
}

/** The window with a conversation in it, and samples in place of everything outside. It is still to be mounted. */
export async function prepareScreen({
  isChinese,
  isRail = false,
  isNew = false,
  isFirst = false,
  query = {},
  sceneOf = (sample) => sample,
}: SampleScreen): Promise<App> {
  // Awaited before anything else, so that the texts and samples below are set up with the language
  // in place.
  await setInterfaceLocale(isChinese ? 'zh-CN' : 'en-US')
  installKitTexts()
  // The lists must have a `drawn` part with at least one workspace, because the first one is used
  // without a check further down.
  const lists = sampleLists(isChinese).drawn!
  const skill = skillItem('presentation-authoring', { origin: 'builtin' })
  // The answers are fixed when the screen is prepared, except for the content of slides. That one
  // is a function, called at each request, so it also finds slides that are drawn after this
  // point.
  answerMore(playShell(lists).bridge, {
    agent_runtime_skill_list: { skills: [skill] },
    agent_runtime_skill_inspect_presentation: { skill },
    quillstead_workspace_resolve: lists.workspaces[0]!,
    agent_runtime_evolution_inspect_agent: { inspection: sampleGrowth(isChinese, query['growth']) },
    agent_runtime_product_read_content: readSampleSlide,
  })
  clientFeedback.configure(true, desktopFeedbackHost)

  const catalog = scriptedCatalog({ cloud: [], rows: isFirst ? [] : sampleRows() })
  const { models } = await catalog.load()
  // The list of models may be empty, as before any model is connected. The selection is then
  // undefined and the scene gets an empty model id.
  const modelSelection = models[0]?.selection
  const samples = createSamplePreviewSource(translate)
  // Wraps the usual sample scenes. Each scene first gets the workspaces and the model of this
  // screen, and then passes through the caller's `sceneOf`, which therefore has the last word. For
  // the workspaces, `kind` is dropped and only tells whether one can be removed: the default one
  // can't.
  const source: ConversationWorkbenchPreviewSource = {
    sceneOf(asked, options) {
      const sample = samples.sceneOf(asked, options)
      const creation = {
        ...sample.creation,
        workspaces: lists.workspaces.map(({ kind, ...workspace }) => ({ ...workspace, removable: kind !== 'default' })),
        workspaceId: lists.workspaces[0]!.id,
        model: modelSelection?.modelId ?? '',
        modelSelection,
      }
      return sceneOf({ ...sample, creation }, asked)
    },
  }

  // The history lives in memory, so navigation in the app leaves the address of the page alone.
  // The last route catches every other path with an empty component, so a link out of the
  // conversation still resolves.
  const router = createRouter({
    history: createMemoryHistory(),
    routes: [
      { path: '/__vnext/workbench/new', component: ConversationWorkbenchRoute },
      { path: '/__vnext/workbench/conversations/:conversationId', component: ConversationWorkbenchRoute },
      { path: '/:path(.*)*', component: {} },
    ],
  })
  const files = scriptFilePort(ownFiles(isChinese, lists.workspaces[0]!)).port
  const app = createApp(Scene, { isRail, catalog, files })
    .use(createPinia())
    .use(router)
    .provide(PREVIEW_SOURCE, source)
  signInSample(isChinese)
  // Awaited so that the route and its query are settled before the app is mounted.
  await router.replace({ path: `/__vnext/workbench/${isNew ? 'new' : `conversations/${idOf(1)}`}`, query })
  return app
}

/** The sample files, as those of this conversation and its folder. */
function ownFiles(isChinese: boolean, { runtimeScopeId }: WorkspaceRecord): FileEntry[] {
  // Replacing the ids in the JSON text reaches them at any depth, also inside longer strings. The
  // files must survive the way through JSON, which drops undefined fields.
  const text = JSON.stringify(sampleFiles(isChinese, 0))
    .replaceAll(CONVERSATION, idOf(1))
    .replaceAll(WORKSPACE.runtimeScopeId, runtimeScopeId)
  return JSON.parse(text) as FileEntry[]
}

/** The shell knows the folder of the conversation, and what the agent has learned and can do. */
function answerMore(bridge: Partial<DesktopBridge>, answers: Readonly<Record<string, unknown>>) {
  // The former method is taken out before it is replaced; calling `bridge.invokeResult` inside the
  // new one would run in a circle.
  const { invokeResult } = bridge
  bridge.invokeResult = async (command, payload) => {
    const answer = answers[command]
    if (typeof answer === 'function') return (answer as (asked: unknown) => unknown)(payload)
    // Commands without an answer go on to the former method with the same payload. An answer of
    // null or undefined counts as none, while false or an empty string would be returned.
    return answer ?? invokeResult!(command, payload)
  }
}
