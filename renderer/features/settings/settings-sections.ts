import type { translate } from '../../shell/text/translate.ts'

/** In the order in which the settings list them. */
export const SETTINGS_SECTION_KEYS = [
  'account',
  'general',
  'models',
  'privacy',
  'systemCapabilities',
  'browser',
  'advanced',
  'diagnostics',
] as const

export type SettingsSectionKey = (typeof SETTINGS_SECTION_KEYS)[number]

export interface SettingsSection {
  key: SettingsSectionKey
  label: string
  description: string
}

const NEW_CONVERSATION = '/workbench/new'

export function buildSettingsSections(t: typeof translate): SettingsSection[] {
  return SETTINGS_SECTION_KEYS.map((key) => ({
    key,
    label: t(`desktop.settings.sections.${key}.label`),
    description: t(`desktop.settings.sections.${key}.description`),
  }))
}

/** The section that an address names, if it names one. */
export function parseSettingsSection(value: unknown): SettingsSectionKey | null {
  return SETTINGS_SECTION_KEYS.find((key) => key === value) ?? null
}

/** Where the way back leads: to a screen of the application, but not to the settings again. */
export function sanitizeSettingsReturnRoute(value: unknown): string {
  const path = typeof value === 'string' ? value.trim() : ''
  return /^\/(?!\/)/.test(path) && path !== '/settings' ? path : NEW_CONVERSATION
}
