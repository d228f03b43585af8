import { expect, test } from 'vitest'
import { groupEntriesByTurn, type TurnIdentity } from './turn-grouping.ts'

interface Item extends TurnIdentity {
  name: string
}

/** Questions are written in capitals. Behind the colon stand the runs, or what begins with "t" or "c". */
function parse(text: string): Item {
  const [name = '', ...ids] = text.split(/[:,]/)
  const runId = ids.find((id) => /^\d/.test(id))
  const turnId = ids.find((id) => id.startsWith('t'))
  const clientMessageId = ids.find((id) => id.startsWith('c'))
  return { name, runId, turnId, clientMessageId }
}

const group = (items: readonly Item[]) =>
  groupEntriesByTurn(
    items,
    (item) => item,
    ({ name }) => name === name.toUpperCase(),
  )

test.for([
  ['an answer that comes late goes back to its question', 'A:1 B:2 a:1 b:2', 'A a B b'],
  ['an answer that comes early waits for its question', 'a:1 x b:2 A:1 B:2', 'x A a B b'],
  ['names are shared by way of others', 'A:t1 B:2 a:3 x:t1,3', 'A a x B'],
  ['blank names are none', 'A: B:2 a:', 'A B a'],
  ['without a question nothing moves', 'a:1 b:2 c:1', 'a b c'],
  ['a name of two questions belongs to neither', 'A:1 B:1 C:3 a:1', 'A B C a'],
  ['what names no question stays where it is', 'a:9 A:1 b:8 a:1 B:2 c b:2', 'a A b a B c b'],
])('%s', ([, before, after]) => {
  const items = before!.split(' ').map(parse)
  const grouped = group(items)
  expect(grouped.map(({ name }) => name).join(' ')).toBe(after)
  // The same list means that nothing has to be drawn anew.
  expect(grouped === items).toBe(items.every((item, index) => item === grouped[index]))
})
