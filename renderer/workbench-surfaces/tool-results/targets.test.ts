/*
 * Checks the three ways from a tool call to something that opens: what it works with, what a click
 * on it shows once it has finished, and what it has produced. The calls come from the aCall
 * fixture, and the cases change only the members they are about. The interface is set to English
 * first, because a change without a path gets a translated title.
 */
import { beforeAll, expect, test } from 'vitest'
import { setInterfaceLocale } from '../../shell/text/i18n.ts'
import { surfaceTargetTitle, toolOutputArtifactTarget, toolPreviewTarget, toolSurfaceTarget } from './targets.ts'
import { aCall } from './tool-call.fixture.ts'
import type { ToolCallView, ToolSurfaceTarget } from './types/calls.ts'

beforeAll(() => setInterfaceLocale('en-US'))

/**
 * Spread over a call to replace its state. Without them aCall gives a completed call, which the
 * preview tests rely on.
 */
const running: Partial<ToolCallView> = { phase: 'running', executionStatus: 'running' }
const failed: Partial<ToolCallView> = { executionStatus: 'failed', error: true }

// A row holds the tool's name, the changed members and the expected target, where undefined means
// that nothing opens. A bare id isn't enough for an activity, and 'Closed' shows that the case of
// an ended state doesn't matter.
test.each<[string, Partial<ToolCallView>, Partial<ToolSurfaceTarget> | undefined]>([
  [
    'device.workspace.file.read@3',
    { arguments: { path: 'docs/a.md', line_start: 4 }, ...running },
    { kind: 'files', path: 'docs/a.md', title: 'a.md', line: 4 },
  ],
  ['read_file', { arguments: {} }, undefined],
  [
    'resource.file.create@2',
    { result: { file_id: 'f1', file_node_id: 'n1', name: 'a.md' } },
    { kind: 'files', artifactId: 'f1', resourceNodeId: 'n1', title: 'a.md' },
  ],
  [
    'conversation.attachment.read@1',
    { arguments: { attachment_id: 'c1' }, result: { name: 'a.pdf' } },
    { runtimeContentId: 'c1', title: 'a.pdf' },
  ],
  [
    'open_terminal',
    { result: { session: { session_id: 's1', program: '/bin/zsh', state: 'running' } } },
    { kind: 'terminal', resourceId: 's1', title: 'zsh' },
  ],
  ['open_terminal', { arguments: { session_id: 's1' }, result: { state: 'Closed' } }, undefined],
  ['delegate_spawn', { dispatchActivityId: 'a1' }, { kind: 'activity', resourceId: 'a1' }],
  ['delegate_spawn', { result: { id: 'x' } }, undefined],
  ['context.read@1', { arguments: { id: 3 } }, undefined],
  [
    'update_skill_package_preview',
    { resultText: '{"data": {"preview_id": "p1"}}' },
    { kind: 'skill-package', resourceId: 'p1' },
  ],
  ['data.python.run@5', { result: {} }, undefined],
  ['goal.create@3', { arguments: { path: 'a' } }, undefined],
  ['unknown', { arguments: { path: 'a' } }, undefined],
])('%s with %j works with %j', (name, fields, target) => {
  // toMatchObject lets a row name only the members that matter to it.
  const found = toolSurfaceTarget(aCall(name, fields))
  if (target) expect(found).toMatchObject({ sourceToolCallId: 'tool-call', ...target })
  else expect(found).toBeUndefined()
})

test('a finished change opens as such, and as a file when nobody knows what has changed', () => {
  const edit = aCall('device.workspace.file.edit@3', { arguments: { path: 'docs/a.md' }, inlineDiff: '+a' })
  const change = { kind: 'diff', sourceToolCallId: 'tool-call', resourceId: 'call', path: 'docs/a.md', title: 'a.md' }
  // 'call' is the call's own id, which a diff takes as its resource; 'tool-call' is its
  // toolCallId.
  expect(toolPreviewTarget(edit)).toEqual(change)
  expect(toolPreviewTarget({ ...edit, inlineDiff: undefined })).toMatchObject({ kind: 'files', title: 'a.md' })
  // This call names no path and no title, so the translated text is the last resort.
  const patch = aCall('apply_file_patch', { inlineDiff: '+a' })
  expect(toolPreviewTarget(patch)).toMatchObject({ title: 'View change' })
  // Each of these states replaces 'complete', and a diff alone doesn't make up for that.
  for (const state of [running, failed, { executionStatus: 'canceled' } as const]) {
    expect(toolPreviewTarget({ ...edit, ...state })).toBeUndefined()
  }
  expect(
    toolPreviewTarget(aCall('image_generation_tool', { result: { data: { artifact_id: 'i1' } } }))?.artifactId,
  ).toBe('i1')
  // A bare id may become a resourceId, but the preview of an artifact needs an artifactId.
  expect(toolPreviewTarget(aCall('image_generation_tool', { result: { id: 'i1' } }))).toBeUndefined()
})

test('what a call has produced opens by its first part that is there', () => {
  // The media type is in capitals to show that it is compared in lower case.
  const artifact = { name: 'Front', mediaType: 'IMAGE/PNG', availability: 'available' } as const
  const outputArtifacts = [
    { ...artifact, id: 'gone', availability: 'missing' as const },
    { ...artifact, id: 'a' },
    { ...artifact, id: 'b' },
  ]
  // The missing artifact comes first on purpose: it must neither be opened nor be listed.
  const call = aCall('any', { outputArtifacts })
  const target = { kind: 'image', resourceId: 'a', artifactId: 'a', artifactIds: ['a', 'b'], title: 'Front' }
  expect(toolOutputArtifactTarget(call)).toEqual({ ...target, sourceToolCallId: 'tool-call' })
  expect(toolOutputArtifactTarget({ ...call, ...running })).toBeUndefined()
  // Backslashes separate segments too, and a target with neither title nor path gives an empty
  // text.
  expect([surfaceTargetTitle({ kind: 'files', path: 'C:\\a\\b.md' }), surfaceTargetTitle({ kind: 'files' })]).toEqual([
    'b.md',
    '',
  ])
})
