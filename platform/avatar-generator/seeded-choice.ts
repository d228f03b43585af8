/** Chooses one of the options for a feature of the drawing: always the same one for the same seed. */
export type Choose = <Option>(feature: string, options: readonly [Option, ...Option[]]) => Option

/** Features are chosen independently, so a drawing may gain one without changing the others. */
export function createSeededChoice(seed: string): Choose {
  return (feature, options) => options[hash(`${feature}\n${seed}`) % options.length] ?? options[0]
}

/** 32 bits, well mixed: short seeds that differ in one letter give unrelated numbers. */
function hash(text: string): number {
  let bits = 0x811c9dc5
  for (let index = 0; index < text.length; index++) bits = Math.imul(bits ^ text.charCodeAt(index), 0x01000193)
  bits = Math.imul(bits ^ (bits >>> 16), 0x85ebca6b)
  bits = Math.imul(bits ^ (bits >>> 13), 0xc2b2ae35)
  return (bits ^ (bits >>> 16)) >>> 0
}
