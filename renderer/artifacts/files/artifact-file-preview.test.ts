import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { createFileQueryContext } from '../../workspace-files/file-query-context.ts'
import { NO_ARTIFACT_CAPABILITIES } from '../model/artifact-repository.ts'
import { workspace } from '../reading/artifacts.fixture.ts'
import { type ArtifactFilePreviewOptions, openArtifactFilePreview } from './artifact-file-preview.ts'
import { fileChanged, RuntimeFile } from './open-file.fixture.ts'

afterEach(() => void vi.useRealTimers())

/** Opens the file as the panel does, with somebody who writes its texts. */
function open(file: RuntimeFile, options: Partial<ArtifactFilePreviewOptions> = {}) {
  const context = createFileQueryContext(file.port)
  context.reset('me')
  onTestFinished(() => context.dispose())
  const events = { onInvalid: vi.fn(), onUpdated: vi.fn(), onCommitted: vi.fn() }
  const write = vi.fn(async ({ text }: { text: string }) => void file.versions.push(text))
  const preview = openArtifactFilePreview({
    file: file.entry,
    workspaceId: workspace.id,
    port: file.port,
    context,
    textEditing: { prepare: async () => true, save: write },
    actions: { repository: {}, capabilities: () => ({ ...NO_ARTIFACT_CAPABILITIES, canInlineEdit: true }) },
    ...events,
    ...options,
  })
  const request = { artifact: preview.entry, workspace }
  return {
    ...events,
    context,
    preview,
    write,
    read: () => preview.repository.read!(request),
    save: (text: string) => preview.repository.saveText!({ ...request, text }),
  }
}

test('becomes editable after it was read, and saves one text on top of the other', async () => {
  const file = new RuntimeFile('one')
  const { onCommitted, onUpdated, preview, read, save, write } = open(file)
  const result = await read()
  expect(result).toMatchObject({ textContent: 'one', editable: false })
  await expect.poll(() => result.editable).toBe(true)

  await save('one')
  expect(write).not.toHaveBeenCalled()
  await Promise.all([save('two'), save('three')])
  expect(file.versions).toEqual(['one', 'two', 'three'])
  expect(onCommitted.mock.calls.map(([saved]) => saved.file_ref.revision)).toEqual(['r2', 'r3'])
  expect(preview.entry).toMatchObject({ runtimeVersion: '3', title: 'notes.md' })
  expect(onUpdated).not.toHaveBeenCalled()
})

test('never writes over a version that the user has not seen', async () => {
  const file = new RuntimeFile('one')
  const { onUpdated, preview, read, save, write } = open(file)
  await read()
  file.versions.push("the agent's")
  await expect(save('mine')).rejects.toMatchObject({ name: 'QuillsteadArtifactSaveConflictError' })
  expect(write).not.toHaveBeenCalled()
  expect(file.text).toBe("the agent's")
  await expect(read()).rejects.toMatchObject({ name: 'AbortError' })
  await expect.poll(() => onUpdated.mock.calls).toMatchObject([[{ file_ref: { revision: 'r2' } }]])
  expect(preview.signal.aborted).toBe(true)
})

test('tells when somebody has written right after the save, and hands that version on', async () => {
  const file = new RuntimeFile('one')
  const { onUpdated, read, save, write } = open(file)
  await read()
  write.mockImplementation(async ({ text }) => void file.versions.push(text, `${text}, changed`))
  await expect(save('two')).rejects.toMatchObject({ name: 'QuillsteadArtifactSaveConflictError' })
  await expect.poll(() => onUpdated.mock.calls).toMatchObject([[{ file_ref: { revision: 'r3' } }]])
})

test('goes on with a save that nobody has confirmed, before it writes anything else', async () => {
  const file = new RuntimeFile('one')
  const { read, save, write } = open(file)
  await read()
  const offline = Object.assign(new TypeError('Failed to fetch'), { retryable: true })
  write.mockImplementationOnce(async ({ text }) => {
    file.versions.push(text)
    file.answers = () => {
      throw offline
    }
  })
  await expect(save('two')).rejects.toBe(offline)
  file.answers = () => {}
  await save('three')
  expect(file.versions).toEqual(['one', 'two', 'three'])
  expect(write).toHaveBeenCalledTimes(2)
})

