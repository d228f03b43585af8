/*
 * Turns what a model has written for the authoring tool into a checked `AuthorCall`.
 * `readAuthorCall` first brings loose input into the strict form by the `meant…` functions, then
 * refuses names that the schema lacks, and then checks the values against it. This order matters,
 * since the schema describes the strict form alone. `objectOf`, `listOf` and `withoutNulls` do the
 * groundwork at each level.
 */
import type { Page } from '@quillstead/office-engine/writing/page'
import { isJsonObject, type JsonObject, ownMember } from '@quillstead/types/json-object'
import { type Static, type TObject, type TSchema, Type } from '@sinclair/typebox'
import type { SlideEdit } from '../../presentations/deck-work.ts'
import { parseLoosely } from '../../tool-contract/loose-json.ts'
import { ToolFailure } from '../../tool-contract/tool-failure.ts'
import { checkArguments } from '../../tool-contract/tool.ts'

export const OPERATIONS = [
  'describe',
  'template',
  'begin',
  'open',
  'read',
  'edit',
  'compile',
  'review',
  'publish',
] as const

export type Operation = (typeof OPERATIONS)[number]

/**
 * `Word` is inferred from the literals, so the static types become unions of these words instead
 * of `string`.
 */
const words = <Word extends string>(...all: readonly Word[]) => Type.Union(all.map((word) => Type.Literal(word)))
const text = () => Type.Optional(Type.String())

/** Also null, where a line has a gap. */
const NUMBER = Type.Any({ type: 'number' })

const CHART = Type.Object({
  type: words('column', 'stacked', 'bar', 'line', 'pie', 'doughnut'),
  unit: text(),
  categories: Type.Array(Type.String()),
  series: Type.Array(Type.Object({ name: Type.String(), values: Type.Array(NUMBER) })),
})

const PAGE = Type.Object({
  layout: text(),
  title: text(),
  text: text(),
  items: Type.Optional(Type.Array(Type.String())),
  notes: text(),
  table: Type.Optional(Type.Array(Type.Array(Type.String()))),
  chart: Type.Optional(CHART),
  picture: text(),
})

const EDIT = Type.Object({
  action: Type.Optional(words('add', 'set', 'move', 'remove')),
  page_id: text(),
  at: Type.Optional(Type.Integer()),
  page: Type.Optional(PAGE),
})

const PARAMETERS = Type.Object({
  title: text(),
  template_ref: text(),
  artifact_id: text(),
  path: text(),
  draft_id: text(),
  pointer: text(),
  operations: Type.Optional(Type.Array(EDIT)),
  decision: text(),
  findings: Type.Optional(Type.Array(Type.String())),
})

/** Every field has its name here: models guess at a form that they have to remember, and providers want names. */
export const AUTHOR_SCHEMA = Type.Object({ operation: words(...OPERATIONS), parameters: Type.Optional(PARAMETERS) })
export const DESCRIBE_SCHEMA = Type.Object({ operation: words('describe') })

/**
 * `operations` is a list here even when the model has given none, so the operations can go through
 * it unasked.
 */
export type AuthorParameters = Omit<Static<typeof PARAMETERS>, 'operations'> & { operations: SlideEdit[] }

export interface AuthorCall {
  operation: Operation
  parameters: AuthorParameters
}

/** Takes what is meant, and refuses by its name what nothing is known of: whatever is dropped would be missing. */
export function readAuthorCall(args: unknown): AuthorCall {
  const { operation: name, parameters: given, ...beside } = objectOf(args)
  const operation = OPERATIONS.find((one) => one === name)
  if (!operation) throw new ToolFailure(`There is no operation “${String(name)}”. There are: ${OPERATIONS.join(', ')}`)
  // Fields beside `parameters` count as parameters, and win over fields of the same name inside.
  const { pages, operations, ...rest }: JsonObject = { ...objectOf(given), ...beside }
  // Slides under `pages` are wrapped as edits and come before those in `operations`.
  const edits = [...listOf(pages).map((page) => ({ page })), ...listOf(operations)].map(meantEdit)
  const meant = { ...withoutNulls(rest), ...(edits.length > 0 && { operations: edits }) }
  // Stray fields have been moved by now: `{ subtitle: 'A' }` in an operation has become a field of
  // its page, and is refused as unknown in “page”.
  requireKnown(PARAMETERS, meant, 'parameters')
  const { operations: wanted = [], ...parameters } = checkArguments(PARAMETERS, meant)
  return { operation, parameters: { ...parameters, operations: wanted.map(withAction) } }
}

/**
 * Members that are missing are left out rather than set to undefined. An edit without an action is
 * an `add`, even if it has a `page_id`.
 */
function withAction({ action, page, page_id, ...edit }: Static<typeof EDIT>): SlideEdit {
  return {
    ...edit,
    action: action ?? 'add',
    ...(page_id !== undefined && { page_id }),
    ...(page && { page: page as Page }),
  }
}

