import { commandsCtx, nodeViewCtx } from '@milkdown/kit/core'
import type { Ctx } from '@milkdown/kit/ctx'
import { listItemSchema, splitListItemCommand } from '@milkdown/kit/preset/commonmark'
import type { Transaction } from '@milkdown/kit/prose/state'
import type { EditorView } from '@milkdown/kit/prose/view'
import { $view } from '@milkdown/kit/utils'

/**
 * The framework's items put the caret back to where it was when they came, one picture later. Whoever had typed a letter
 * by then would go on in front of it.
 */
export const leaveCaretWhereItIs = $view(listItemSchema.node, (ctx) => {
  const [, draw] = ctx.get(nodeViewCtx).findLast(([name]) => name === listItemSchema.node.id)!
  /** What the items see of the editor. Framework and items know each other by it, so there is only one. */
  let seen: EditorView | undefined
  return (node, view, ...others) => {
    const dispatch = (tr: Transaction) => {
      if (tr.docChanged) view.dispatch(tr)
    }
    seen ??= new Proxy(view, { get: (_, name) => (name === 'dispatch' ? dispatch : Reflect.get(view, name, view)) })
    return draw(node, seen, ...others)
  }
})

/** An item that is begun behind a finished task would be finished, too. */
export function beginTasksOpen(ctx: Ctx): void {
  const commands = ctx.get(commandsCtx)
  const split = commands.get(splitListItemCommand.key)
  commands.remove(splitListItemCommand.key)
  commands.create(splitListItemCommand.key, () => (state, dispatch, view) => {
    const isAtStart = state.selection.$from.parentOffset === 0
    const openNewItem = (tr: Transaction) => {
      const { $from } = tr.selection
      const isAbove = isAtStart && $from.parent.content.size > 0
      const place = $from.before(-1)
      const item = isAbove ? tr.doc.resolve(place).nodeBefore : tr.doc.nodeAt(place)
      if (item?.attrs['checked']) tr.setNodeAttribute(isAbove ? place - item.nodeSize : place, 'checked', false)
      dispatch?.(tr)
    }
    return split()(state, dispatch && openNewItem, view)
  })
}

/** The framework puts each item into a block of its own, without which screen readers would find no items. */
export function watchListItems(root: HTMLElement): MutationObserver {
  const describe = () => {
    for (const block of root.querySelectorAll('.milkdown-list-item-block:not([role])')) {
      block.setAttribute('role', 'listitem')
    }
    for (const item of root.querySelectorAll('.milkdown-list-item-block > li:not([role])')) {
      item.setAttribute('role', 'none')
    }
  }
  const observer = new MutationObserver(describe)
  observer.observe(root, { childList: true, subtree: true })
  describe()
  return observer
}
