/** What people ask, and what they hear: always the same for the same number. */

const TOPICS = [
  'budget',
  'minutes',
  'invoice',
  'garden plan',
  'translation',
  'recipe',
  'contract',
  'speech',
  'travel',
  'website',
  'thesis',
  'inventory',
  'newsletter',
  'tax return',
  'roadmap',
  'interview',
  'survey',
  'workshop',
  'manual',
  'schedule',
]

/**
 * The remainder picks the word and the quotient counts the rounds, so no two whole numbers from 0
 * up share a topic: 0 gives "budget 1", 19 "schedule 1", 20 "budget 2".
 */
export const topic = (number: number): string =>
  `${TOPICS[number % TOPICS.length]} ${Math.floor(number / TOPICS.length) + 1}`

const PARAGRAPHS = [
  'The report compares the figures of the last quarter with those of the year before and finds that most teams have kept their budgets.',
  'I looked through the folder and found three places where the old name still stands; each is listed below with its line.',
  'The draft is ready. It keeps your tone, shortens the second part and adds the numbers that were missing.',
  'A short look at the minutes shows that two decisions are still open, and that nobody has been named for either.',
  'Both tables agree now. The difference came from a rounding in the third column, which the export does without asking.',
]
const LIST = '- first **point** with `code`\n- second point\n- third, see [notes](notes.md)'
const CODE = '```ts\nexport const total = (rows: number[]) => rows.reduce((sum, row) => sum + row, 0)\n```'
const TABLE = '| Team | Spent | Left |\n|---|---|---|\n| North | 12,300 | 700 |\n| South | 9,800 | 2,100 |'

/**
 * Unless told otherwise, the length runs from one to four paragraphs: 4 gives one, 7 gives four.
 */
export function answer(number: number, paragraphs = 1 + (number % 4)): string {
  // Steps of 3 through five paragraphs repeat none before the sixth: 7 takes places 2, 0, 3, 1. A
  // count of paragraphs divisible by 3 would break this.
  const parts = Array.from({ length: paragraphs }, (_, place) => PARAGRAPHS[(number + place * 3) % PARAGRAPHS.length]!)
  // These extras are independent: 15 gets list and code, 0 all three.
  if (number % 3 === 0) parts.push(LIST)
  if (number % 5 === 0) parts.push(CODE)
  if (number % 7 === 0) parts.push(TABLE)
  // Markdown needs the blank line, or neighbouring paragraphs would merge.
  return parts.join('\n\n')
}
