/**
 * Rebuilds a parsed tree depth first without changing the one passed in, with one object counter
 * for the whole call and a depth for each branch, either of which throws when it passes its limit.
 */
const MAX_OBJECTS = 50_000
const GREATEST_DEPTH = 96

const RESOURCES = new Set<unknown>(['image', 'link', 'html_inline', 'html_block'])
const TEXT_FIELDS = ['raw', 'content', 'alt', 'title', 'src', 'href']

/** A copy of the tree in which whatever loads or opens something is text. Trees without measure are refused. */
export function neutraliseResourceNodes<Tree>(tree: Tree): Tree {
  let objects = 0

  function copy(value: unknown, depth: number): unknown {
    if (typeof value !== 'object' || value === null) return value
    objects += 1
    if (objects > MAX_OBJECTS || depth > GREATEST_DEPTH) throw new Error('Markdown document exceeds rendering bounds')
    if (Array.isArray(value)) return value.map((element) => copy(element, depth + 1))
    const node = value as Record<string, unknown>
    if (RESOURCES.has(node['type'])) {
      const texts = TEXT_FIELDS.map((field) => node[field])
      // The first field that holds a string wins, even an empty one, and the children of the node
      // are dropped uncopied.
      return { type: 'text', content: texts.find((text) => typeof text === 'string') ?? '' }
    }
    return Object.fromEntries(Object.entries(node).map(([name, field]) => [name, copy(field, depth + 1)]))
  }

  return copy(tree, 0) as Tree
}
