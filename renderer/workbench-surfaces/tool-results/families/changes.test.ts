/*
 * Checks where a change is looked for in an answer and which texts do not count as one.
 */
import { expect, test } from 'vitest'
import { aCall } from '../tool-call.fixture.ts'
import { resultDiffBlocks } from './changes.ts'

test('a change is found wherever a tool puts it', () => {
  const change = '--- a.md\n+++ a.md\n@@ -1 +1 @@\n-a\n+b'
  const call = aCall('any', { arguments: { file_path: 'docs/a.md' } })
  for (const value of [
    change,
    { patch: change },
    { data: { diff: ' ', unifiedDiff: change } },
    JSON.stringify({ diff: change }),
  ]) {
    expect(resultDiffBlocks(call, value)).toMatchObject([
      { kind: 'diff', files: [{ path: 'docs/a.md', lines: { length: 5 } }] },
    ])
  }
  // The first filled member decides: 'none' under `diff` ends the search, so the real change under
  // `patch` goes unused.
  for (const value of ['--- PASS: all', { diff: 'none', patch: change }, 3])
    expect(resultDiffBlocks(call, value)).toBeNull()
})
