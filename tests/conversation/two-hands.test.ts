/*
 * Has a scripted agent and two windows edit the same file at once, for one file name after
 * another, and then compares the file with what was written. Each edit brings a word of its own,
 * such as `a3g` from the agent or `p3g` and `q3g` from the windows, and the writers note their
 * words in sets. `turns` makes the agent's edits through `edit_file`, while `write` sends real key
 * events. Nobody starts before both windows show the editor. The choices are seeded, the timing
 * isn't, so two runs with one seed can still differ.
 */
import { readFileSync } from 'node:fs'
import { readFile, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { call, type ReceivedRequest, type Turn } from '@quillstead/test-model-provider/turns'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { beforeAll, expect, test, vi } from 'vitest'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { keyboardOf, sendInput } from '../page/keyboard.ts'
import { drive } from '../page/page-driver.ts'
import { temporaryFolder } from '../shell/running-application.ts'
import { openChat, say, type Window } from './chat-window.ts'

/**
 * Counted for each of the three writers, so 20 means up to 60 edits to a file.
 */
const EDITS = Number(process.env['EDITS'] ?? 20)
const seed = Number(process.env['SEED'] ?? 1)
/**
 * A name must be a key of `TEXTS`, which has its first content. Its ending decides how the agent
 * and the windows write in it.
 */
const FILES = (process.env['FILES'] ?? 'letter.md,notes.txt,table.csv,tool.py').split(',')

beforeAll(prepareBuild)

const TEXTS: Record<string, string> = {
  'letter.md': '# Roof\n\nThe old roof leaks in two places.\n\n- slate\n- larch\n\nWe begin on Monday.\n',
  'notes.txt': 'Call Nordlund\nAsk for the colour\n\nWe begin on Monday\n',
  'table.csv': `what,who,ann,agent\n${'roof,tom,,\n'.repeat(6)}`,
  'tool.py': 'def one():\n    a = 1\n    return a\n\n\ndef two():\n    return one()\n',
}

test.each(FILES)('%s', { timeout: 3_600_000 }, async (name) => {
  const random = createRandom(seed)
  const folder = await temporaryFolder()
  let file = ''
  // `pending` is the edit whose result hasn't come back yet. `written` and `deleted` change only
  // when that result reports success.
  const agent = { done: 0, written: new Set<string>(), deleted: new Set<string>(), pending: undefined as undefined | { put: string; gone?: string }, failures: [] as string[] }
  const turns = (request: ReceivedRequest): Turn => {
    const last = request.body.messages.at(-1)!
    // A new message from the user carries no tool result, so an edit still pending can't be judged
    // by it and is dropped.
    if (last.role === 'user') agent.pending = undefined
    if (agent.pending) {
      const result = JSON.stringify(last.content)
      // An edit can fail because somebody changed the line after it was read. Its word then isn't
      // expected in the file, and the word it was to replace still is.
      if (result.includes('bytes_written')) {
        agent.written.add(agent.pending.put)
        if (agent.pending.gone) agent.deleted.add(agent.pending.gone)
      } else agent.failures.push(result.slice(0, 200))
      agent.pending = undefined
    }
    // `file` stays empty until the editors are open, so the greeting that starts the conversation
    // is answered without an edit.
    if (!file || agent.done >= EDITS || last.role === 'system') return ['Done.']
    // Counts attempts, not successes; otherwise failing edits could keep the agent going without
    // end.
    agent.done += 1
    const text = readFileSync(file, 'utf8')
    const edit = agentEdit(name, text, `a${agent.done}g`, agent.written, agent.deleted, random)
    agent.pending = edit
    return [call('edit_file', { path: name, old_text: edit.old, new_text: edit.next })]
  }
  const { user } = await openChat(folder, { turns })
  const { path: root } = await user.call<WorkspaceRecord>('quillstead_workspace_default', {})
  await writeFile(path.join(root, name), TEXTS[name]!)
  await say(user, 'Good morning')
  await vi.waitFor(async () => expect(await user.page.evaluate('document.body.innerText')).toContain('Done.'))
  const conversation = await user.page.evaluate<string>('location.pathname')
  await user.call('desktop_open_new_window', {})
  const page = await user.pageOf(2)
  // The page functions of `drive` replace those of the first window, so `press` acts on the second
  // page.
  const second: Window = { ...user, ...drive(page), page }
  await page.evaluate(`location.pathname === ${JSON.stringify(conversation)} || location.assign(${JSON.stringify(conversation)})`)
  // The change of address goes on after the call has returned, and the steps below need the new
  // page.
  await delay(1000)
  for (const window of [user, second]) {
    // Lets both pages behave as if they had the focus, which two windows can't have at the same
    // time.
    await sendInput(window.page, 'Emulation.setFocusEmulationEnabled', { enabled: true })
    await window.press('Files')
    await window.press('Project files')
    await open(window, name)
    await vi.waitFor(async () => expect(await window.page.evaluate(`Boolean(${EDITOR})`)).toBe(true))
  }
  // From here on the agent's turns make edits.
  file = path.join(root, name)
  await say(user, 'Go on')
  const [ann, tom] = [new Set<string>(), new Set<string>()]
  const until = async () => {
    while (agent.done < EDITS) await delay(50)
  }
  // Each writer draws from a generator of its own, so how they interleave doesn't change what each
  // of them chooses.
  await Promise.all([
    write(user, name, 'p', ann, createRandom(seed + 1), false),
    write(second, name, 'q', tom, createRandom(seed + 2), true),
    until(),
  ])
  // Worked out anew on each try below, because the result of the agent's last edit may come in
  // after `until` has ended.
  const wanted = () => [...new Set([...ann, ...tom, ...agent.written])].filter((word) => !agent.deleted.has(word)).toSorted()
  let text = ''
  try {
    await vi.waitFor(async () => {
      text = await readFile(file, 'utf8')
      // Sorted lists are compared, not sets, so a word that stands in the file twice fails just as
      // a lost one does, and so does a replaced word that has come back.
      expect((text.match(/\b[apq]\d+g\b/g) ?? []).toSorted()).toEqual(wanted())
      for (const window of [user, second]) expect(await window.page.evaluate(`document.querySelector('.changed-elsewhere') === null`)).toBe(true)
    }, { timeout: 15_000, interval: 300 })
    // Finds torn words: if `p3g` were split by another's edit, its pieces would be unknown here.
    // The `1` that Python lines end with is known from the starting text.
    const known = new Set([...(TEXTS[name]!.match(/\w+/g) ?? []), ...wanted()])
    expect((text.match(/\w+/g) ?? []).filter((word) => !known.has(word))).toEqual([])
  } finally {
    console.log(name, { ann: ann.size, tom: tom.size, agent: agent.written.size, failures: agent.failures.slice(0, 3), count: agent.failures.length })
    console.log(text)
    if (process.env['SHOTS']) for (const [index, window] of [user, second].entries()) await writeFile(`${process.env['SHOTS']}/${name}-${index}.png`, await window.page.capturePng())
  }
  await user.quit()
})

/**
 * An expression for the page, put into larger scripts as text. It finds the first editor of
 * whichever kind the file opens in; for a table that is the first cell.
 */
const EDITOR = `document.querySelector('.md-content[contenteditable=true], .cm-content[contenteditable=true], .table-editor textarea')`

function agentEdit(name: string, text: string, word: string, written: Set<string>, deleted: Set<string>, random: (most: number) => number) {
  // The closing `g` keeps `a1g` from being found within `a11g`.
  const own = [...written].filter((one) => !deleted.has(one) && text.includes(one))
  const lines = text.split('\n')
  // With more than three words of its own in the file, the agent replaces one in about a third of
  // its edits: `- slate a2g` becomes `- slate a5g`, with `a5g` as `put` and `a2g` as `gone`.
  if (own.length > 3 && random(3) === 0) {
    const gone = own[random(own.length)]!
    const line = lines.find((line) => line.includes(gone))!
    return { old: line, next: line.replace(gone, word), put: word, gone }
  }
  // New rows go directly below the header, with the word in the fourth column: `roof,tom,,a3g`.
  if (name.endsWith('.csv')) {
    const rows = lines.filter((line, at) => at > 0 && /^roof,tom,.*,$/.test(line))
    if (rows.length === 0 || random(4) === 0) return { old: lines[0]!, next: `${lines[0]}\nroof,tom,,${word}`, put: word }
    // The first of them: equal rows can't be told apart.
    const above = lines[0]!
    return { old: above, next: `${above}\nroof,tom,,${word}`, put: word }
  }
  // Keeps lines that occur once and aren't part of another line, so the old text points to one
  // place. `- slate` drops out once `- slate a1g` exists beside it. If none is left, `random(0)`
  // is NaN, the lookup finds nothing and the first line is used.
  const places = lines.filter((line) => line.trim() && lines.filter((other) => other.includes(line)).length === 1)
  const line = places[random(places.length)] ?? lines[0]!
  if (name.endsWith('.py')) {
    // Keeps the block's depth, and goes one deeper after a colon: below `def one():` comes `
    // a3g = 1`.
    const indent = /^\s*/.exec(line)![0] + (line.endsWith(':') ? '    ' : '')
    return { old: line, next: `${line}\n${indent}${word} = 1`, put: word }
  }
  const kind = random(3)
  if (kind === 0) return { old: line, next: `${line} ${word}`, put: word }
  if (kind === 1 && name.endsWith('.txt')) return { old: line, next: `${word} ${line}`, put: word }
  // A list item is followed by another item. In Markdown other lines get a blank line first, so
  // that the word becomes a paragraph of its own.
  return { old: line, next: `${line}\n${name.endsWith('.md') && !line.startsWith('-') ? '\n' : ''}${line.startsWith('-') ? '- ' : ''}${word}`, put: word }
}

async function write(window: Window, name: string, letter: string, written: Set<string>, random: (most: number) => number, withMethod: boolean) {
  const { page } = window
  const keys = keyboardOf(page)
  // Sends the two events strictly one after the other. Without `text` the first is a `rawKeyDown`,
  // which moves the cursor but inserts no character.
  const press = (key: string, code: number, modifiers = 0, text?: string) =>
    ['keyDown', 'keyUp'].reduce(
      (before, type) =>
        before.then(() =>
          sendInput(page, 'Input.dispatchKeyEvent', { type: type === 'keyDown' && !text ? 'rawKeyDown' : type, key, code: key, windowsVirtualKeyCode: code, modifiers, ...(text && type === 'keyDown' && { text }) }),
        ),
      Promise.resolve(),
    )
  await page.evaluate(`${EDITOR}.focus()`)
  for (let edit = 1; edit <= EDITS; edit++) {
    const word = `${letter}${edit}g`
    if (name.endsWith('.csv')) {
      const column = letter === 'p' ? 'C' : 'B'
      void column
      await press('ArrowDown', 40)
      for (let step = random(3); step > 0; step--) await press('ArrowUp', 38)
      const isFree = await page.evaluate(`(() => {
        const cells = [...document.querySelectorAll('.table-editor textarea')]
        return cells.length > 0
      })()`)
      void isFree
      // A row of one's own.
      await window.press('Add row')
      await delay(30)
    } else {
      for (let step = random(6); step > 0; step--) await press(random(2) ? 'ArrowUp' : 'ArrowDown', 0)
      const [up, down] = [random(6), random(6)]
      for (let step = 0; step < up; step++) await press('ArrowUp', 38)
      for (let step = 0; step < down; step++) await press('ArrowDown', 40)
      await press('End', 35)
      const isNewLine = name.endsWith('.py') || random(3) === 0
      // Enter or the space sets the word apart from the text before it. Written as `Mondayp3g` it
      // wouldn't be found as a word at the end.
      if (isNewLine) await press('Enter', 13, 0, '\r')
      else await press(' ', 32, 0, ' ')
    }
    if (withMethod) {
      // Composes as an input method does: `q`, `q3`, `q3g` each replace the last composition, and
      // `insertText` then commits the word.
      for (let length = 1; length <= word.length; length++) {
        await sendInput(page, 'Input.imeSetComposition', { text: word.slice(0, length), selectionStart: length, selectionEnd: length })
        await delay(random(40))
      }
      await sendInput(page, 'Input.insertText', { text: word })
    } else {
      for (const sign of word) {
        // For letters the key code is that of the capital, so `p` is sent with 80.
        await sendInput(page, 'Input.dispatchKeyEvent', { type: 'keyDown', key: sign, text: sign, windowsVirtualKeyCode: sign.toUpperCase().charCodeAt(0) })
        await sendInput(page, 'Input.dispatchKeyEvent', { type: 'keyUp', key: sign, windowsVirtualKeyCode: sign.toUpperCase().charCodeAt(0) })
        await delay(random(40))
      }
    }
    // Noted once the whole word has been sent, so the final check expects complete words.
    written.add(word)
    if (name.endsWith('.py')) for (const sign of ' = 1') await keys.type(sign)
    // About one edit in ten is followed by a rest of 1.2 seconds, the others by less than 0.2, so
    // there are both dense bursts and pauses.
    await delay(random(10) === 0 ? 1200 : random(200))
  }
}

function open({ page }: Window, name: string): Promise<void> {
  return vi.waitFor(async () => {
    const row = `[...document.querySelectorAll('[data-row-button]')].find((row) => row.innerText.startsWith('${name}'))`
    // `click()` returns undefined, so the part after `??` decides: true if the row was there and
    // has been clicked, false if the list doesn't show it yet, and then the wait goes on.
    expect(await page.evaluate(`${row}?.click() ?? Boolean(${row})`)).toBe(true)
  })
}

/** The same numbers each time. */
function createRandom(start: number) {
  let state = start * 7919 + 17
  return (most: number) => {
    // The products stay far below 2^53, so they are exact. Results run from 0 to `most - 1`: a
    // start of 1 gives the state 7936, then 383078656, and `random(3)` is 1.
    state = (state * 48271) % 2147483647
    return state % most
  }
}
