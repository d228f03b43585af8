/*
 * Turns statuses, node kinds and durations into what the interface shows: translated texts, the
 * name of a chip's look, and a time in the user's locale.
 */
import type { ActivityStatus } from '../../conversation/domain/snapshot.ts'
import type { MissionNodeKind } from '../../conversation/projections/mission-graph.ts'
import { formatLocaleNumber } from '../../locales/number-format.ts'
import { interfaceLocale } from '../../shell/text/i18n.ts'
import { translate } from '../../shell/text/translate.ts'

const STATUS_TEXTS = { waiting: 'pending', waiting_approval: 'waitingApproval' } as const

export function missionStatusLabel(status: ActivityStatus): string {
  // These two statuses have text keys that differ from their names; the others are used as they
  // are.
  const name = status === 'waiting' || status === 'waiting_approval' ? STATUS_TEXTS[status] : status
  return translate(`desktop.vnext.surface.mission.graphStatus.${name}`)
}

/** The look of a status chip. */
export function missionStatusLook(status: ActivityStatus): string {
  // Only the exceptions are listed, so a new status gets a look of its own name.
  const looks: Partial<Record<ActivityStatus, string>> = {
    waiting_approval: 'approval',
    blocked: 'failed',
    interrupted: 'failed',
  }
  return looks[status] ?? status
}

export function missionKindLabel(kind: MissionNodeKind): string {
  return translate(`desktop.vnext.surface.mission.graphKind.${kind}`)
}

/** Such as "42 sec", "64 min" or "5 hr", in whole units of which there are at least two. */
export function missionElapsedText(milliseconds: number): string {
  const seconds = Math.max(0, Math.floor(milliseconds / 1000))
  // The largest unit that fits twice wins: 119 seconds stay seconds, 120 become 2 minutes, and
  // 3840 are 64 minutes because two hours would need 7200.
  const [unit, length] = UNITS.find(([, size]) => seconds >= 2 * size) ?? (['second', 1] as const)
  return formatLocaleNumber(Math.floor(seconds / length), interfaceLocale.value, {
    style: 'unit',
    unit,
    unitDisplay: 'short',
  })
}

/**
 * Must run from large to small, since the first match is taken.
 */
const UNITS = [
  ['day', 86_400],
  ['hour', 3600],
  ['minute', 60],
] as const
