import { setCustomComponents } from 'markstream-vue'
import { MarkdownNodeDrawing } from './node-drawings.ts'
import QuillsteadCodeBlockNode from './QuillsteadCodeBlockNode.vue'

/** The name under which the renderer finds the components below. */
export const NODE_SCOPE = 'quillstead'

const DRAWN = [
  'paragraph',
  'heading',
  'blockquote',
  'thematic_break',
  'list',
  'table',
  'math_block',
  'footnote',
  'text',
  'link',
  'image',
  'html_block',
]

let areRegistered = false

export function registerNodeComponents(): void {
  if (areRegistered) return
  areRegistered = true
  setCustomComponents(NODE_SCOPE, {
    ...Object.fromEntries(DRAWN.map((type) => [type, MarkdownNodeDrawing])),
    // For some languages the renderer would show diagrams of its own.
    code_block: QuillsteadCodeBlockNode,
    mermaid: QuillsteadCodeBlockNode,
    infographic: QuillsteadCodeBlockNode,
    d2: QuillsteadCodeBlockNode,
  })
}
