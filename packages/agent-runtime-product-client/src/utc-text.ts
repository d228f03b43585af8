const DAY = 86_400_000
/** A hundred million days before and after 1970, as far as a `Date` reaches. */
const LAST_TIME = DAY * 100_000_000

/** The last day that was written, as "2023-11-14T". Replies hold thousands of times, most of them of few days. */
let day = { start: NaN, text: '' }

/** What a `Date` writes in ISO form, several times as fast. Times that it doesn't reach have no text. */
export function utcText(milliseconds: number): string | undefined {
  if (Math.abs(milliseconds) > LAST_TIME) return undefined
  const start = Math.floor(milliseconds / DAY) * DAY
  if (start !== day.start) day = { start, text: new Date(start).toISOString().replace('00:00:00.000Z', '') }
  return day.text + timeOfDay(milliseconds - start)
}

const ZERO = 48
const COLON = 58
const POINT = 46
const Z = 90

function timeOfDay(milliseconds: number): string {
  const hour = Math.floor(milliseconds / 3_600_000)
  const minute = Math.floor(milliseconds / 60_000) % 60
  const second = Math.floor(milliseconds / 1000) % 60
  const rest = milliseconds % 1000
  // Codes are cut to whole numbers.
  return String.fromCharCode(
    ZERO + hour / 10,
    ZERO + (hour % 10),
    COLON,
    ZERO + minute / 10,
    ZERO + (minute % 10),
    COLON,
    ZERO + second / 10,
    ZERO + (second % 10),
    POINT,
    ZERO + rest / 100,
    ZERO + ((rest / 10) % 10),
    ZERO + (rest % 10),
    Z,
  )
}
