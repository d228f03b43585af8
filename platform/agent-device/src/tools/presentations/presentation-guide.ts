import path from 'node:path'
import { INSTRUCTIONS_PATH } from '@quillstead/skill-package/skill-contract'
import type { RunJournal } from '../../ledger/run-journal.ts'
import type { BuiltInSkill } from '../../skills/built-in-skill.ts'

const KEY = 'presentation-authoring'

/** The skill whose text tells how presentations are made. The user may have another with its key. */
export function presentationSkill(shippedFolder: string): BuiltInSkill {
  return {
    key: KEY,
    title: 'Presentations',
    description: 'Makes presentations with real texts, tables and charts, and changes those that exist.',
    whenToUse: 'When the user wants slides, or changes to a .pptx.',
    file: path.join(shippedFolder, INSTRUCTIONS_PATH),
  }
}

/** Says that the conversation holds that text. */
export const GUIDE_NOTE = 'presentation-guide'

/** Has the tool show all that it can do, once a message has brought the skill. */
export function noteGuide(journal: RunJournal, conversationId: string, skillRefs: readonly string[]): void {
  const isThere = skillRefs.some((skillRef) => skillRef.replace(/@\d+$/, '') === KEY)
  if (isThere && !journal.kept(conversationId).has(GUIDE_NOTE)) journal.keep(conversationId, GUIDE_NOTE, '')
}
