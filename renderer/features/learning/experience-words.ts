import type { ExperienceCard } from './experience-cards.ts'
import { growthText } from './growth-texts.ts'

/** What was learned, else why that can't be told. */
export function claimWords({ title, description, detailState }: ExperienceCard): {
  title: string
  description: string
} {
  if (detailState === 'ready') return { title, description }
  return {
    title: growthText(`evidence.detailState.${detailState}.title`),
    description: growthText(`evidence.detailState.${detailState}.description`),
  }
}

/** Why an experience can't be adopted, unless its claim says it already. */
export function blockReason({ status, detailState, adoptionBlockReason: reason }: ExperienceCard): string {
  return status === 'pending' && detailState === 'ready' && reason ? growthText(`adoptionBlocked.${reason}`) : ''
}

/** Enough of an id to tell it from others. */
export function shortRunId(runId: string): string {
  return runId.length <= 12 ? runId : `${runId.slice(0, 8)}…${runId.slice(-4)}`
}
