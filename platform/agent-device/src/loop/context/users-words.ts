import { shortened } from '../../content/shortened.ts'
import { readMessage } from '../../content/user-words.ts'
import type { RunJournal, RunSheet } from '../../ledger/run-journal.ts'

type Message = RunSheet['message']

/** What a message says. Where several people write, the model knows whose words these are. */
export function wordsIn(journal: Pick<RunJournal, 'load'>, { content, speaker }: Message): string {
  const { text, writer } = readMessage(journal, content)
  return writer?.isInGroup ? `${writer.name} has written in the group:\n${text}` : spokenBy(speaker, text)
}

/** "Tomorrow" may be read days later. */
export function momentOf(writtenAt: Date): string {
  return writtenAt.toLocaleString('en-GB', { dateStyle: 'full', timeStyle: 'short' })
}

/**
 * What the user has written before a run that is told, word for word: whoever takes notes leaves out what they think
 * little of. Of too many messages the first and the latest are there.
 */
export function earlierWords(journal: RunJournal, runId: string, toldFrom: string, maxBytes: number): string[] {
  const lines = new Map<number, string>()
  let room = maxBytes
  for (const message of journal.messagesBefore(runId, toldFrom)) {
    const { seq, writtenAt } = message
    const text = shortened({ text: wordsIn(journal, message), rest: restIn(seq) }, maxBytes / 2)
    const line = `(id ${seq}${writtenAt ? `, ${momentOf(writtenAt)}` : ''}) ${text}`
    room -= Buffer.byteLength(line)
    if (room < 0) break
    lines.set(seq, line)
  }
  return [...lines].sort(([one], [other]) => one - other).map(([, line]) => line)
}

export function restIn(seq: number): string {
  return `The whole is read by context_read, id ${seq}.`
}

/** Names are their own choice. */
function spokenBy(speaker: Message['speaker'], said: string): string {
  if (!speaker || said.trim() === '') return said
  const name = speaker.member?.replace(/[\s“”]+/g, ' ').trim()
  return `${name === undefined ? 'The owner of the project' : `The member “${name}”`} has written:\n${said}`
}
