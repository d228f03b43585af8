/** Names the agent that every user has. Ledgers name it in records that never change, so it must not either. */
export const DEFAULT_AGENT_ID = '01982f80-0000-7000-8000-000000000001'
