/** By what a question and its answers know each other. */
export interface TurnIdentity {
  readonly turnId?: string
  readonly runId?: string
  readonly clientMessageId?: string
}

/**
 * Puts every answer behind the question that it belongs to, wherever it stands in the list. Answers that name no question,
 * or several, stay behind the last one before them. A list in which nothing moves comes back itself.
 */
export function groupEntriesByTurn<Item>(
  items: readonly Item[],
  identify: (item: Item) => TurnIdentity,
  isUser: (item: Item) => boolean,
): readonly Item[] {
  if (isInTurns(items, identify, isUser)) return items
  const questions = findQuestions(items, identify, isUser)
  const answers = new Map<Item | undefined, Item[]>()
  let latest: Item | undefined
  let isMoved = false
  for (const [index, item] of items.entries()) {
    if (isUser(item)) {
      latest = item
      continue
    }
    const question = questions[index] ?? latest
    if (question !== latest) isMoved = true
    if (answers.has(question)) answers.get(question)!.push(item)
    else answers.set(question, [item])
  }
  if (!isMoved) return items
  const before = answers.get(undefined) ?? []
  return [...before, ...items.filter(isUser).flatMap((question) => [question, ...(answers.get(question) ?? [])])]
}

/** Whether every answer names the question before it, as in almost every conversation: then nothing can move. */
function isInTurns<Item>(
  items: readonly Item[],
  identify: (item: Item) => TurnIdentity,
  isUser: (item: Item) => boolean,
): boolean {
  let question: TurnIdentity | undefined
  for (const item of items) {
    if (isUser(item)) question = identify(item)
    else if (!question || !isSameTurn(identify(item), question)) return false
  }
  return true
}

function isSameTurn(left: TurnIdentity, right: TurnIdentity): boolean {
  return (
    isSameName(left.runId, right.runId) ||
    isSameName(left.turnId, right.turnId) ||
    isSameName(left.clientMessageId, right.clientMessageId)
  )
}

function isSameName(left: string | undefined, right: string | undefined): boolean {
  return left !== undefined && left === right && left.trim() !== ''
}

/** The one question that each item names. Items that share a name belong together, also by way of others. */
function findQuestions<Item>(
  items: readonly Item[],
  identify: (item: Item) => TurnIdentity,
  isUser: (item: Item) => boolean,
): (Item | undefined)[] {
  const names = new NameGroups()
  const members = items.map((item) => names.join(identify(item)))
  const questions = new Map<number, Item | undefined>()
  for (const [index, item] of items.entries()) {
    const member = members[index]
    if (member === undefined || !isUser(item)) continue
    const group = names.groupOf(member)
    // Of several questions with the same name none owns it.
    questions.set(group, questions.has(group) ? undefined : item)
  }
  return members.map((member) => (member === undefined ? undefined : questions.get(names.groupOf(member))))
}

/** Names that stand on one item are in one group. They and their groups are numbers here. */
class NameGroups {
  readonly #numbers = { turnId: new Map<string, number>(), runId: new Map(), clientMessageId: new Map() }
  /** Each name's way to that which stands for its group, and for itself. */
  readonly #parents: number[] = []

  /** Answers one of the names. */
  join(identity: TurnIdentity): number | undefined {
    let first: number | undefined
    for (const kind of KINDS) {
      const name = identity[kind]?.trim()
      if (!name) continue
      const number = this.#numberOf(this.#numbers[kind], name)
      if (first === undefined) first = number
      else this.#parents[this.groupOf(number)] = this.groupOf(first)
    }
    return first
  }

  groupOf(number: number): number {
    let group = number
    while (this.#parents[group] !== group) {
      // Halves the way for the next one.
      group = this.#parents[group] = this.#parents[this.#parents[group]!]!
    }
    return group
  }

  #numberOf(numbers: Map<string, number>, name: string): number {
    let number = numbers.get(name)
    if (number === undefined) {
      number = this.#parents.length
      this.#parents.push(number)
      numbers.set(name, number)
    }
    return number
  }
}

const KINDS = ['turnId', 'runId', 'clientMessageId'] as const
