import { expect, test, vi } from 'vitest'
import { clientFeedback } from '../../../shell/feedback/client-feedback.ts'
import type { ToolSurfaceTarget } from '../../../workbench-surfaces/tool-results/types/calls.ts'
import { type SurfaceOpeningInputs, surfaceOpenings } from './surface-openings.ts'

/**
 * Ids differ in their first eight digits alone: `2` gives 22222222-1111-4111-8111-111111111111.
 */
const uuid = (digit: string) => `${digit.repeat(8)}-1111-4111-8111-111111111111`
const CONVERSATION = uuid('1')

function open() {
  const opened: unknown[][] = []
  const note =
    (name: string) =>
    async (...what: unknown[]) =>
      void opened.push([name, ...what])
  // One source lies under the workspace path and one doesn't, which gives the two ways an artifact
  // can go.
  const sources: Partial<Record<string, string>> = { file: '/home/ann/docs/a.txt', web: 'https://a.example' }
  const openers = surfaceOpenings({
    conversationId: () => CONVERSATION,
    sourceOf: (id: string) => sources[id],
    workspacePath: () => '/home/ann',
    surfaces: { openSurface: note('panel'), active: { value: undefined } },
    content: { openDiff: note('change'), openBrowserUrl: note('page') },
    // With no panel for artifacts, `web` ends in the files panel without a path.
    canShow: (kind: string) => kind !== 'artifact',
    openImage: note('image'),
    openActivity: note('activity'),
    router: { push: note('address') },
  } as unknown as SurfaceOpeningInputs)
  return { openers, opened }
}

// The video's resource id 7 is dropped, as its path is enough. The last row has a kind without a
// panel, so nothing opens.
test.each<[ToolSurfaceTarget, unknown[][]]>([
  [{ kind: 'files', artifactId: 'file' }, [['panel', 'files', 'docs/a.txt']]],
  [{ kind: 'files', artifactId: 'web' }, [['panel', 'files']]],
  [{ kind: 'video', path: 'a.mp4', resourceId: '7' }, [['panel', 'files', 'a.mp4', {}]]],
  [{ kind: 'files', path: 'a.md', line: 4 }, [['panel', 'files', 'a.md', { requestedLine: 4 }]]],
  [{ kind: 'diff', path: 'a.txt', resourceId: 'step' }, [['change', { id: 'step' }]]],
  [{ kind: 'image', path: 'a.png' }, [['image', { kind: 'source', src: 'a.png' }]]],
  [
    { kind: 'tool-result', resourceId: 'step', resultItemKey: '2' },
    [['panel', 'tool-result', 'step', { payload: { resultItemKey: '2' } }]],
  ],
  [{ kind: 'execution', resourceId: 'x' }, []],
])('%j leads there', async (target, where) => {
  const { openers, opened } = open()
  openers.openSurface!(target)
  await Promise.resolve()
  expect(opened).toEqual(where)
})

test('an attachment opens as the file that the agent has', async () => {
  const { openers, opened } = open()
  const warning = vi.spyOn(clientFeedback, 'warning').mockReturnValue(undefined)
  const contentRef = { content_id: uuid('2'), sha256: 'a'.repeat(64) } as never
  openers.openAttachment!({ name: 'a', kind: 'file', messageId: uuid('3'), contentRef })
  const source = { kind: 'attachment', message_id: uuid('3'), content_id: uuid('2') }
  const requestedFileRef = expect.objectContaining({ conversation_id: CONVERSATION, source })
  // The listener returns nothing to await, so the test waits for the list to fill.
  await vi.waitFor(() => expect(opened).toEqual([['panel', 'files', undefined, { requestedFileRef }]]))

  expect(warning).not.toHaveBeenCalled()
  // Without a message and a content reference no file can be named, and a warning takes the place
  // of the panel.
  openers.openAttachment!({ name: 'a', kind: 'file' })
  await vi.waitFor(() => expect(warning).toHaveBeenCalledOnce())
})
