/*
 * Finds sentences of failures that the catalog doesn't know. Each source below platform/ is
 * parsed, and the message of every ToolFailure is worked out without running the code. textsOf
 * follows branches, templates and constants and returns all possible texts, which joined combines.
 * What is left after the look into the catalog becomes a fault with file and line.
 */
import { readFileSync } from 'node:fs'
import path from 'node:path'
import { type Expression, parseSync, type Program, Visitor } from 'oxc-parser'
import { createSentenceFinder, type Sentences } from '../../renderer/locales/known-sentences.ts'
import { sourceFiles } from './source-files.ts'

const SENTENCES = 'renderer/locales/desktop/en-US/desktop/deviceFailures.json'

/** People read why a step has failed, so every such sentence has its words in the catalogs. */
export function checkFailureWords(root: string): string[] {
  const sentences = JSON.parse(readFileSync(path.join(root, SENTENCES), 'utf8')) as Sentences
  // Whatever is passed on has its words where it is said first.
  const find = createSentenceFinder({ ...sentences, passedOn: { gap: GAP } })
  return sourceFiles(root, 'platform')
    .filter((file) => !/\.(test|fixture)\.ts$/.test(file))
    .flatMap((file) =>
      failuresIn(readFileSync(path.join(root, file), 'utf8'))
        .filter(({ sentence }) => !find(sentence))
        .map(
          ({ sentence, line }) => `${file}:${line} says “${sentence}”, which ${SENTENCES} and its Chinese file lack`,
        ),
    )
}

/** What `new ToolFailure(…)` says. What is only known when it runs is a gap. */
export function failuresIn(source: string): { sentence: string; line: number }[] {
  // Spares the parsing of files that make no such failure.
  if (!source.includes('new ToolFailure(')) return []
  const { program } = parseSync('source.ts', source)
  const constants = constantsOf(program)
  const found: { sentence: string; line: number }[] = []
  new Visitor({
    NewExpression({ callee, arguments: [message], start }) {
      // Only the first argument is read, as the message. A call without one says nothing.
      if (callee.type !== 'Identifier' || callee.name !== 'ToolFailure' || !message) return
      // Counts from 1: the text before the call has one piece more than it has line breaks.
      const line = source.slice(0, start).split('\n').length
      for (const sentence of textsOf(message as Expression, constants)) found.push({ sentence, line })
    },
  }).visit(program)
  return found
}

/**
 * Stands below its users, which is fine as they read it only when called, after the module has
 * been run.
 */
const GAP = '…'

function constantsOf({ body }: Program): Map<string, Expression> {
  const constants = new Map<string, Expression>()
  for (const statement of body) {
    // Only the top level is read, with or without export. A name declared within a function
    // becomes a gap.
    const declaration = statement.type === 'ExportNamedDeclaration' ? statement.declaration : statement
    if (declaration?.type !== 'VariableDeclaration') continue
    for (const { id, init } of declaration.declarations)
      if (id.type === 'Identifier' && init) constants.set(id.name, init)
  }
  return constants
}

/** All that an expression may come to. */
function textsOf(node: Expression, constants: ReadonlyMap<string, Expression>): string[] {
  switch (node.type) {
    case 'Literal':
      return [String(node.value)]
    case 'TemplateLiteral': {
      // A template has one more piece of text than it has expressions, so the last is paired with
      // an empty text. In the test, the second piece and HINT give " is old. Read it again."
      const parts = node.quasis.map(({ value }, index) => {
        const held = node.expressions[index]
        return (held ? textsOf(held, constants) : ['']).map((text) => `${value.cooked}${text}`)
      })
      return joined(parts)
    }
    case 'BinaryExpression':
      return joined([textsOf(node.left as Expression, constants), textsOf(node.right, constants)])
    case 'ConditionalExpression':
      return [node.consequent, node.alternate].flatMap((branch) => textsOf(branch, constants))
    case 'Identifier': {
      // A constant may be built from others, so it is followed in turn. Parameters and imports are
      // unknown here.
      const constant = constants.get(node.name)
      return constant ? textsOf(constant, constants) : [GAP]
    }
    default:
      return [GAP]
  }
}

function joined(parts: string[][]): string[] {
  // Each start is combined with each end: [a, b] and [c, d] give ac, ad, bc and bd. It begins with
  // one empty text, because an empty list would leave nothing to combine.
  return parts.reduce((starts, ends) => starts.flatMap((start) => ends.map((end) => start + end)), [''])
}
