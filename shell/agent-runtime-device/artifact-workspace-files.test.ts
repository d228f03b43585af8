/*
 * Runs deliveries into real temporary folders and reads back the names and texts left there.
 * Requests go through the materializer with a workspace attached, and the receipts stay on disk
 * between calls, so a later delivery in a test meets what an earlier one wrote. The tests change
 * files, folders, the workspace list or the receipt between two deliveries, then check which file
 * is answered or which error code is thrown.
 */
import {
  mkdirSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { createAgentRuntimeArtifactMaterializer } from './artifact-materializer.ts'
import { createArtifactWorkspaceFiles } from './artifact-workspace-files.ts'
import { CONVERSATION_ID, testDeck, testFolder, WORKSPACE_ID } from './artifacts.fixture.ts'

/** Delivers as the application does, by way of the materializer. */
function createTestDelivery() {
  // Deliveries answer resolved paths, so the expected ones have to start from a resolved folder
  // too, or they would differ wherever the temporary folder lies behind a link.
  const folder = realpathSync(testFolder())
  const workspace = path.join(folder, 'work')
  mkdirSync(workspace)
  // The same array is handed out at each lookup, so a test can add a record or change a path
  // between two deliveries.
  const workspaces = [{ path: workspace, runtimeScopeId: WORKSPACE_ID }]
  const workspaceFiles = createArtifactWorkspaceFiles({
    stateRoot: path.join(folder, 'bindings'),
    standaloneRoot: path.join(folder, 'private'),
    listWorkspaces: async () => workspaces,
  })
  const materializer = createAgentRuntimeArtifactMaterializer({
    root: path.join(folder, 'cache'),
    workspaceFiles,
    shell: { openPath: async () => '', showInFolder() {} },
    createPreviewUrl: (file) => file,
    listOpenMethods: async () => [],
    execFile: async () => ({ stdout: '', stderr: '' }),
  })
  const receipts = () => {
    // Takes the first key folder, which is the right one as long as a test has delivered a single
    // artifact for one account and workspace.
    const [key = ''] = readdirSync(path.join(folder, 'bindings'))
    return path.join(folder, 'bindings', key)
  }
  return {
    folder,
    workspace,
    workspaces,
    deliver: (
      text: string,
      version = '1',
      { assertCurrent = () => {}, workspaceId = WORKSPACE_ID }: DeliveryTurns = {},
    ) =>
      materializer.materialize({
        ...testDeck(text, version),
        workspace: { workspaceId, conversationId: CONVERSATION_ID, account: 'me', assertCurrent },
      }),
    // Leftovers are listed as well, so an exact match also proves that no temporary file has
    // stayed behind.
    inWorkspace: () => Object.fromEntries(readdirSync(workspace).map((name) => [name, textOf(workspace, name)])),
    readReceipt: () => JSON.parse(readFileSync(path.join(receipts(), '1.json'), 'utf8')) as Record<string, string>,
    writeReceipt: (receipt: object) => writeFileSync(path.join(receipts(), '1.json'), JSON.stringify(receipt)),
  }
}

interface DeliveryTurns {
  assertCurrent?: () => void
  workspaceId?: string | null
}

const textOf = (folder: string, name: string) => readFileSync(path.join(folder, name), 'utf8')

test('each version becomes a file of its own, and no file of the user is touched', async () => {
  const { workspace, deliver, inWorkspace } = createTestDelivery()
  writeFileSync(path.join(workspace, 'Deck (v2).pptx'), 'mine')
  const [first, same] = await Promise.all([deliver('one'), deliver('one')])
  expect(same).toEqual(first)
  expect(first).toMatchObject({ fileName: 'Deck.pptx', cache: false, externallyModified: false })
  // The user's file has the wanted name but 4 bytes instead of 3, so it isn't taken for the
  // delivered one, and index 1 gives the name with (2).
  expect((await deliver('two', '2')).fileName).toBe('Deck (v2) (2).pptx')
  expect(inWorkspace()).toEqual({ 'Deck.pptx': 'one', 'Deck (v2).pptx': 'mine', 'Deck (v2) (2).pptx': 'two' })
})

test('what the user does with a delivered file stands', async () => {
  const { workspace, workspaces, deliver, inWorkspace } = createTestDelivery()
  const { path: filePath } = await deliver('one')
  writeFileSync(filePath, 'one, changed')
  // The text has grown from 3 bytes to 12, and the answer gives the size on disk, not that of the
  // version.
  expect(await deliver('one')).toMatchObject({ path: filePath, size: 12, externallyModified: true })
  expect(inWorkspace()).toEqual({ 'Deck.pptx': 'one, changed' })

  rmSync(filePath)
  // The receipt still says delivered, so the file is reported missing rather than written again.
  await expect(deliver('one')).rejects.toMatchObject({ code: 'ARTIFACT_WORKSPACE_FILE_MISSING' })
  expect(inWorkspace()).toEqual({})
  symlinkSync('/dev/null', filePath)
  await expect(deliver('one')).rejects.toMatchObject({ code: 'ARTIFACT_WORKSPACE_FILE_INVALID' })

  const [entry] = workspaces
  // Two records with one scope id leave open which folder is meant, so neither is used.
  workspaces.push(entry!)
  await expect(deliver('one')).rejects.toMatchObject({ code: 'ARTIFACT_WORKSPACE_UNAVAILABLE' })
  workspaces.pop()
  rmSync(workspace, { recursive: true })
  await expect(deliver('one')).rejects.toMatchObject({ code: 'ARTIFACT_WORKSPACE_UNAVAILABLE' })
})

test('a file that moved with its folder is still the delivered one', async () => {
  const { folder, workspace, workspaces, deliver } = createTestDelivery()
  const { path: filePath } = await deliver('one')
  writeFileSync(filePath, 'one, changed')
  const moved = path.join(folder, 'moved')
  // The receipt's key is made without the folder's path, so the receipt is found again after the
  // move.
  renameSync(workspace, moved)
  workspaces[0]!.path = moved
  expect(await deliver('one')).toMatchObject({ path: path.join(moved, 'Deck.pptx'), externallyModified: true })
  expect(readdirSync(moved)).toEqual(['Deck.pptx'])
})

test('a deck that was published from the folder itself stays one file', async () => {
  const { workspace, deliver, inWorkspace } = createTestDelivery()
  writeFileSync(path.join(workspace, 'Deck.pptx'), 'one')
  expect((await deliver('one')).fileName).toBe('Deck.pptx')
  writeFileSync(path.join(workspace, 'Deck.pptx'), 'two')
  // Deck (v2).pptx is tried first and doesn't exist; then the published name is, and the bytes of
  // the new version already lie there.
  expect(await deliver('two', '2')).toMatchObject({ fileName: 'Deck.pptx', externallyModified: false })
  expect(inWorkspace()).toEqual({ 'Deck.pptx': 'two' })
})

test('a delivery goes on where it was interrupted', async () => {
  const { workspace, deliver, inWorkspace, readReceipt, writeReceipt } = createTestDelivery()
  // Signed out at each of its steps.
  for (let steps = 0; inWorkspace()['Deck.pptx'] === undefined; steps += 1) {
    // Lets this many checks pass and throws at the next: with steps at 2 the third check fails.
    // Receipts stay between rounds, so later rounds also start from what earlier ones left.
    let left = steps
    const assertCurrent = () => {
      if (left === 0) throw Object.assign(new Error(), { code: 'ARTIFACT_WORKSPACE_ACCOUNT_CHANGED' })
      left -= 1
    }
    await deliver('one', '1', { assertCurrent }).catch((error: unknown) =>
      expect(error).toMatchObject({ code: 'ARTIFACT_WORKSPACE_ACCOUNT_CHANGED' }),
    )
    const files = inWorkspace()
    // Whichever check fails, the folder shows either nothing or the whole file, never a part of it
    // or a temporary name.
    expect([{}, { 'Deck.pptx': 'one' }]).toContainEqual(files)
  }

  // Killed after the file had its name.
  writeReceipt({ ...readReceipt(), status: 'pending' })
  // The pending receipt names a file that already has the right content, so that file is adopted
  // instead of a second copy being written.
  expect((await deliver('one')).fileName).toBe('Deck.pptx')
  expect(readReceipt()).toMatchObject({ status: 'delivered' })

  // Killed before that: the name is kept, and the leftover goes.
  const temporaryFileName = '.quillstead-00000000-0000-4000-8000-000000000000.tmp'
  writeReceipt({ ...readReceipt(), fileName: 'Deck (7).pptx', status: 'pending', temporaryFileName })
  writeFileSync(path.join(workspace, temporaryFileName), 'on')
  // Deck.pptx has the same content, but a pending receipt is tried under its own name alone, so
  // the delivery doesn't fall back to that file.
  expect((await deliver('one')).fileName).toBe('Deck (7).pptx')
  expect(inWorkspace()).toEqual({ 'Deck.pptx': 'one', 'Deck (7).pptx': 'one' })
})

test('a receipt that is not ours removes nothing', async () => {
  const { workspace, deliver, inWorkspace, readReceipt, writeReceipt } = createTestDelivery()
  await deliver('one')
  const receipt = readReceipt()
  writeFileSync(path.join(workspace, 'diary.txt'), 'mine')
  const changes = [{ temporaryFileName: 'diary.txt' }, { fileName: '../Deck.pptx' }, { root: '/' }, { status: 'done' }]
  for (const change of changes) {
    // Starts from the intact receipt each time, so a single field is wrong and has to be enough
    // for the refusal.
    writeReceipt({ ...receipt, ...change })
    await expect(deliver('one')).rejects.toMatchObject({ code: 'ARTIFACT_WORKSPACE_RECEIPT_CONFLICT' })
  }
  // A delivery removes the temporary file its receipt names, so accepting the first change would
  // have deleted the diary.
  expect(Object.keys(inWorkspace())).toEqual(['Deck.pptx', 'diary.txt'])
})

test('a conversation without a workspace has a private folder', async () => {
  const { folder, deliver, inWorkspace } = createTestDelivery()
  const { path: filePath } = await deliver('one', '1', { workspaceId: null })
  // The 64 hex digits are the digest of the account, and the bare dots in the pattern match the
  // path separator of either platform.
  expect(path.relative(path.join(folder, 'private'), filePath)).toMatch(
    new RegExp(`^[\\da-f]{64}.${CONVERSATION_ID}.Deck.pptx$`),
  )
  expect(inWorkspace()).toEqual({})
})
