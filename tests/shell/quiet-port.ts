import { randomInt } from 'node:crypto'

/** For what begins to listen later, or ends before others look for it: systems give nobody a port below 32768. */
export function quietPort(): number {
  return randomInt(20_000, 32_768)
}
