/*
 * Mounts the composable in an empty component and plays the panel around it: a newer entry goes
 * back into `node`, which makes the composable load again. `RuntimeFile` is the file behind the
 * port; tests push versions to it or replace its answers, then invalidate the context so that the
 * change is noticed. Most results arrive after several promises, so they are polled for. Where
 * pauses matter, fake timers take over.
 */
import type { FileEntry } from '@quillstead/types/file-reference'
import { mount } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import { defineComponent, shallowRef } from 'vue'
import { installDesktopBridge } from '../../shell/bridge/desktop-bridge.fixture.ts'
import { WORKSPACE } from '../../workspace-files/file-port.fixture.ts'
import type { ArtifactResolver } from '../../workspace-files/file-preview.ts'
import { createFileQueryContext } from '../../workspace-files/file-query-context.ts'
import { type OpenFile, openFileOfEntry } from '../../workspace-files/open-files.ts'
import { shownArtifact } from '../reading/artifacts.fixture.ts'
import { fileChanged, RuntimeFile } from './open-file.fixture.ts'
import { type ArtifactServices, createQueryFileAccess } from './query-file-access.ts'
import { useWorkspaceFilePreview } from './use-workspace-file-preview.ts'

afterEach(() => void vi.useRealTimers())

/** A panel that shows the files one after another. */
function follow(file: RuntimeFile, client: Partial<ArtifactServices['client']> = {}) {
  // The context is a real one over the file's port, and somebody is signed in before the panel is
  // mounted.
  const context = createFileQueryContext(file.port)
  context.reset('me')
  const node = shallowRef<OpenFile | null>(openFileOfEntry(file.entry))
  const resolver = shallowRef<ArtifactResolver>()
  // The real access in a mock, so a test can count its calls or replace its answer.
  const openQueryFile = vi.fn(createQueryFileAccess({ client: client as ArtifactServices['client'] }))
  const onFileRemoved = vi.fn()
  const hasUnsavedText = vi.fn(() => false)
  let followed!: ReturnType<typeof useWorkspaceFilePreview>
  // The composable watches and cleans up with its component, so it has to run in the setup of one.
  // Setup runs during `mount`, which is why `followed` is filled when the function returns.
  const panel = mount(
    defineComponent(() => {
      followed = useWorkspaceFilePreview({
        node,
        workspace: shallowRef(WORKSPACE),
        resolver,
        context,
        openQueryFile,
        // Closes the circle: without this assignment the newer version would never be loaded.
        onFileUpdated: (entry: FileEntry) => (node.value = openFileOfEntry(entry)),
        onFileRemoved,
        hasUnsavedText,
      })
      return () => null
    }),
  )
  // Takes artifact and repository anew at each call, so polling it sees the next version arrive.
  const read = async () => {
    const request = { artifact: followed.artifact.value!, workspace: WORKSPACE }
    return (await followed.repository.value.read!(request)).textContent
  }
  return { ...followed, context, node, hasUnsavedText, onFileRemoved, openQueryFile, panel, read, resolver }
}

test('follows a file from version to version, and shows the former one until the next is there', async () => {
  const file = new RuntimeFile('one')
  const { artifact, context, loading, node, read } = follow(file)
  await expect.poll(() => artifact.value?.title).toBe('notes.md')
  expect(await read()).toBe('one')

  file.versions.push('two')
  // The filter accepts every query, so the open file is looked at again.
  context.invalidate(() => true)
  await expect.poll(() => node.value?.queryFile?.file_ref.revision).toBe('r2')
  // The new version is selected but may not be there yet. As the path is the same, the old one
  // stays and no loading state appears.
  expect([artifact.value?.title, loading.value]).toEqual(['notes.md', false])
  await expect.poll(read).toBe('two')
})

test('a file stays open, with whoever is writing in it, however long its next version takes', async () => {
  const file = new RuntimeFile('one')
  const { artifact, context, openQueryFile } = follow(file)
  await expect.poll(() => artifact.value).toBeTruthy()
  // Faked only now, since the polling above needs real time.
  vi.useFakeTimers()
  // The next version never arrives.
  openQueryFile.mockReturnValue(new Promise(() => {}))
  file.versions.push('two')
  context.invalidate(() => true)
  // Far beyond the 300 ms after which another file would have been dropped.
  await vi.advanceTimersByTimeAsync(10_000)
  // Once for the first version and once for the one that hangs, so it is really being waited for.
  expect(openQueryFile).toHaveBeenCalledTimes(2)
  expect(artifact.value?.title).toBe('notes.md')
})

test('tells the panel when a file is gone, and forgets everything when somebody else signs in', async () => {
  const file = new RuntimeFile('one')
  const { artifact, context, error, onFileRemoved, node } = follow(file)
  await expect.poll(() => artifact.value).toBeTruthy()
  context.reset('somebody else')
  // Checked without waiting: what the former user saw is gone as soon as `reset` returns.
  expect([artifact.value, error.value]).toEqual([null, '文件访问权限已失效'])

  // A new object for the same entry is enough to select the file again.
  node.value = openFileOfEntry(file.entry)
  await expect.poll(() => artifact.value).toBeTruthy()
  file.answers = () => {
    throw Object.assign(new Error('gone'), { code: 'file_query_not_found' })
  }
  context.invalidate(() => true)
  await expect.poll(() => onFileRemoved.mock.calls).toHaveLength(1)
  // No error text, because the removal was passed to the panel instead.
  expect([artifact.value, error.value]).toEqual([null, ''])
})

