/** What a text is about, as far as words tell. Chinese and Japanese, which set no blanks, count by pairs of characters. */
export function wordsOf(text: string): Set<string> {
  const words = new Set<string>()
  for (const [run] of text.toLowerCase().matchAll(RUNS)) {
    if (!WITHOUT_BLANKS.test(run)) {
      if (run.length >= MIN_LENGTH && !COMMON.has(run)) words.add(run)
      continue
    }
    for (let index = 0; index < run.length - 1; index++) words.add(run.slice(index, index + 2))
  }
  return words
}

export function sharedWords(one: ReadonlySet<string>, other: ReadonlySet<string>): number {
  return one.intersection(other).size
}

const WITHOUT_BLANKS = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]/u
const RUNS =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]+|(?:(?![\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}])[\p{L}\p{M}\p{N}])+/gu

/** "PDF" tells something, "to" doesn't. */
const MIN_LENGTH = 3
const COMMON: ReadonlySet<string> = new Set(
  (
    'the and for are but not you all any can had her was one our out has him his how its may new now see two who did ' +
    'get let put say she too use that this with from have your what when will them then they there their which would ' +
    'should could about into more some only also than each does make made just like over after before please want need'
  ).split(' '),
)
