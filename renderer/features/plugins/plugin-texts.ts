import { translateForSystem } from '../../shell/text/system-text.ts'
import type { PluginState } from './records.ts'

/** The plug-in with what it says of itself in the user's language, as far as there are texts. */
export function localizePluginCatalogEntry(plugin: PluginState): PluginState {
  const text = (path: readonly string[], fallback: string) =>
    translateForSystem('desktop.skillMarket.plugin.catalog', [plugin.localizationKey, ...path], fallback)
  const localize = <Entry extends NamedEntry>(group: string, entries: readonly Entry[]): Entry[] =>
    entries.map((entry) => {
      // Dots would lead to other texts.
      const path = [group, entry.id.replaceAll('.', '_')]
      const displayName = text([...path, 'name'], entry.displayName)
      return { ...entry, displayName, description: text([...path, 'description'], entry.description) }
    })

  return {
    ...plugin,
    displayName: text(['name'], plugin.displayName),
    description: text(['description'], plugin.description),
    connectionModes: localize('connections', plugin.connectionModes),
    features: localize('features', plugin.features),
    permissions: localize('permissions', plugin.permissions),
  }
}

interface NamedEntry {
  readonly id: string
  readonly displayName: string
  readonly description: string
}
