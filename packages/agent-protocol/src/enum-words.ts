/** The values of an enumeration in words, which are their names in lower case. The unspecified one has none. */
export type WordOf<Enumeration> = Lowercase<Exclude<keyof Enumeration & string, 'UNSPECIFIED'>>

/** Undefined for what comes from outside and is no value of the enumeration. */
export function wordOf<Enumeration extends object>(
  enumeration: Enumeration,
  value: unknown,
): WordOf<Enumeration> | undefined {
  const names = enumeration as Readonly<Record<number, string>>
  const name = typeof value === 'number' && value !== 0 ? names[value] : undefined
  return name?.toLowerCase() as WordOf<Enumeration> | undefined
}

/** Undefined for what comes from outside and is no word of the enumeration. */
export function valueOf<Enumeration extends object>(
  enumeration: Enumeration,
  word: WordOf<Enumeration>,
): Enumeration[keyof Enumeration] | undefined {
  const value = enumeration[word.toUpperCase() as keyof Enumeration]
  return wordOf(enumeration, value) === word ? value : undefined
}

/** For words that are written with dashes, as "needs-attention". */
export type Dashed<Word extends string> = Word extends `${infer First}_${infer Rest}`
  ? `${First}-${Dashed<Rest>}`
  : Word

export function dashed<Word extends string>(word: Word): Dashed<Word> {
  return word.replaceAll('_', '-') as Dashed<Word>
}
