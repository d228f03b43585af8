import type { ExperienceCard } from './experience-cards.ts'
import type { GrowthPort } from './growth-port.ts'

export type ExperienceDecision = 'adopt' | 'reject' | 'stop'

/**
 * Carries out what the user decides about an experience. The answer to a decision may get lost after it has taken
 * effect, so it keeps its key until it succeeds: repeated, it counts once.
 */
export function createExperienceDecisions(
  port: GrowthPort,
): (card: ExperienceCard, decision: ExperienceDecision) => Promise<void> {
  const attempts = new Map<string, string>()
  return async (card, decision) => {
    const name = `${decision}:${card.id}`
    const attempt = attempts.get(name) ?? crypto.randomUUID()
    attempts.set(name, attempt)
    await decide(port, card, decision, attempt)
    attempts.delete(name)
  }
}

async function decide(
  port: GrowthPort,
  { proposal, memory, instinct }: ExperienceCard,
  decision: ExperienceDecision,
  attempt: string,
): Promise<unknown> {
  if (decision === 'stop') {
    if (memory) return port.revokeAgentMemory(memory, { idempotencyKey: `learning-revoke:${attempt}` })
    if (!instinct) throw new Error('This experience can’t be stopped')
    const idempotencyKey = `learning-instinct-lifecycle:${attempt}`
    return port.setAgentInstinctLifecycle(instinct, 'disabled', { idempotencyKey })
  }
  if (!proposal) throw new Error('This experience doesn’t wait for a decision')
  return decision === 'adopt'
    ? port.approveEvolutionProposal(proposal, { idempotencyKey: `learning-approve:${attempt}` })
    : port.rejectEvolutionProposal(proposal, { idempotencyKey: `learning-reject:${attempt}` })
}
