import { shallowRef } from 'vue'
import { loadExtensionIcons } from '../../device-tools/index.ts'
import type { ExtensionCatalogueEntry } from '../service/extension-records.ts'

/** The pictures of applications. Until they are there, and where one is missing, letters stand for them. */
export function useExtensionIcons(): (entry: ExtensionCatalogueEntry) => string | undefined {
  const icons = shallowRef<Awaited<ReturnType<typeof loadExtensionIcons>>>()
  loadExtensionIcons().then(
    (loaded) => (icons.value = loaded),
    () => {},
  )
  return ({ slug, icon_url: address }) => icons.value?.resolveExtensionIconUrl(slug, address)
}
