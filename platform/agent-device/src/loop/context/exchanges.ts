import type { Exchange, MessagePart, Round } from '../providers/model-format.ts'
import type { Telling, ToldPart, ToldRun } from './told-run.ts'

const GAP = '[Older parts of this conversation are left out here: they don’t fit any more.]'

/** What is told, as requests have it. Notes on the past stand in front of the first message that is left. */
export async function exchangesOf({ notes, reminders, cutUntil, runs }: Telling): Promise<Exchange[]> {
  const past = [notes, cutUntil === null ? '' : GAP, ...(reminders ?? [])]
    .filter((text) => text !== '')
    .map((text) => ({ text }))
  const exchanges: Exchange[] = []
  for (const [index, run] of runs.entries()) {
    const rounds = roundsOf(run, runs.slice(index + 1))
    if (runs[index - 1]?.messageId === run.messageId) {
      const begun = exchanges.pop()!
      exchanges.push({ ...begun, rounds: [...begun.rounds, ...rounds] })
      continue
    }
    const parts = await Promise.all(run.message.map(messagePart))
    exchanges.push({ message: index === 0 ? [...past, ...parts] : parts, rounds })
  }
  return exchanges
}

/** Of a run that was repeated its steps count. What it had begun to say was said anew. */
function roundsOf({ messageId, rounds }: ToldRun, later: readonly ToldRun[]): Round[] {
  const isRepeated = later.some((run) => run.messageId === messageId)
  return isRepeated ? rounds.filter(({ calls }) => calls.length > 0) : [...rounds]
}

async function messagePart(part: ToldPart): Promise<MessagePart> {
  return 'text' in part ? { text: part.text } : { image: await part.read(), mediaType: part.mediaType }
}
