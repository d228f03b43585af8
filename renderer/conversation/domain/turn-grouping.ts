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
  for (const item of items) {
    if (isUser(item)) {
      latest = item
      continue
    }
    const question = questions(item) ?? latest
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

/** Answers a function that tells an item's one question. Items belong together that share a name, also by way of others. */
function findQuestions<Item>(
  items: readonly Item[],
  identify: (item: Item) => TurnIdentity,
  isUser: (item: Item) => boolean,
): (item: Item) => Item | undefined {
  const groups = new KeyGroups()
  for (const item of items) groups.join(turnGroupingKeys(identify(item)))
  const questions = new Map<string, Item | undefined>()
  for (const item of items) {
    const group = isUser(item) && groups.of(turnGroupingKeys(identify(item)))
    // Of several questions with the same name none owns it.
    if (group) questions.set(group, questions.has(group) ? undefined : item)
  }
  return (item) => {
    const group = groups.of(turnGroupingKeys(identify(item)))
    return group === undefined ? undefined : questions.get(group)
  }
}

function turnGroupingKeys({ turnId, runId, clientMessageId }: TurnIdentity): string[] {
  const keys: string[] = []
  if (turnId?.trim()) keys.push(`turn:${turnId.trim()}`)
  if (runId?.trim()) keys.push(`run:${runId.trim()}`)
  if (clientMessageId?.trim()) keys.push(`client:${clientMessageId.trim()}`)
  return keys
}

/** Keys that stand on one item are in one group. Each group is named by one of its keys. */
class KeyGroups {
  readonly #parents = new Map<string, string>()

  join([first, ...others]: readonly string[]): void {
    if (first === undefined) return
    const group = this.#groupOf(first)
    for (const key of others) {
      const other = this.#groupOf(key)
      if (other !== group) this.#parents.set(other, group)
    }
  }

  /** The group of an item, whose keys are all in one. */
  of([first]: readonly string[]): string | undefined {
    return first === undefined ? undefined : this.#groupOf(first)
  }

  #groupOf(key: string): string {
    let group = key
    for (;;) {
      const parent = this.#parents.get(group)
      if (parent === undefined) return group
      const grandparent = this.#parents.get(parent)
      // Halves the way for the next one.
      if (grandparent !== undefined) this.#parents.set(group, grandparent)
      group = grandparent ?? parent
    }
  }
}
