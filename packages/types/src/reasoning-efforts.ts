/** How hard a model may think: every effort that the agent takes, in the order in which lists show them. */
export const REASONING_EFFORTS = [
  'none',
  'enabled',
  'minimal',
  'low',
  'medium',
  'high',
  'xhigh',
  'max',
  'ultra',
] as const

export type ReasoningEffort = (typeof REASONING_EFFORTS)[number]
