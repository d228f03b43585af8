/*
 * Turns a short sample name into a full damage report: what was hit, how far, and where the
 * damaged file was kept.
 */
import type { DamagedData, DamageReport } from '@quillstead/types/damage-reports'

const FILES: Record<DamagedData, string> = {
  conversations: 'ledger.db',
  settings: 'quillstead-state.db',
  models: 'model-connections.json',
  keys: 'vault.db',
  account: 'cloud.db',
}

/** For example "conversations", or "settings-all" where nothing could be read any more. */
export function damageReport(sample: string): DamageReport {
  // "settings-all" gives "settings" and "all", while plain "keys" has no second half and falls
  // back to "some".
  const [of, extent = 'some'] = sample.split('-') as [DamagedData, DamageReport['extent']?]
  const some: Record<DamagedData, Partial<DamageReport>> = {
    conversations: {
      conversations: ['Paint colours for the hallway', 'Birthday list'],
      parts: ['skills', 'automations'],
    },
    settings: { parts: ['workspaces', 'settings'] },
    models: {},
    keys: { parts: ['providerKeys'] },
    account: { parts: ['accountData'] },
  }
  const keptPath = `/home/mara/${FILES[of]}.damaged-2026-03-10T08-12-40-118Z`
  // With "all" the spread gets `false` and adds nothing, so such a report lists no parts.
  return { of, extent, keptPath, ...(extent === 'some' && some[of]) }
}
