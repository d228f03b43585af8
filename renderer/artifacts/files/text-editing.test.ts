/*
 * Runs the two ways of writing a text, over the runtime's edit steps and over the desktop bridge,
 * against scripted answers, and checks what is sent and in which order. `scriptEdits` plays the
 * runtime and records each call; `baseOf` makes the version an edit begins from. Their ids and
 * versions agree, so an edit goes through unless a test has a step answer otherwise. The tests
 * cover retries, conflicts, edits that have grown old, and files that can't be written.
 */
import { sha256Hex } from '@quillstead/types/digests'
import type { FileEntry } from '@quillstead/types/file-reference'
import { afterEach, expect, test, vi } from 'vitest'
import { installDesktopBridge } from '../../shell/bridge/desktop-bridge.fixture.ts'
import { outputFile, projectFile, WORKSPACE } from '../../workspace-files/file-port.fixture.ts'
import { createFileEditingTrace } from './file-editing-trace.ts'
import { createLocalTextEditing } from './local-text-editing.ts'
import './open-file.fixture.ts'
import { createProjectFileEditTransaction, type FileEditPort } from './project-file-edit-transaction.ts'
import { createResourceTextEditing } from './resource-text-editing.ts'
import type { ArtifactEditBase } from './text-editing.ts'

afterEach(() => void vi.useRealTimers())

/**
 * Length and digest are worked out from the text's own bytes, so they stay true for any
 * `baseText`. Version '7' of 'artifact' is what `scriptEdits` answers on begin; change one and the
 * other has to follow.
 */
async function baseOf(file: FileEntry, baseText = 'old'): Promise<ArtifactEditBase> {
  const bytes = new TextEncoder().encode(baseText)
  return {
    file,
    baseText,
    descriptor: {
      entry: file,
      primary: {
        content_id: '',
        media_type: 'text/plain',
        byte_length: String(bytes.length),
        sha256: await sha256Hex(bytes),
      },
      dependencies: [],
      resource_ref: null,
      file_tree: null,
      presentation_preview: null,
      artifact_origin: { artifact_id: 'artifact', version: '7' },
    },
    read: { path: '', fileName: '', size: 3, mimeType: 'text/plain', isBinary: false, textContent: baseText },
    signal: new AbortController().signal,
    trace: createFileEditingTrace(),
  }
}

/** The four steps of an edit, as the runtime takes them. `answers` may fail a step, or answer otherwise. */
function scriptEdits(
  baseText: string,
  answers: Partial<Record<'begin' | 'apply' | 'finalize' | 'abort', () => unknown>> = {},
) {
  // Per call: the step, its last argument, which is the key, and the one before it, which is the
  // request.
  const calls: [string, string, Record<string, unknown>][] = []
  const step =
    (name: keyof typeof answers, answer: () => Promise<object>) =>
    async (...values: unknown[]) => {
      // Recorded before the answer is made, so a step that fails is counted too. Counting from the
      // end makes it unimportant how many arguments stand in front.
      calls.push([name, values.at(-1) as string, values.at(-2) as Record<string, unknown>])
      // What the test answers wins over the usual answer, field by field. `isOffline && offline()`
      // gives false once the connection is back, and spreading false adds nothing.
      return { ...(await answer()), ...(answers[name]?.() as object | undefined) }
    }
  // Begin answers with the digest of the same text, as a runtime does that still holds what the
  // user read.
  const bytes = new TextEncoder().encode(baseText)
  const port = {
    beginFileEdit: step('begin', async () => ({
      file_node_id: 'node',
      file_artifact_id: 'artifact',
      base_version: '7',
      session_revision: '1',
      next_sequence: '1',
      checkpoint_ref: { sha256: await sha256Hex(bytes), byte_length: String(bytes.length) },
    })),
    applyFileEdits: step('apply', async () => ({ session_revision: '2', checkpoint_ref: {} })),
    finalizeFileEdit: step('finalize', async () => ({ state: 'committed', file_version: '8' })),
    abortFileEdit: step('abort', async () => ({})),
  } as unknown as FileEditPort
  return { port, calls, steps: () => calls.map(([name]) => name) }
}

const inputs = { scopeId: 'conversation', nodeId: 'node', baseVersion: '7', expectedArtifactId: 'artifact' }
const alive = new AbortController().signal
const offline = () => {
  throw new TypeError('Failed to fetch')
}

// One case for each operation: nothing to replace makes an insert, no new text makes a delete, and
// the rest is a replace.
test('puts the whole new text in the place of the whole old one', async () => {
  const operations: unknown[] = []
  for (const [baseText, text] of [
    ['', 'new'],
    ['öl', 'new'],
    ['öl', ''],
  ] as const) {
    const { port, calls } = scriptEdits(baseText)
    const edit = createProjectFileEditTransaction({ ...inputs, port, baseText, text, signal: alive })
    expect(await edit.commit()).toMatchObject({ version: '8' })
    // The second call is the apply step, and its request carries the operations.
    operations.push(calls[1]?.[2].operations)
  }
  // Positions are bytes, not characters: 'öl' has two letters, but ö takes two bytes in UTF-8, so
  // the end is 2 + 1 = 3.
  const whole = { start_byte: '0', end_byte: '3', expected_sha256: expect.stringMatching(/^[0-9a-f]{64}$/) }
  expect(operations).toEqual([
    [{ operation: 'insert', byte_offset: '0', text: 'new' }],
    [{ operation: 'replace', ...whole, text: 'new' }],
    [{ operation: 'delete', ...whole }],
  ])
})

