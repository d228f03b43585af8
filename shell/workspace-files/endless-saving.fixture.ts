/** Saves one file for ever, each time with a text that begins with the digest of the rest. */
import path from 'node:path'
import { sha256, versionOf } from './file-version.fixture.ts'
import { createTextSaveQueue } from './text-save-queue.ts'
import { createTextSave } from './text-save.ts'
import { authorizePayload, createWorkspacePaths } from './workspace-paths.ts'

/**
 * The folder must already hold `a.md`, as its version is read before the first save.
 */
const [root = ''] = process.argv.slice(2)
const { resolveScopedWorkspacePath } = createWorkspacePaths({
  runtimeEnv: { workspaceRoot: root, userDataRoot: '' },
  homeDirectory: root,
})
const serializeTextSave = createTextSaveQueue(console)
const save = createTextSave({ resolveScopedWorkspacePath, serializeTextSave, logger: console })

let version = await versionOf(path.join(root, 'a.md'))
for (let count = 0; ; count += 1) {
  // Lengths go round in sevens: count 0 gives 40,000 characters, count 6 gives 160,000 and count 7
  // is back at 40,000.
  const body = `${count} `.repeat(20_000 + (count % 7) * 10_000)
  const text = `${sha256(body)}\n${body}`
  const payload = authorizePayload({ path: 'a.md', text, ...version }, { id: 'notes', path: root })
  const saved = await save(payload)
  // The next save must name the version that this one left, or it would name a file that is
  // already replaced.
  version = { expected_file_identity: saved.fileIdentity, expected_content_sha256: saved.contentSha256 }
  if (count === 0) console.log('begun')
}
