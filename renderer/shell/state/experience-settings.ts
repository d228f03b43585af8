import { readStoredRecord, writeStoredRecord } from './stored-record.ts'

/** What the user allows the page to tell about itself. */
export interface ExperienceSettings {
  schemaVersion: 1
  privacy: { usageAnalytics: boolean; crashReports: boolean }
}

const STORAGE_KEY = 'quillstead-desktop-experience-settings-v1'

/** Reads the storage anew at every call, so that a switch holds at once. */
export function loadExperienceSettings(): ExperienceSettings {
  const settings = createDefaultExperienceSettings()
  if (typeof localStorage === 'undefined') return settings
  const privacy = Object(readStoredRecord(localStorage, STORAGE_KEY)?.privacy) as Record<string, unknown>
  for (const name of ['usageAnalytics', 'crashReports'] as const) {
    const stored = privacy[name]
    if (typeof stored === 'boolean') settings.privacy[name] = stored
  }
  return settings
}

export function saveExperienceSettings({ privacy }: ExperienceSettings): void {
  writeStoredRecord(localStorage, STORAGE_KEY, { schemaVersion: 1, privacy })
}

/** A fresh record; nothing is stored. */
export function createDefaultExperienceSettings(): ExperienceSettings {
  return { schemaVersion: 1, privacy: { usageAnalytics: true, crashReports: true } }
}