// The first two commits run at once and share one begin, one apply and one failed finalize. The
// third repeats finalize alone, and the fourth finds the edit done and sends nothing.
test('does nothing twice when the last step is tried again', async () => {
  let isOffline = true
  const { port, calls, steps } = scriptEdits('old', { finalize: () => isOffline && offline() })
  const edit = createProjectFileEditTransaction({ ...inputs, port, baseText: 'old', text: 'new', signal: alive })
  await expect(Promise.all([edit.commit(), edit.commit()])).rejects.toThrow('Failed to fetch')
  expect(edit.state).toBe('pending')
  isOffline = false
  await edit.commit()
  await edit.commit()
  expect(steps()).toEqual(['begin', 'apply', 'finalize', 'finalize'])
  // The repeated finalize carries the same key and the same request as the one that failed.
  expect(calls[2]).toEqual(calls[3])
})

// In the first case begin answers version 8 where 7 was expected, so the edit is aborted before
// anything is applied. In the second the runtime itself reports the conflict at the end, and no
// abort follows.
test.each([
  ['a text that is another by now', { begin: () => ({ base_version: '8' }) }, ['begin', 'abort']],
  ['a change that came in between', { finalize: () => ({ state: 'conflicted' }) }, ['begin', 'apply', 'finalize']],
])('gives up on %s', async (_name, answers, expected) => {
  const { port, steps } = scriptEdits('old', answers)
  const edit = createProjectFileEditTransaction({ ...inputs, port, baseText: 'old', text: 'new', signal: alive })
  const failure = await edit.commit().catch((error: unknown) => error)
  expect(failure).toMatchObject({ name: 'QuillsteadArtifactSaveConflictError' })
  // A conflict is final: a second commit rejects with the very same error, and the steps read
  // below show that it sent nothing.
  await expect(edit.commit()).rejects.toBe(failure)
  expect([edit.state, steps()]).toEqual(['failed', expected])
})

test('begins a new edit when the runtime no longer takes the old one', async () => {
  // Just the date is faked; promises and real timers go on as usual.
  vi.useFakeTimers({ toFake: ['Date'] })
  let isOffline = true
  const { port, calls } = scriptEdits('old', { apply: () => isOffline && offline() })
  const editing = createResourceTextEditing({
    resolveTarget: () => ({ nodeId: 'node', scopeKind: 'conversation', scopeId: 'conversation', port }),
  })
  const file = outputFile('notes.md', { media_type: 'text/plain' })
  const base = await baseOf(file)
  // `prepare` has to come first, since it keeps what `save` needs.
  await expect(editing.save({ ...base, text: 'new' })).rejects.toMatchObject({ code: 'artifact.noEditContext' })
  expect(await editing.prepare(base)).toBe(true)
  // The minutes add up: the saves fall at 0, 29 and 30, and the last one, after the loop, at 30 as
  // well.
  for (const minutes of [0, 29, 1]) {
    vi.setSystemTime(Date.now() + minutes * 60_000)
    await expect(editing.save({ ...base, text: 'new' })).rejects.toThrow('Failed to fetch')
  }
  isOffline = false
  await editing.save({ ...base, text: 'new' })
  // The set counts different keys, not calls. Four saves with two keys mean that a retry keeps its
  // key for a while and that a new edit begins once.
  const begun = calls.filter(([name]) => name === 'begin').map(([, key]) => key)
  expect(new Set(begun).size).toBe(2)

  // Each has its own obstacle: a project file, an image, an archived entry, and a read that is
  // marked as not editable.
  const readOnly = [
    await baseOf(projectFile('notes.md')),
    await baseOf(outputFile('photo.png', { media_type: 'image/png' })),
    await baseOf({ ...file, availability: 'archived' }),
    { ...base, read: { ...base.read, editable: false } },
  ]
  // `prepare` is handed over without its object, so it must not rely on `this`.
  expect(await Promise.all(readOnly.map(editing.prepare))).toEqual([false, false, false, false])
})

test('writes a local text only over the version that was read', async () => {
  // The bridge gives this same answer to every command.
  const { calls } = installDesktopBridge(() => ({ fileIdentity: '1:2', contentSha256: 'written' }))
  const editing = createLocalTextEditing(projectFile('docs/notes.md'), WORKSPACE)!
  const base = await baseOf(projectFile('docs/notes.md'))
  // Without `prepare` there is no known version to write over, so the save is refused.
  await expect(editing.save({ ...base, text: 'new' })).rejects.toMatchObject({ code: 'artifact.editBaselineChanged' })
  // A truncated read holds part of the text; saving it would drop the rest of the file.
  expect(await editing.prepare({ ...base, read: { ...base.read, truncated: true } })).toBe(false)
  expect(await editing.prepare(base)).toBe(true)
  await editing.save({ ...base, text: 'new', autosave: true })
  // The identity comes from the bridge's answer, but the digest is that of the text the user read,
  // not the 'written' that the bridge reports.
  expect(calls.at(-1)).toMatchObject({
    command: 'workspace_write_local_text_file',
    payload: {
      filePath: `${WORKSPACE.path}/docs/notes.md`,
      text: 'new',
      autosave: true,
      expectedFileIdentity: '1:2',
      expectedContentSha256: base.descriptor.primary.sha256,
    },
  })
  // No editing is offered for an image, a path that leads out of the workspace, or a file of
  // another workspace.
  const others = [
    projectFile('a.png'),
    projectFile('../a.md'),
    { ...projectFile('a.md'), native_workspace_id: 'other' },
  ]
  expect(others.map((file) => createLocalTextEditing(file, WORKSPACE))).toEqual([undefined, undefined, undefined])
})
