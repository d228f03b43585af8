/**
 * The list that was known, if the new one holds the same. Whatever follows it then has nothing to do, such as drawing it
 * again.
 */
export function keepSameList<List extends readonly unknown[]>(list: List, known: List | undefined): List {
  return known && isSameList(list, known) ? known : list
}

export function isSameList(one: readonly unknown[], other: readonly unknown[]): boolean {
  return one.length === other.length && one.every((item, index) => item === other[index])
}
