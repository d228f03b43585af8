import { browserAutomationPlugin } from './browser-automation.ts'
import { computerUsePlugin } from './computer-use.ts'
import { figmaPlugin } from './figma.ts'
import { gmailPlugin } from './gmail.ts'
import type { PluginDefinition } from './plugin-definition.ts'

/** The plug-ins that come with the application, in the order in which they are shown. */
export const builtinPluginDefinitions: readonly PluginDefinition[] = [
  browserAutomationPlugin,
  computerUsePlugin,
  figmaPlugin,
  gmailPlugin,
]
