import { Activity, MonitorCog, SlidersHorizontal, Wrench, type LucideIcon } from '@lucide/vue'
import { defineAsyncComponent, type Component } from 'vue'
import { SETTINGS_GLYPHS } from './settings-glyphs.ts'
import type { SettingsSectionKey } from './settings-sections.ts'

/** What stands in each section, and the glyph beside its name. */
export const SECTION_CONTENTS: Record<SettingsSectionKey, { glyph: LucideIcon; component: Component }> = {
  account: {
    glyph: SETTINGS_GLYPHS.account,
    component: defineAsyncComponent(() => import('./account/SettingsAccountSection.vue')),
  },
  general: {
    glyph: SlidersHorizontal,
    component: defineAsyncComponent(() => import('./general/SettingsGeneralSection.vue')),
  },
  models: {
    glyph: SETTINGS_GLYPHS.bot,
    component: defineAsyncComponent(() => import('./models/SettingsModelsSection.vue')),
  },
  privacy: {
    glyph: SETTINGS_GLYPHS.shield,
    component: defineAsyncComponent(() => import('./general/SettingsPrivacySection.vue')),
  },
  systemCapabilities: {
    glyph: MonitorCog,
    component: defineAsyncComponent(() => import('./capabilities/SettingsSystemCapabilitiesSection.vue')),
  },
  browser: {
    glyph: SETTINGS_GLYPHS.globe,
    component: defineAsyncComponent(() => import('./browser/SettingsBrowserSection.vue')),
  },
  advanced: {
    glyph: Wrench,
    component: defineAsyncComponent(() => import('./general/SettingsAdvancedSection.vue')),
  },
  diagnostics: {
    glyph: Activity,
    component: defineAsyncComponent(() => import('./diagnostics/SettingsDiagnosticsSection.vue')),
  },
}
