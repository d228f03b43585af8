import { avatarImageSource, subagentAvatarUri } from '@quillstead/avatar-references/avatar-references'
import type { ActivityRunRow } from '../../conversation/projections/activity-runs.ts'

type Bearer = Pick<ActivityRunRow, 'id' | 'participantId' | 'participantName' | 'avatar'>

/** The picture of whoever carries out a run: his own, or a robot that is always the same. */
export function subagentImage({ avatar, participantId, id }: Bearer): string {
  return avatar ? avatarImageSource(avatar) : subagentAvatarUri(participantId || id)
}

/** Stand where there is no picture. Sub-agents without a name of their own go by the beginning of their number. */
export function subagentInitials(run: Pick<Bearer, 'participantName'> | undefined): string {
  const name = run?.participantName.trim() ?? ''
  const [, digits] = /Subagent\s+([\da-f]+)/i.exec(name) ?? []
  if (digits) return digits.slice(0, 2).toUpperCase()
  return initialsOf(name) || 'AI'
}

/** The first letters of the first two words, or the beginning of the only one. */
export function initialsOf(name: string): string {
  const [first = '', second] = name.split(/\s+/).filter(Boolean)
  return second ? firstLetters(first, 1) + firstLetters(second, 1) : firstLetters(first, 2)
}

function firstLetters(word: string, count: number): string {
  return Array.from(new Intl.Segmenter().segment(word), ({ segment }) => segment)
    .slice(0, count)
    .join('')
}

/** Two colours for the initials, which tell one from another. */
export function subagentColors({ participantId, id }: Pick<Bearer, 'participantId' | 'id'>) {
  const hue = Math.abs(hash(participantId || id) | 0) % 360
  return { backgroundColor: `hsl(${hue} 42% 88%)`, color: `hsl(${hue} 46% 26%)` }
}

/** FNV-1a over the code points. */
function hash(text: string): number {
  let sum = 2166136261
  for (const letter of text) sum = Math.imul(sum ^ letter.codePointAt(0)!, 16777619)
  return sum
}
