import type { Exchange, MessagePart } from '../providers/model-format.ts'
import type { Telling, ToldPart } from './told-run.ts'

const GAP = '[Older parts of this conversation are left out here: they don’t fit any more.]'

/** What is told, as requests have it. Notes on the past stand in front of the first message that is left. */
export async function exchangesOf({ notes, reminders, cutUntil, runs }: Telling): Promise<Exchange[]> {
  const past = [notes, cutUntil === null ? '' : GAP, ...(reminders ?? [])]
    .filter((text) => text !== '')
    .map((text) => ({ text }))
  return Promise.all(
    runs.map(async ({ message, rounds }, index) => {
      const parts = await Promise.all(message.map(messagePart))
      return { message: index === 0 ? [...past, ...parts] : parts, rounds: [...rounds] }
    }),
  )
}

async function messagePart(part: ToldPart): Promise<MessagePart> {
  return 'text' in part ? { text: part.text } : { image: await part.read(), mediaType: part.mediaType }
}