test('waits between looks at a file that is said to have changed, but has not', async () => {
  vi.useFakeTimers()
  const file = new RuntimeFile('one')
  let asked = 0
  file.answers = (operation) => {
    if (operation !== 'open') return
    asked += 1
    throw fileChanged()
  }
  const { preview, read } = open(file)
  const reading = expect(read()).rejects.toMatchObject({ name: 'AbortError' })
  await vi.advanceTimersByTimeAsync(10_000)
  expect(asked).toBeGreaterThan(3)
  expect(asked).toBeLessThan(12)
  preview.dispose()
  await reading
})

test('ends once, when the user may no longer see the file', async () => {
  const file = new RuntimeFile('one')
  const denied = Object.assign(new Error('denied'), { code: 'file_query_denied' })
  const { context, onInvalid, preview, read } = open(file)
  file.answers = () => {
    throw denied
  }
  await expect(read()).rejects.toBe(denied)
  context.reset('somebody else')
  expect(onInvalid.mock.calls).toEqual([[denied]])
  await expect(preview.describe()).rejects.toMatchObject({ name: 'AbortError' })

  const other = open(new RuntimeFile('two'))
  other.context.reset(null)
  expect(other.onInvalid.mock.calls).toMatchObject([[{ code: 'artifact.accessRevoked' }]])
})

test('waits for the last words before it goes, though not for ever', async () => {
  const file = new RuntimeFile('one')
  const { preview, read, save, write } = open(file)
  await read()
  vi.useFakeTimers()
  preview.disposeWhenSaved()
  const gate = Promise.withResolvers<void>()
  write.mockImplementation(async ({ text }) => {
    await gate.promise
    file.versions.push(text)
  })
  const saving = save('last words')
  await vi.advanceTimersByTimeAsync(5000)
  expect(preview.signal.aborted).toBe(false)
  gate.resolve()
  await saving
  expect(file.text).toBe('last words')
  await vi.advanceTimersByTimeAsync(1)
  expect(preview.signal.aborted).toBe(true)

  const preparation = Promise.withResolvers<boolean>()
  const slow = open(file, {
    textEditing: { prepare: () => preparation.promise, save: async ({ text }) => void file.versions.push(text) },
  })
  await slow.read()
  slow.preview.disposeWhenSaved()
  const early = slow.save('typed at once')
  await vi.advanceTimersByTimeAsync(3000)
  preparation.resolve(true)
  await early
  expect(file.text).toBe('typed at once')
  await vi.advanceTimersByTimeAsync(1)
  expect(slow.preview.signal.aborted).toBe(true)

  const idle = open(file)
  idle.preview.disposeWhenSaved()
  await vi.advanceTimersByTimeAsync(1000)
  expect(idle.preview.signal.aborted).toBe(true)

  const stuck = open(file)
  await stuck.read()
  stuck.write.mockReturnValue(new Promise(() => {}))
  stuck.preview.disposeWhenSaved()
  const lost = stuck.save('lost').catch((error: unknown) => error)
  await vi.advanceTimersByTimeAsync(10_000)
  expect(stuck.preview.signal.aborted).toBe(true)
  void lost
})

test('a page is shown with its site until it is closed, or its time is over', async () => {
  vi.useFakeTimers()
  const file = new RuntimeFile('<p>Come</p>', 'index.html')
  const { openFile } = file.port
  const path = 'index.html'
  file.port.openFile = async (...asked) => {
    const found = await openFile(...asked)
    const page = { path, file_ref: found.entry.file_ref, content: found.primary }
    return { ...found, file_tree: { revision: 'a'.repeat(64), entrypoint: path, files: [page] } }
  }
  const release = vi.fn(async () => {})
  const host = { open: vi.fn(async () => ({ url: 'https://site.invalid/', expiresAt: Date.now() + 1000, release })) }
  const first = open(file, { directoryPreview: host })
  expect(await first.read()).toMatchObject({ isolatedHtml: true, previewUrl: 'https://site.invalid/' })
  first.preview.dispose()
  await vi.runAllTimersAsync()
  expect(release).toHaveBeenCalledOnce()
  expect(first.onUpdated).not.toHaveBeenCalled()

  const second = open(file, { directoryPreview: host })
  await second.read()
  await vi.advanceTimersByTimeAsync(999)
  expect(second.onUpdated).not.toHaveBeenCalled()
  await vi.runAllTimersAsync()
  expect(second.onUpdated).toHaveBeenCalledWith(file.entry)
  expect(release).toHaveBeenCalledTimes(2)

  host.open.mockRejectedValueOnce(new Error('No room is left'))
  await expect(open(file, { directoryPreview: host }).read()).rejects.toThrow('No room is left')
})
