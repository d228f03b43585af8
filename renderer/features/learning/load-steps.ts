import { getLogger } from '../../shell/diagnostics/logger.ts'

export type GrowthOperation = 'growth-view.load' | 'dream-status.load' | 'growth-home.load'
export type GrowthDependency =
  | 'agent-evolution-inspection'
  | 'agent-instincts'
  | 'growth-profile'
  | 'manual-dream-requests'

/** Without this there is nothing to show: its failure is that of the whole. */
export async function required<Value>(
  operation: GrowthOperation,
  dependency: GrowthDependency,
  load: () => Promise<Value>,
): Promise<Value> {
  try {
    return await load()
  } catch (error) {
    getLogger('Growth').error('A growth screen can’t be loaded', error, { operation, dependency })
    throw error
  }
}

/** The rest is shown all the same. */
export async function optional<Value>(
  operation: GrowthOperation,
  dependency: GrowthDependency,
  load: () => Promise<Value>,
  fallback: Value,
): Promise<Value> {
  try {
    return await load()
  } catch (error) {
    getLogger('Growth').warn('A part of a growth screen is missing', { operation, dependency, error })
    return fallback
  }
}
