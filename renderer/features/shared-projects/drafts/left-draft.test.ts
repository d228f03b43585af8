import { expect, test } from 'vitest'
import type { RetainedFiles } from '../connection/shared-project-view-state.ts'
import { sourceOfBytes } from '../hosted/files/workspace-upload.ts'
import { leftFilesOf, saveLeftFiles } from './left-draft.ts'

const bytes = (text: string) => new TextEncoder().encode(text)

/** A draft in which one file was written, one only renamed, and one removed. */
function draftWith(files: Record<string, string>): RetainedFiles['draft'] {
  const file = { node: { case: 'file' } }
  const written = Object.keys(files).map((path) => ({ path, after: file }))
  const draft = {
    changes: () => [...written, { path: 'renamed.txt', after: file }, { path: 'gone.txt' }],
    // The renamed file has no source here, and the removed one has no state after the change, so
    // leftFilesOf passes over both.
    file: (path: string) => ({ source: path in files ? sourceOfBytes(bytes(files[path]!)) : undefined }),
  }
  return draft as unknown as RetainedFiles['draft']
}

function createDisk() {
  const saved: Record<string, Uint8Array[]> = {}
  const pick = async (name: string) => {
    const pieces: Uint8Array[] = []
    return {
      // Copied, so that a writer may reuse its buffer.
      write: async (_: bigint, piece: Uint8Array) => void pieces.push(piece.slice()),
      // Only a commit makes the pieces visible to textOf; until then it gives ''.
      commit: async () => void (saved[name] = pieces),
      abort: async () => {},
    }
  }
  return { pick, textOf: (name: string) => saved[name]?.map((piece) => new TextDecoder().decode(piece)).join('') ?? '' }
}

test('what a member wrote and never published can be saved, word for word', async () => {
  const { pick, textOf } = createDisk()
  // 100,000 bytes, so copy needs four pieces: three of 32,768 and a last one of 1,696.
  const long = 'Kitchen and garden. '.repeat(5000)
  const one = leftFilesOf({ draft: draftWith({ 'plans/rooms.txt': long }) })
  expect(await saveLeftFiles(one, 'House', pick)).toBe(true)
  expect(textOf('rooms.txt')).toBe(long)

  const edit = { path: 'note.txt', before: '', text: 'Not even saved' }
  const two = leftFilesOf({ draft: draftWith({ 'rooms.txt': 'Kitchen' }), edit })
  expect(two.map(({ path }) => path)).toEqual(['rooms.txt', 'note.txt'])
  expect(await saveLeftFiles(two, 'House', pick)).toBe(true)
  for (const words of ['rooms.txt', 'Kitchen', 'note.txt', 'Not even saved'])
    expect(textOf('House.tar')).toContain(words)
  // No sink means that the member has declined, which is false and not an error.
  expect(await saveLeftFiles(two, 'House', async () => null)).toBe(false)
})
