import type { SkillSources } from './state/skill-options.ts'

/** What other features bring into the screen of a conversation. What isn't built yet is null, and nothing speaks of it. */

/** The skills and plug-ins that a message can ask for. */
export const skillSources: SkillSources | null = null

/** Shows where a task of the task hub comes from, in the browser of that scope. */
export const openTaskHubSource: ((catalogItemId: string, browserScopeId: string) => Promise<void>) | null = null
