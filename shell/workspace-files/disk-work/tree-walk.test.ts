/*
 * Checks, with real permissions on disk, that the tree walk marks a folder it can't look into as
 * unreadable.
 */
import { chmod } from 'node:fs/promises'
import { expect, test } from 'vitest'
import { createWorkspaceRoom } from '../workspace-files.fixture.ts'
import { walkTree } from './tree-walk.ts'

// With 0o111 listing the folder fails; with 0o444 listing would work, but the path through "."
// fails.
test.skipIf(process.platform === 'win32').each([
  ['read', 0o111],
  ['entered', 0o444],
])('a folder that may not be %s does not pass for an empty one', async (_what, mode) => {
  const { folder, at, write } = await createWorkspaceRoom()
  await write({ 'closed/a.md': '' })
  // The folders above must stay passable for the unprivileged user, or the walk would fail before
  // it reaches `closed`.
  await Promise.all([chmod(folder, 0o755), chmod(at(), 0o755), chmod(at('closed'), mode)])
  const { root } = withoutPrivileges(() => walkTree(at(), { maxDepth: 6, limit: 50, showsHidden: false }))
  await chmod(at('closed'), 0o755)
  expect(root.entries).toMatchObject([{ name: 'closed', folder: { unreadable: true } }])
})

/** Permissions mean nothing to root. */
function withoutPrivileges<Result>(work: () => Result): Result {
  if (process.geteuid!() !== 0) return work()
  // Only the effective user changes, so the process can switch back to root afterwards.
  process.seteuid!(NOBODY)
  try {
    return work()
  } finally {
    process.seteuid!(0)
  }
}

const NOBODY = 65_534
