import { watch } from 'vue'
import { ModelCatalog } from './model-catalog.ts'
import { DEVICE_DIRECT, QUILLSTEAD_CLOUD } from './model-records.ts'

/** The page's one catalog. Its sources come with the first load, not with the page. */
export const modelCatalog = new ModelCatalog(
  {
    id: QUILLSTEAD_CLOUD,
    load: async (options) => (await openSources()).cloudModelSource.load(options),
  },
  {
    id: DEVICE_DIRECT,
    load: async () => (await openSources()).deviceDirectModelSource.load(),
    providers: () => sources?.deviceDirectModelSource.providers() ?? [],
  },
)

/** Answers with a list that was asked for after this call: a load that runs already may have missed what changed. */
export async function refreshModelCatalog(): Promise<unknown> {
  if (modelCatalog.snapshot().status === 'loading') await modelCatalog.load().catch(() => {})
  return modelCatalog.refresh()
}

/** From now on, for as long as the page lives, a change of the user empties the catalog. */
export function emptyModelCatalogWithUser(userId: () => string | undefined): void {
  watch(
    userId,
    () => {
      sources?.chatModelListApi.clearModelListCache()
      modelCatalog.reset()
    },
    { flush: 'sync' },
  )
}

/** From now on, what a missing agent has kept from being listed comes as soon as there is one. */
export function completeModelCatalogWithAgent(isAgentReady: () => boolean): void {
  watch(isAgentReady, (isReady) => {
    // The catalog itself notes what fails.
    if (isReady) listMissingModels().catch(() => {})
  })
}

async function listMissingModels(): Promise<void> {
  if (modelCatalog.snapshot().status === 'loading') await modelCatalog.load().catch(() => {})
  if (modelCatalog.snapshot().sources[DEVICE_DIRECT]?.status === 'error') await modelCatalog.load()
}

let sources: typeof import('./app-model-sources.ts') | undefined

async function openSources() {
  return (sources ??= await import('./app-model-sources.ts'))
}
