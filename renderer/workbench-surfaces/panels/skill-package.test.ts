/*
 * Tests the tree of a skill's files and the composable that follows a draft and installs it. The
 * client is faked, and the revision and the selected path are refs, so a test can play the agent
 * that makes a new revision. Where the order of answers matters, the replies are promises that the
 * test settles itself.
 */
import { expect, test, vi } from 'vitest'
import { effectScope, ref } from 'vue'
import type {
  SkillPreviewClient,
  SkillPreviewCommitResult,
  SkillPreviewInspection,
} from '../../features/plugins/index.ts'
import { clientFeedback } from '../../shell/feedback/client-feedback.ts'
import { buildSkillPackageFileTree } from './skill-package-files.ts'
import { useSkillPackage } from './use-skill-package.ts'

/**
 * The revision also serves as the checksum of each file, so a new revision means new content
 * everywhere.
 */
function inspected(paths: readonly string[], revision = '1'): SkillPreviewInspection {
  const contentRef = { contentId: '', mediaType: '', byteLength: 1, sha256: '' }
  return {
    preview: {
      previewId: 'draft',
      identityKey: 'quotes',
      revision,
      sourceArchiveRef: contentRef,
      sourcePayloadSha256: '',
      validationReportRef: contentRef,
      validationPassed: true,
      status: 'ready',
      createdAtUnixMs: 0,
      updatedAtUnixMs: 0,
    },
    resources: paths.map((path) => ({
      path,
      mediaType: 'text/plain',
      size: 1,
      sha256: revision,
      role: path === 'SKILL.md' ? 'instructions' : 'other',
      modelReadable: true,
    })),
  }
}

/**
 * Not in the order in which the tree shows them, so that sorting is tested too.
 */
const FILES = ['readme.md', 'scripts/run.sh', 'scripts/lib/util.py', 'SKILL.md']

function openPackage(client: Partial<SkillPreviewClient>, selected?: string) {
  const revision = ref(1)
  const selectedPath = ref(selected)
  // The scope gives the composable's effects an owner, as no component is mounted.
  const opened = effectScope().run(() =>
    useSkillPackage({
      previewId: () => 'draft',
      revision: () => revision.value,
      selectedPath: () => selectedPath.value,
      // Writes the choice back into the ref, as the owner of the selection would do.
      select: (path) => (selectedPath.value = path),
      client: { inspectSkillPreview: async () => inspected(FILES), ...client } as SkillPreviewClient,
    }),
  )!
  return { ...opened, revision, selectedPath }
}

test('the files of a skill begin with its instructions, and folders can be shut', () => {
  const tree = buildSkillPackageFileTree(inspected(FILES).resources)
  expect(tree.directories).toEqual(['scripts', 'scripts/lib'])
  const shown = (...open: string[]) => tree.rows(new Set(open)).map(({ id, depth }) => `${depth} ${id}`)
  expect(shown('scripts', 'scripts/lib')).toEqual([
    '0 SKILL.md',
    '0 scripts',
    '1 scripts/lib',
    '2 scripts/lib/util.py',
    '1 scripts/run.sh',
    '0 readme.md',
  ])
  // 'scripts/lib' is open but its parent isn't, so nothing below 'scripts' shows.
  expect(shown('scripts/lib')).toEqual(['0 SKILL.md', '0 scripts', '0 readme.md'])
})

test('follows the agent from one revision to the next, and keeps the selected file while it is there', async () => {
  const replies = [Promise.withResolvers<SkillPreviewInspection>(), Promise.withResolvers<SkillPreviewInspection>()]
  // The first call gets the first reply and the second call the second, whichever is settled
  // earlier.
  const inspect = vi.fn(() => replies[inspect.mock.calls.length - 1]!.promise)
  const { revision, preview, selectedPath, rows } = openPackage({ inspectSkillPreview: inspect }, 'scripts/run.sh')
  // Raised while the first inspection is still under way, so two are open at once.
  revision.value++
  await vi.waitFor(() => expect(inspect).toHaveBeenCalledTimes(2))
  replies[1]!.resolve(inspected(FILES, '2'))
  await vi.waitFor(() => expect(preview.value?.revision).toBe('2'))
  // The outdated inspection fails after the newer one has arrived, and the selected file must
  // stay.
  replies[0]!.reject(new Error('Too late'))
  expect(selectedPath.value).toBe('scripts/run.sh')

  // From here every inspection finds SKILL.md alone. The selected script is gone, so the selection
  // moves to the instructions.
  inspect.mockResolvedValue(inspected(['SKILL.md'], '3'))
  revision.value++
  await vi.waitFor(() => expect(rows.value).toHaveLength(1))
  expect(selectedPath.value).toBe('SKILL.md')
})

test('an attempt to install that is repeated is the same one, and the revision that was read is installed', async () => {
  const success = vi.spyOn(clientFeedback, 'success').mockReturnValue(undefined)
  const skill = { installed: true } as SkillPreviewCommitResult['skill']
  const install = vi.fn(async () => ({ ...inspected(FILES), skill, createdVersion: true }))
  // Only the first attempt fails; the second gets the answer above.
  install.mockRejectedValueOnce(new Error('The connection broke'))
  const { takeOver, failure, savedSkill, canTakeOver } = openPackage({ installSkillPreview: install })
  // Nothing can be installed until the inspection has arrived.
  await vi.waitFor(() => expect(canTakeOver.value).toBe(true))
  await takeOver('install')
  expect(failure.value).toBe('The connection broke')
  await takeOver('install')
  expect(savedSkill.value).toBe(skill)
  expect(success).toHaveBeenCalledOnce()
  // Equal arguments show that the second call repeats the first attempt and doesn't start a new
  // one.
  const [first, second] = install.mock.calls as unknown as [[object], [object]]
  expect(second).toEqual(first)
  expect(first[0]).toMatchObject({ previewId: 'draft', expectedRevision: '1' })
  // It is done.
  await takeOver('save')
  // Still the two calls from before: once the skill is saved, taking it over again doesn't install
  // it again.
  expect(install).toHaveBeenCalledTimes(2)
})
