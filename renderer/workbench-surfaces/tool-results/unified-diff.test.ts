/*
 * Checks how diffs are read for display below a call and for review by file, on two shared
 * samples: one with an Index line and plain paths, one in git's form. For display, outline reduces
 * the parsed files to short strings; the review model is compared by its fields.
 */
import { expect, test } from 'vitest'
import { looksLikeDiff, parseConversationDiff, parseUnifiedDiff } from './unified-diff.ts'

/**
 * The removed "-- note" becomes "--- note" here, which looks like the first path line of a file.
 */
const ours = `Index: notes/a.md
===================================================================
--- notes/a.md
+++ notes/a.md
@@ -1,4 +1,4 @@
 for
--- note
+++i;
 end
\\ No newline at end of file
`

/**
 * Covers a hunk without line counts, a deleted file with its name in octal bytes, and a binary
 * file without hunks.
 */
const fromGit = `diff --git a/one.txt b/one.txt
index 1..2 100644
--- a/one.txt
+++ b/one.txt
@@ -7 +7,2 @@ head
-a
+b
+c
diff --git "a/\\346\\226\\207.txt" "b/\\346\\226\\207.txt"
deleted file mode 100644
--- "a/\\346\\226\\207.txt"
+++ /dev/null
@@ -1 +0,0 @@
-gone
diff --git a/p.png b/p.png
Binary files a/p.png and b/p.png differ
`

function outline(text: string, path?: string) {
  return parseUnifiedDiff(text, path).map((file) => [
    file.path,
    ...file.lines.map(({ type, oldNumber = '', newNumber = '' }) => `${type} ${oldNumber}:${newNumber}`),
  ])
}

test('inside a hunk the first character says what a line is', () => {
  expect(outline(ours)).toEqual([
    ['notes/a.md', 'file :', 'file :', 'hunk :', 'context 1:1', 'remove 2:', 'add :2', 'context 3:3', 'context :'],
  ])
})

test('each file has its own path, also without a line of its tool', () => {
  // Without the Index line, only the hunk right after the two path lines shows that another file
  // begins.
  const second = ours.replaceAll('notes/a.md', 'b.md').split('\n').slice(2).join('\n')
  expect(outline(ours + second).map(([path]) => path)).toEqual(['notes/a.md', 'b.md'])
  expect(outline(ours + ours)).toEqual([...outline(ours), ...outline(ours)])
  expect(outline(fromGit).map(([path]) => path)).toEqual(['one.txt', '文.txt', 'p.png'])
  expect(outline('--- a/x\n+++ b/x\n@@ -1 +1 @@\n-a\n+b\n c')).toEqual([
    ['x', 'file :', 'file :', 'hunk :', 'remove 1:', 'add :1', 'context 2:2'],
  ])
})

test('any other text is its lines', () => {
  expect(outline('+a\nb', 'a.txt')).toEqual([['a.txt', 'add :', 'context :']])
  // An empty text leaves no lines to scan, so the fallback of one raw context line answers.
  expect(outline('')).toEqual([[undefined, 'context :']])
})

test('a change is reviewed file by file', () => {
  const { status, files } = parseConversationDiff(fromGit)
  expect(status).toBe('ready')
  expect(files).toMatchObject([
    { id: 'one.txt', newPath: 'one.txt', added: 2, removed: 1, binary: false },
    { id: '文.txt', newPath: '文.txt', added: 0, removed: 1, binary: false },
    { id: 'p.png', binary: true, lines: [] },
  ])
  // Ids count lines of the whole text from 0, including the four dropped before this hunk.
  expect(files[0]?.lines).toEqual([
    { id: 'line-4', kind: 'header', text: '@@ -7 +7,2 @@ head' },
    { id: 'line-5', kind: 'removed', oldLine: 7, text: '-a' },
    { id: 'line-6', kind: 'added', newLine: 7, text: '+b' },
    { id: 'line-7', kind: 'added', newLine: 8, text: '+c' },
  ])
  const twice = parseConversationDiff(ours + ours).files.map(({ id }) => id)
  expect(twice).toEqual(['notes/a.md', 'notes/a.md:1'])
})

test('what is no change says so', () => {
  const surface = 'desktop.vnext.surface'
  expect([null, ' \n'].map((diff) => parseConversationDiff(diff).status)).toEqual(['empty', 'empty'])
  expect(parseConversationDiff('hello')).toMatchObject({ status: 'invalid', errorKey: `${surface}.diffFormatError` })
  // The null character is looked for before scanning, so it outweighs an otherwise readable diff.
  expect(parseConversationDiff(`${ours}\0`)).toMatchObject({ errorKey: `${surface}.diffBinaryError` })
  expect(['--- PASS: one\n--- PASS: two', '--- ping ---', ours, fromGit, 'x\n@@ -1 +1 @@'].map(looksLikeDiff)).toEqual([
    false,
    false,
    true,
    true,
    true,
  ])
})