test('a file that goes while the user writes in it stays open for their words', async () => {
  const file = new RuntimeFile('one')
  const { artifact, context, hasUnsavedText, node, onFileRemoved, repository } = follow(file)
  await expect.poll(() => artifact.value).toBeTruthy()
  hasUnsavedText.mockReturnValue(true)
  // Kept, so that the file can come back later in the test.
  const { answers } = file
  file.answers = () => {
    throw Object.assign(new Error('gone'), { code: 'file_query_not_found' })
  }
  context.invalidate(() => true)
  // Taken while the file is still shown; the same request is then put to whichever repository is
  // current.
  const request = { artifact: artifact.value!, workspace: WORKSPACE }
  await expect.poll(() => repository.value.read!(request)).toMatchObject({ missing: true })
  // The title stays and the panel isn't told, as it might close the file along with the text.
  expect([artifact.value?.title, onFileRemoved.mock.calls]).toEqual(['notes.md', []])

  // It is back, and the user opens it again.
  file.answers = answers
  // The former state has the same path and so stays until the file has been opened again.
  node.value = openFileOfEntry(file.entry)
  await expect.poll(() => repository.value.read!(request)).toMatchObject({ textContent: 'one' })
})

test('tries a file that keeps changing again, after longer and longer pauses', async () => {
  vi.useFakeTimers()
  const file = new RuntimeFile('one')
  const { loading, openQueryFile, retry } = follow(file)
  // Forgets the opening done on mount, so the counts below begin with `retry`.
  openQueryFile.mockClear()
  openQueryFile.mockRejectedValue(fileChanged())
  void retry()
  // Lets the first attempt fail and set its timer, without any time passing.
  await vi.advanceTimersByTimeAsync(0)
  const calls = []
  // Each count is taken 1 ms before a pause ends. At 99 ms there has been one attempt, the second
  // comes at 100, and 199 ms later there are still two. The pauses double up to 1600 and then stay
  // at 2000.
  for (const pause of [100, 200, 400, 800, 1600, 2000, 2000]) {
    await vi.advanceTimersByTimeAsync(pause - 1)
    calls.push(openQueryFile.mock.calls.length)
    await vi.advanceTimersByTimeAsync(1)
  }
  expect(calls).toEqual([1, 2, 3, 4, 5, 6, 7])
  // Nothing had been shown before, and a file that is tried again counts as loading, not as
  // failed.
  expect(loading.value).toBe(true)
})

test('takes an output of the agent only from its own conversation', async () => {
  const { artifact, error, node, resolver } = follow(new RuntimeFile('one'))
  // Without `queryFile` the output has to come from the resolver, which is still empty here.
  const output: OpenFile = {
    ...node.value!,
    queryFile: undefined,
    backing: 'runtime',
    artifactId: 'a',
    artifactSessionId: 'b',
  }
  node.value = output
  await expect.poll(() => error.value).toBe('产出物读取服务尚未就绪，请重新打开')
  // Answers the wanted id each time; just the session differs.
  const answer = (sessionId: string) => async () => ({
    artifact: shownArtifact({ id: 'a', sessionId }),
    workspace: WORKSPACE,
    repository: {},
  })
  // Replacing the resolver is enough to load again; `node` stays as it is.
  resolver.value = answer('other')
  await expect.poll(() => error.value).toBe('产出物与当前会话不匹配，请重新打开')
  resolver.value = answer('b')
  await expect.poll(() => artifact.value?.id).toBe('a')
})

test('acts on the artifact behind a file only while that is the version that is shown', async () => {
  installDesktopBridge()
  const file = new RuntimeFile('one')
  const revealArtifact = vi.fn()
  // Read at each `getArtifact`, so the test can move the artifact on later.
  let current_version = '1'
  const { artifact, repository } = follow(file, {
    revealArtifact,
    getArtifact: async () => {
      // The artifact's content is taken from the file itself, so the two match in content
      // throughout.
      const { primary } = await file.port.openFile({ conversation_id: '' }, file.entry.file_ref)
      const current_version_view = { content_ref: primary, dependency_refs: [] }
      const found = { artifact_id: 'notes.md', conversation_id: 'c', title: 'A', current_version, current_version_view }
      return { artifact: found } as never
    },
  })
  await expect.poll(() => artifact.value).toBeTruthy()
  const request = { artifact: artifact.value!, workspace: WORKSPACE }
  await repository.value.openInFileManager!(request)
  expect(revealArtifact.mock.calls).toEqual([['c', 'notes.md']])
  expect(repository.value.getCapabilities!(request)).toMatchObject({
    canOpenWith: true,
    canInlineEdit: false,
    canShare: false,
  })
  // The content is still the same, but the version number alone is enough for a refusal.
  current_version = '2'
  await expect(repository.value.openInFileManager!(request)).rejects.toMatchObject({ code: 'artifact.versionChanged' })
})
