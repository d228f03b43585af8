import type { RunJournal, RunSheet } from '../ledger/run-journal.ts'

/** What the user reads below the first answer of a model that can only talk. Empty when they know it. */
export function noteOnMissingTools(
  journal: RunJournal,
  { conversationId, message }: RunSheet,
  model: string,
  reason: string,
): string {
  const note = `talks-only:${model}`
  if (journal.kept(conversationId).has(note)) return ''
  journal.keep(conversationId, note, '')
  const isChinese = /\p{Script=Han}/u.test(Buffer.from(journal.load(message.content)).toString())
  return `\n\n> ${isChinese ? IN_CHINESE : IN_ENGLISH}${reason === '' ? '' : ` (${reason})`}`
}

const IN_ENGLISH = 'This model can’t use tools: it talks, but does no work. For that, choose another one.'
const IN_CHINESE = '这个模型无法使用工具，只能对话，不能完成工作。需要做事时，请选择其他模型。'
