import { flushPromises, mount } from '@vue/test-utils'
import { createPinia } from 'pinia'
import { vi } from 'vitest'
import { defineComponent, h, ref, type Component } from 'vue'
import { modelConnectionService as service } from '../../../model-connections/model-connection-service.ts'
import { scriptedCatalog, type ScriptedModels } from '../../../model-connections/scripted-models.fixture.ts'
import { clientFeedback, type ClientConfirmRequest } from '../../../shell/feedback/client-feedback.ts'
import { provideConversationUiContext } from '../../../shell/state/conversation-ui-context.ts'
import { setInterfaceLocale } from '../../../shell/text/i18n.ts'

/** Mounts what belongs to the models section over those rows. Tests say what the service does. */
export async function mountWithModels(component: Component, rows: ScriptedModels['rows'], props = {}) {
  await setInterfaceLocale('en-US')
  const script: ScriptedModels = { cloud: [], rows }
  const catalog = scriptedCatalog(script)
  vi.spyOn(service, 'refresh').mockImplementation(() => catalog.refresh())
  vi.spyOn(service, 'visionAuxModel').mockResolvedValue(null)
  vi.spyOn(console, 'error').mockReturnValue()

  const notices: string[] = []
  const questions: ClientConfirmRequest[] = []
  clientFeedback.setAdapter({
    toast: ({ content }) => (notices.push(content), () => {}),
    confirm: (question) => void questions.push(question),
    destroy() {},
  })
  const reasoningDisplay = { showReasoning: ref(true), loading: ref(false), load: vi.fn(), setShowReasoning: vi.fn() }
  const wrapper = mount(
    defineComponent(() => {
      // The context is provided in the setup of a parent, because a component can inject only what
      // an ancestor has provided.
      provideConversationUiContext({ modelCatalog: catalog, reasoningDisplay })
      return () => h(component, props)
    }),
    { global: { plugins: [createPinia()] }, attachTo: document.body },
  )
  await flushPromises()
  return { wrapper, catalog, script, notices, questions }
}
