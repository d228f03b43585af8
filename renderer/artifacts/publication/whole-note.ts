/*
 * Writes the pictures and diagrams of a Markdown note into its text as data addresses. The parser
 * is used only to find where things stand: the pieces between replacements are cut from the source
 * unchanged, so the note isn't reformatted. Files named by plain links are reported as left
 * behind.
 */
import type { Definition, Image, Link, Nodes } from 'mdast'
import { fromMarkdown } from 'mdast-util-from-markdown'
import { isDiagramLanguage } from '../../shell/markdown/diagram-renderer.ts'
import { drawDiagram } from '../../shell/markdown/draw-diagram.ts'
import { pathBeside } from '../model/path-beside.ts'
import type { BroughtFiles } from './brought-files.ts'

/** The Markdown text with its pictures and diagrams in it. The path of the note starts at the workspace. */
export async function writeWholeNote(markdown: string, notePath: string, files: BroughtFiles): Promise<string> {
  const nodes = [...nodesOf(fromMarkdown(markdown))]
  // A definition such as "[b]: b.png" doesn't tell what it is for; it counts as a picture if some
  // image refers to its identifier.
  const pictures = new Set(nodes.flatMap((node) => (node.type === 'imageReference' ? node.identifier : [])))
  let end = 0
  const pieces: string[] = []
  // Must be called in the order of the text, because each call first copies what lies between the
  // last replacement and this one. Replaced nodes don't overlap: a link itself is never replaced,
  // so a picture within it still can be.
  const replace = ({ position }: Nodes, write: (written: string) => string) => {
    const { start, end: after } = position!
    pieces.push(markdown.slice(end, start.offset), write(markdown.slice(start.offset, after.offset)))
    end = after.offset!
  }
  for (const node of nodes) {
    if (node.type === 'code' && isDiagramLanguage(node.lang ?? '')) {
      // One that can't be drawn stays as it is written, as its owner sees it.
      const picture = await drawDiagram(node.value).catch(() => undefined)
      if (picture) replace(node, () => `![](data:image/svg+xml;base64,${new TextEncoder().encode(picture).toBase64()})`)
    }
    if (node.type !== 'image' && node.type !== 'link' && node.type !== 'definition') continue
    const path = pathBeside(notePath, node.url)
    if (!path) continue
    const isPicture = node.type === 'image' || (node.type === 'definition' && pictures.has(node.identifier))
    const file = isPicture ? await files.bring([straight(path)]) : null
    if (!isPicture) files.leave(straight(path))
    // A file that wasn't brought, or isn't an image, keeps its address as written.
    if (!file?.mediaType.startsWith('image/')) continue
    replace(node, (written) => withAddress(node, written, `data:${file.mediaType};base64,${file.base64}`))
  }
  return [...pieces, markdown.slice(end)].join('')
}

/** In the order of the text. */
function* nodesOf(node: Nodes): Generator<Nodes> {
  yield node
  if ('children' in node) for (const child of node.children) yield* nodesOf(child)
}

/**
 * Keeps the label as its writer typed it and renews only what follows the separator. The title is
 * written again in double quotes, with those inside it escaped.
 */
function withAddress({ type, title }: Image | Link | Definition, written: string, address: string): string {
  const separator = type === 'definition' ? ']:' : ']('
  const name = written.slice(0, written.lastIndexOf(separator) + separator.length)
  const words = title ? ` "${title.replaceAll('"', '\\"')}"` : ''
  return type === 'definition' ? `${name} ${address}${words}` : `${name}${address}${words})`
}

/** Without steps back. */
function straight(path: string): string {
  const steps: string[] = []
  for (const step of path.split('/')) {
    if (step === '..' && steps.length > 0 && steps.at(-1) !== '..') steps.pop()
    else if (step !== '.') steps.push(step)
  }
  return steps.join('/')
}
