/** Moves the default workspace of a user data root to the folder "new" beside it. */
import path from 'node:path'
import { createQuillsteadWorkspaceDomain } from './quillstead-workspace-domain.ts'

const [root = ''] = process.argv.slice(2)
console.info = () => {}

const domain = createQuillsteadWorkspaceDomain({
  defaultWorkspaceDir: () => path.join(root, 'new'),
  stateDbPath: () => path.join(root, 'state.db'),
})
await domain.listWorkspaces({ ensureDefault: false })
console.log('begun')
await domain.migrateDefaultWorkspaceIfNeeded()
