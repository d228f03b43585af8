/**
 * What is made of an object, made once for as long as the object lives. Screens redraw whatever isn't the same object as
 * before, so whoever changes something on its way to them keeps what came of it.
 */
export function oncePer<Subject extends WeakKey, Result>(
  make: (subject: Subject) => Result,
): (subject: Subject) => Result {
  const results = new WeakMap<Subject, { readonly result: Result }>()
  return (subject) => {
    let made = results.get(subject)
    if (!made) results.set(subject, (made = { result: make(subject) }))
    return made.result
  }
}

/** The same for what more than one object goes into: it is made anew as soon as one of the others is another one. */
export class StableResults<Subject extends WeakKey, Result> {
  readonly #made = new WeakMap<Subject, { readonly parts: readonly unknown[]; readonly result: Result }>()

  of(subject: Subject, parts: readonly unknown[], make: () => Result): Result {
    const made = this.#made.get(subject)
    if (made && areSame(made.parts, parts)) return made.result
    const result = make()
    this.#made.set(subject, { parts, result })
    return result
  }
}

function areSame(left: readonly unknown[], right: readonly unknown[]): boolean {
  if (left.length !== right.length) return false
  for (let index = 0; index < left.length; index++) if (left[index] !== right[index]) return false
  return true
}
