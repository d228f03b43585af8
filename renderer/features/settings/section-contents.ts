import { Activity, SlidersHorizontal, Wrench, type LucideIcon } from '@lucide/vue'
import type { Component } from 'vue'
import SettingsModelsSection from './models/SettingsModelsSection.vue'
import { SETTINGS_GLYPHS } from './settings-glyphs.ts'
import type { SettingsSectionKey } from './settings-sections.ts'

/** What stands in each section, and the glyph beside its name. A section without a component doesn't show. */
export const SECTION_CONTENTS: Record<SettingsSectionKey, { glyph: LucideIcon; component?: Component }> = {
  account: { glyph: SETTINGS_GLYPHS.account },
  general: { glyph: SlidersHorizontal },
  models: { glyph: SETTINGS_GLYPHS.bot, component: SettingsModelsSection },
  privacy: { glyph: SETTINGS_GLYPHS.shield },
  systemCapabilities: { glyph: Activity },
  browser: { glyph: SETTINGS_GLYPHS.globe },
  advanced: { glyph: Wrench },
  diagnostics: { glyph: Activity },
}