/** The fields of a slide may stand beside "page". */
function meantEdit(edit: unknown): unknown {
  const { action, page_id, at, page, ...beside } = withoutNulls(objectOf(edit))
  const fields = { ...objectOf(page), ...beside }
  // Models may write an id as a number, while the schema wants a text: 256 becomes `256` in
  // quotes.
  const place = { action, page_id: page_id === undefined ? undefined : String(page_id), at }
  // An edit without any field of a slide, such as a removal, gets no `page` instead of an empty
  // one.
  return withoutNulls({ ...place, page: Object.keys(fields).length > 0 ? meantPage(fields) : undefined })
}

function meantPage(page: JsonObject): JsonObject {
  const { items, table, chart, ...rest } = withoutNulls(page)
  return withoutNulls({
    ...rest,
    items: items === undefined ? undefined : listOf(items).map(linesOf),
    table: table === undefined ? undefined : meantTable(listOf(table)),
    chart: chart === undefined ? undefined : meantChart(withoutNulls(objectOf(chart))),
  })
}

/** An item that is written as an object has a line for each of its values. */
function linesOf(item: unknown): string {
  if (Array.isArray(item)) return item.map(linesOf).join('\n')
  // `{ figure: '€ 412 k', label: 'revenue' }` becomes two lines, in the order in which they are
  // written. Null and undefined become an empty text.
  return isJsonObject(item) ? Object.values(item).map(linesOf).join('\n') : String(item ?? '')
}

/** Rows may be objects, whose names are the heads of the columns. */
function meantTable(rows: readonly unknown[]): unknown {
  // `every` holds for an empty list too, so without the check of the length a table without rows
  // would gain an empty head row.
  const areObjects = rows.length > 0 && rows.every(isJsonObject)
  if (!areObjects) return rows.map((row) => listOf(row).map(linesOf))
  // The heads are gathered from all rows, in the order in which they first appear. A row that
  // lacks one gets an empty cell there, which keeps the columns in line.
  const heads = [...new Set(rows.flatMap((row) => Object.keys(row)))]
  return [heads, ...rows.map((row) => heads.map((head) => linesOf(row[head])))]
}

function meantChart({ series, ...chart }: JsonObject): JsonObject {
  const meantSeries = listOf(series).map((one) => {
    const { values, ...rest } = objectOf(one)
    // The schema demands a name, so an empty one stands first, and a given one replaces it.
    return { name: '', ...rest, values: listOf(values).map(numberOf) }
  })
  return { ...chart, series: meantSeries }
}

/** What stands around a number goes into the unit. Commas may part thousands, or stand for the point. */
function numberOf(value: unknown): number | null {
  if (value === null || typeof value === 'number') return value
  const digits = String(value)
    .replace(/[\s'’%€$£¥]/g, '')
    .replace('−', '-')
  // If the commas don't part groups of three, points with another mark after them are dropped, and
  // the first comma becomes the point: `-1.234,5` turns into `-1234,5` and then -1234.5. `1.200`
  // has no later mark and stays 1.2.
  const hasGroups = /^-?\d{1,3}(,\d{3})+(\.\d+)?$/.test(digits)
  const plain = hasGroups ? digits.replaceAll(',', '') : digits.replaceAll(/\.(?=.*[.,])/g, '').replace(',', '.')
  // `Number('')` is 0, so a text without digits would pass as a zero if it weren't excluded.
  if (plain !== '' && Number.isFinite(Number(plain))) return Number(plain)
  throw new ToolFailure(`The values of a chart are numbers, and “${String(value)}” is none. Its unit goes into “unit”.`)
}

function requireKnown(schema: TSchema, value: unknown, place: string): void {
  // Goes down only where value and schema have the same shape. A value of the wrong type is left
  // to `checkArguments`.
  if (schema.type === 'array' && Array.isArray(value)) {
    for (const element of value) requireKnown((schema as unknown as { items: TSchema }).items, element, place)
  } else if (schema.type === 'object' && isJsonObject(value)) {
    const { properties } = schema as TObject
    for (const [name, member] of Object.entries(value)) {
      const known = ownMember(properties, name)
      if (known) requireKnown(known, member, name)
      else throw new ToolFailure(`There is no “${name}” in ${place}. There are: ${Object.keys(properties).join(', ')}`)
    }
  }
}

/** Small models write objects and lists as texts. */
function objectOf(value: unknown): JsonObject {
  // Whatever is no object in the end counts as an empty one, so callers can take it apart at once.
  const parsed = typeof value === 'string' ? parseLoosely(value) : value
  return isJsonObject(parsed) ? parsed : {}
}

function listOf(value: unknown): unknown[] {
  if (value === undefined || value === null) return []
  // Only a text that starts with a bracket is read as a list. `One` becomes a list of that one
  // text.
  const parsed = typeof value === 'string' && /^\s*\[/.test(value) ? (parseLoosely(value) ?? value) : value
  return Array.isArray(parsed) ? parsed : [parsed]
}

/**
 * Works on the topmost level alone, so each level calls it for itself. Callers can set a member to
 * undefined to leave it out.
 */
function withoutNulls(value: JsonObject): JsonObject {
  return Object.fromEntries(Object.entries(value).filter(([, member]) => member !== null && member !== undefined))
}
