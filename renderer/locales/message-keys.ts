import type english from './desktop/en-US.ts'
import type personalAgent from './personal-agent/en-US.json'

type Texts = typeof english & { personalAgent: typeof personalAgent }

/** The dotted path of a text: "desktop.shared.common.cancel". */
export type MessageKey = Leaf<Texts>

/** The dotted path of a group of texts, whose members a value from outside names. */
export type MessageGroup = Group<Texts>

type Leaf<Node, Path extends string = ''> = {
  [Key in keyof Node & string]: Node[Key] extends string ? `${Path}${Key}` : Leaf<Node[Key], `${Path}${Key}.`>
}[keyof Node & string]

type Group<Node, Path extends string = ''> = {
  [Key in keyof Node & string]: Node[Key] extends string ? never : `${Path}${Key}` | Group<Node[Key], `${Path}${Key}.`>
}[keyof Node & string]
