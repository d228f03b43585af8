/** Arabic and Hebrew letters, whose lines run from right to left. */
export const RIGHT_TO_LEFT = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc]/

/** By the first letter, as browsers tell it with `dir="auto"`. Undefined: there is none. */
export function runsFromRight(text: string): boolean | undefined {
  const [letter] = /\p{L}/u.exec(text) ?? []
  return letter === undefined ? undefined : RIGHT_TO_LEFT.test(letter)
}
