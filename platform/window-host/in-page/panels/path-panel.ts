/*
 * Draws the contents of one folder as a form for saving a file or choosing folders, and passes
 * what the user does to `tell`. It reads no folders itself: going elsewhere is an `enter` answer,
 * and another folder's contents need a new drawing. Choices and typed text live only as long as
 * one drawing.
 */
import type { PanelAnswer, PathPanel } from '../wire.ts'
import { create, type Layer } from './panel-layer.ts'
import { panelTexts } from './panel-texts.ts'

export function drawPathQuestion(layer: Layer, panel: PathPanel, tell: (answer: PanelAnswer) => void): void {
  const { purpose, folder, entries, parent, many, problem } = panel
  const isSaving = purpose === 'save'
  const texts = panelTexts()
  // Holds paths, not names, since these are what the answer carries.
  const chosen = new Set<string>()

  const place = create('input', { value: folder, spellcheck: false, ariaLabel: texts.folder })
  // This button, the rows and the cancel button are of type `button`, which leaves `confirm` as
  // the only one that submits, also when Enter is pressed in an input.
  const up = create('button', { type: 'button', textContent: '↑', ariaLabel: texts.parentFolder })
  up.disabled = parent === null
  up.onclick = () => parent !== null && tell({ enter: parent })
  const fileName = create('input', { value: panel.fileName, spellcheck: false, ariaLabel: texts.fileName })
  const confirm = create('button', { className: 'primary', textContent: isSaving ? texts.save : texts.choose })
  const cancel = create('button', {
    type: 'button',
    textContent: texts.cancel,
    onclick: () => tell({ dismissed: true }),
  })

  function drawRow({ name, path, isFolder }: PathPanel['entries'][number]): HTMLElement {
    // When choosing folders, files are shown but cannot be pressed. When saving they can, to take
    // over their name.
    const row = create('button', { type: 'button', disabled: !isFolder && !isSaving, role: 'option' })
    row.append(create('span', { className: isFolder ? 'folder' : 'file' }), name)
    row.ondblclick = () => isFolder && tell({ enter: path })
    row.onclick = () => {
      if (!isFolder) fileName.value = name
      if (isSaving) return
      // Must be read before the set is cleared, or a second click could not undo a choice. With
      // one folder allowed and A chosen, a click on B leaves B alone, and another click on B
      // leaves nothing.
      const wasChosen = chosen.has(path)
      if (!many) chosen.clear()
      if (wasChosen) chosen.delete(path)
      else chosen.add(path)
      // The buttons stand in the order of `entries`, one for each, so the index finds the path.
      // All are marked anew because a click may have cleared another row.
      list.querySelectorAll('button').forEach((other, index) => {
        other.ariaSelected = String(chosen.has(entries[index]!.path))
      })
    }
    return row
  }
  const list = create('div', { className: 'list', role: 'listbox' }, ...entries.map(drawRow))
  if (entries.length === 0) list.append(create('p', { textContent: texts.emptyFolder }))

  const form = create(
    'form',
    { className: 'surface' },
    create('h1', { textContent: isSaving ? texts.saveAs : many ? texts.chooseFolders : texts.chooseFolder }),
    create('div', { className: 'line' }, up, place),
    list,
    ...(isSaving ? [create('label', { className: 'line' }, texts.name, fileName)] : []),
    create(
      'footer',
      {},
      create('p', { className: 'problem', textContent: problem ? texts[problem] : '' }),
      cancel,
      confirm,
    ),
  )
  form.onsubmit = (event) => {
    event.preventDefault()
    // A changed folder goes first: if `/home` was shown and `/home/work` is typed, submitting
    // enters that folder and neither saves nor chooses yet. With no row chosen, the folder shown
    // is itself the choice.
    if (place.value !== folder) tell({ enter: place.value })
    else if (isSaving) tell({ save: fileName.value })
    else tell({ choose: chosen.size > 0 ? [...chosen] : [folder] })
  }
  form.onkeydown = ({ key }) => {
    if (key === 'Escape') tell({ dismissed: true })
  }
  // Must come before the focus is set, as an element outside the document cannot take it.
  layer.show(STYLE, create('div', { className: 'veil' }, form))
  // The whole suggested name is selected, so typing replaces it.
  if (isSaving) fileName.select()
  else confirm.focus()
}

/**
 * The rule for `aria-selected=true` is what makes a chosen row visible, so it depends on the value
 * that a row's click sets.
 */
const STYLE = `
form {
  width: min(620px, 94vw); height: min(500px, 90vh); padding: 18px;
  display: flex; flex-direction: column; gap: 10px;
}
h1 { margin: 0; font-size: 15px; font-weight: 600; }
.line { display: flex; align-items: center; gap: 8px; }
input {
  flex: 1; min-width: 0; font: inherit; color: inherit; background: transparent; padding: 5px 9px;
  border: 1px solid var(--line); border-radius: 7px;
}
.list { flex: 1; overflow: auto; border: 1px solid var(--line); border-radius: 7px; padding: 4px; }
.list button {
  display: flex; align-items: center; gap: 8px; width: 100%; border: 0; padding: 3px 8px; text-align: start;
}
.list button[aria-selected=true] { background: var(--accent); color: var(--on-accent); }
.list p { margin: 12px; color: var(--muted); }
.folder, .file { width: 15px; height: 12px; border-radius: 2px; flex: none; }
.folder {
  background:
    linear-gradient(#e9b44c 0 0) 0 3px / 100% 9px no-repeat,
    linear-gradient(#d69c2f 0 0) 0 0 / 55% 5px no-repeat;
}
.file { width: 10px; margin: 0 3px 0 2px; border: 1px solid var(--muted); }
footer { display: flex; justify-content: flex-end; align-items: center; gap: 8px; }
.problem { flex: 1; margin: 0; color: light-dark(#b3261e, #f2857d); }
`
