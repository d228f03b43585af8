import {
  AlignCenter,
  AlignLeft,
  AlignRight,
  Check,
  ChevronDown,
  Copy,
  GripHorizontal,
  GripVertical,
  Pencil,
  Plus,
  Trash2,
  Unlink,
  X,
  type LucideIcon,
} from '@lucide/vue'
import type { CodeMirrorFeatureConfig } from '@milkdown/crepe/feature/code-mirror'
import type { LatexFeatureConfig } from '@milkdown/crepe/feature/latex'
import type { LinkTooltipFeatureConfig } from '@milkdown/crepe/feature/link-tooltip'
import type { ListItemFeatureConfig } from '@milkdown/crepe/feature/list-item'
import type { TableFeatureConfig } from '@milkdown/crepe/feature/table'
import { h, render } from 'vue'
import { translate, type MessageKey } from '../text/translate.ts'

/** How the editor's controls look and what they are called, in the user's language. */
export interface EditorControls {
  link: LinkTooltipFeatureConfig
  listItem: ListItemFeatureConfig
  table: TableFeatureConfig
  code: CodeMirrorFeatureConfig
  formula: LatexFeatureConfig
}

export function describeControls(): EditorControls {
  return {
    link: {
      linkIcon: draw(Copy, 'desktop.shared.editor.copyLink'),
      editButton: draw(Pencil, 'desktop.shared.editor.editLink'),
      removeButton: draw(Unlink, 'desktop.shared.editor.removeLink'),
      confirmButton: draw(Check, 'desktop.shared.editor.apply'),
      inputPlaceholder: translate('desktop.shared.editor.pasteLink'),
    },
    // Drawn as in a text for reading.
    listItem: {
      bulletIcon: '<i class="markdown-bullet"></i>',
      checkBoxCheckedIcon: '<i class="markdown-task-mark is-done"></i>',
      checkBoxUncheckedIcon: '<i class="markdown-task-mark"></i>',
    },
    table: {
      addRowIcon: draw(Plus, 'desktop.shared.editor.insertRow'),
      addColIcon: draw(Plus, 'desktop.shared.editor.insertColumn'),
      deleteRowIcon: draw(Trash2, 'desktop.shared.editor.deleteRow'),
      deleteColIcon: draw(Trash2, 'desktop.shared.editor.deleteColumn'),
      alignLeftIcon: draw(AlignLeft, 'desktop.shared.editor.alignLeft'),
      alignCenterIcon: draw(AlignCenter, 'desktop.shared.editor.alignCenter'),
      alignRightIcon: draw(AlignRight, 'desktop.shared.editor.alignRight'),
      colDragHandleIcon: draw(GripHorizontal),
      rowDragHandleIcon: draw(GripVertical),
    },
    code: {
      expandIcon: draw(ChevronDown),
      clearSearchIcon: draw(X),
      searchPlaceholder: translate('desktop.shared.editor.codeLanguage'),
      noResultText: translate('desktop.shared.editor.noLanguage'),
      copyText: translate('desktop.shared.common.copy'),
      previewToggleText: (previewOnly) =>
        previewOnly ? translate('desktop.shared.editor.edit') : translate('desktop.shared.editor.hidePreview'),
    },
    formula: { inlineEditConfirm: draw(Check, 'desktop.shared.editor.apply') },
  }
}

/** The framework takes icons as markup. A name is for those whose button has none. */
function draw(icon: LucideIcon, name?: MessageKey): string {
  const label = name && translate(name)
  const place = document.createElement('div')
  const drawing = h(icon, { size: 16, strokeWidth: 1.75, 'aria-hidden': 'true' })
  const named = { role: 'img', 'aria-label': label, 'aria-description': '', title: label }
  render(label ? h('span', named, [drawing]) : drawing, place)
  return place.innerHTML
}
