/*
 * Checks the validator against the real schema table with generated payloads instead of written
 * examples. One generator builds payloads that fit a schema; the first property expects them to
 * pass, and the second spoils a single field and looks for its name in the message. A new table
 * entry is thus covered without a new test.
 */
import * as fc from 'fast-check'
import { expect, it } from 'vitest'
import { QUILLSTEAD_COMMAND_SCHEMAS, type CommandSchema, type PayloadFieldType } from './payload-schemas.ts'
import { validateQuillsteadCommandPayload } from './payload-validation.ts'

const schemas = Object.entries(QUILLSTEAD_COMMAND_SCHEMAS)
/**
 * The fixed seed makes each run try the same cases, so a failure can be repeated.
 */
const settings = { seed: 7, numRuns: 5000 }

it('accepts every payload that gives what its schema asks for', async () => {
  const calls = fc
    .constantFrom(...schemas)
    .chain(([command, schema]) => fittingPayload(schema).map((payload): [string, object] => [command, payload]))
  await fc.assert(
    fc.property(calls, ([command, payload]) => {
      expect(validateQuillsteadCommandPayload(command, payload)).toBeNull()
    }),
    settings,
  )
})

it('names the field whose value has the wrong type, and the one that is missing', async () => {
  // constantFrom throws when it has nothing to choose from, which a schema without fields would
  // cause below.
  const schemasWithFields = schemas.filter(([, { fields }]) => Object.keys(fields).length > 0)
  const calls = fc.constantFrom(...schemasWithFields).chain(([command, schema]) =>
    fc.record({
      command: fc.constant(command),
      payload: fittingPayload(schema),
      field: fc.constantFrom(...Object.entries(schema.fields)),
      wrong: fc.oneof(fc.constant(null), fc.constant(NaN), fc.constant(7n), fc.array(fc.integer())),
    }),
  )
  await fc.assert(
    fc.property(calls, ({ command, payload, field: [name, rule], wrong }) => {
      // Only the one field differs from a fitting payload, so a defect that names it stems from
      // this value.
      const defectsWith = (value: unknown) =>
        validateQuillsteadCommandPayload(command, { ...payload, [name]: value })?.error.message ?? ''
      expect(defectsWith(wrong)).toContain(`${name} must be ${String(rule.type)}`)
      // The leading space tells a field's own defect from a group's: in
      // `connectionId|connection_id is required` a bar stands before the last name.
      expect(defectsWith(undefined)).toContain(rule.required ? ` ${name} is required` : '')
    }),
    settings,
  )
})

/** Fields of the right types, as few as the schema allows or more. */
function fittingPayload({ fields, requiredAny }: CommandSchema): fc.Arbitrary<object> {
  const required = Object.keys(fields).filter((name) => fields[name]?.required)
  // Picks one alias per group and makes it obligatory below; the others may appear or stay away.
  const oneOfEachGroup = fc.tuple(...requiredAny.map((names) => fc.constantFrom(...names)))
  return oneOfEachGroup.chain((chosen) =>
    fc.record(
      Object.fromEntries(Object.entries(fields).map(([name, { type }]) => [name, VALUES[type as PayloadFieldType]])),
      { requiredKeys: [...new Set([...required, ...chosen])] },
    ),
  )
}

/**
 * Narrower than the types themselves, because a chosen alias needs a text that isn't blank, and
 * the validator refuses NaN and the infinities.
 */
const VALUES: Record<PayloadFieldType, fc.Arbitrary<unknown>> = {
  string: fc.string({ minLength: 1 }).filter((text) => text.trim() !== ''),
  number: fc.double({ noNaN: true, noDefaultInfinity: true }),
  boolean: fc.boolean(),
  object: fc.oneof(fc.dictionary(fc.string(), fc.anything()), fc.uint8Array()),
  array: fc.array(fc.anything()),
}
