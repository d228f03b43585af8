import { createHash } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import path from 'node:path'
import { pipeline } from 'node:stream/promises'
import { ArtifactKind } from '@quillstead/agent-protocol/resource_records'
import { writeNewFile } from '@quillstead/desktop-host-storage/durable-files'
import type { DeckOrigin } from '@quillstead/office-engine/writing/page'
import type { Artifact, ArtifactStore } from '../../artifacts/artifact-store.ts'
import { presentationFile, referenceTo } from '../../artifacts/published-deck.ts'
import type { ContentStore } from '../../content/content-store.ts'
import { MAX_OPENED_BYTES } from '../../files/folder-files.ts'
import type { DraftPage, WorkOnDeck } from '../../presentations/deck-work.ts'
import type { Draft } from '../../presentations/drafts.ts'
import { ToolFailure } from '../../tool-contract/tool-failure.ts'
import { placeToRead } from '../../tool-contract/workplace.ts'
import type { AuthorParameters } from './author-arguments.ts'
import type { AuthorScene } from './author-scene.ts'

export interface OpenedDeck {
  /** Not the draft's own yet. */
  file: string
  title: string
  pages: DraftPage[]
  origin: DeckOrigin | null
  /** Whose next version it becomes; null for what isn't ours. */
  artifactId: string | null
  /** Of a file that was named. */
  path?: string
}

export interface DeckShelf {
  artifacts: ArtifactStore
  contents: ContentStore
  workOnDeck: WorkOnDeck
}

/** Only the latest count: people don't change what has lain there for long. */
const MAX_LOOKED_INTO = 40

/** Finds a presentation as it is now: people may have worked on the file in their folder. */
export async function openDeckOf(
  { artifact_id: wanted, path: name }: AuthorParameters,
  { artifacts, contents, workOnDeck }: DeckShelf,
  { workplace, call, folder }: AuthorScene,
): Promise<OpenedDeck> {
  const decks = artifacts.ofConversation(call.conversationId).filter(({ kind }) => kind === ArtifactKind.PRESENTATION)

  async function named(file: string): Promise<OpenedDeck> {
    const { real, shown } = await placeToRead(file, workplace, call.isAllowed)
    const status = await stat(real)
    if (!status.isFile() || !/\.pptx$/i.test(real)) throw new ToolFailure(`${shown} is no .pptx`)
    if (status.size > MAX_OPENED_BYTES) throw new ToolFailure(`${shown} is too large (${status.size} bytes)`)
    const read = await workOnDeck({ work: 'read', file: real }, call.signal)
    const artifact = decks.find(({ id }) => id === read.origin?.artifactId)
    const title = artifact?.title ?? path.basename(real).replace(/\.pptx$/i, '')
    return { file: real, title, ...read, artifactId: artifact?.id ?? null, path: real }
  }

  if (name !== undefined) return named(name)
  const artifact = wanted === undefined ? decks[0] : decks.find(({ id }) => id === wanted)
  if (!artifact) {
    const others = decks.map(({ id, title }) => `${id} (“${title}”)`).join(', ')
    const hint = others ? `There is: ${others}` : 'Give the path of a .pptx.'
    throw new ToolFailure(`There is no such presentation in this conversation. ${hint}`)
  }
  const { id: artifactId, title, current } = artifact
  const inFolder = await fileInFolder(artifact, workOnDeck, { workplace, call })
  const file = inFolder ?? path.join(folder, 'version.pptx')
  if (inFolder === null) {
    await writeNewFile(file, contents.stream(presentationFile(contents, contents.byId(current.content))))
  }
  return { file, title, ...(await workOnDeck({ work: 'read', file }, call.signal)), artifactId }
}

/** Whether a draft lacks what people have saved, or what has been published, since it was opened. */
export async function isOutdated(
  { artifactId, notes: { opened } }: Draft,
  { artifacts, contents, workOnDeck }: DeckShelf,
  scene: Pick<AuthorScene, 'workplace' | 'call'>,
): Promise<boolean> {
  if (!opened) return false
  if (opened.path !== undefined) return isOther(opened.path, opened.sha256)
  // All that has made it may have been taken back.
  const artifact = artifactId === null ? undefined : artifacts.find(artifactId)
  if (!artifact) return false
  const inFolder = await fileInFolder(artifact, workOnDeck, scene)
  if (inFolder !== null) return isOther(inFolder, opened.sha256)
  return referenceTo(presentationFile(contents, contents.byId(artifact.current.content))).sha256 !== opened.sha256
}

export async function digestOf(file: string): Promise<string> {
  const hash = createHash('sha256')
  await pipeline(createReadStream(file), hash)
  return hash.digest('hex')
}

/** One that is gone takes nothing along that anybody would miss. */
async function isOther(file: string, sha256: string): Promise<boolean> {
  const isThere = await stat(file).then(
    (status) => status.isFile(),
    () => false,
  )
  return isThere && (await digestOf(file)) !== sha256
}

/** Where people have saved the latest version: programs keep what is written into a file about its artifact. */
async function fileInFolder(
  { id, current }: Artifact,
  workOnDeck: WorkOnDeck,
  { workplace, call }: Pick<AuthorScene, 'workplace' | 'call'>,
): Promise<string | null> {
  if (workplace.folder === null) return null
  const files = await latestDecks(workplace.folder)
  const { origins } = await workOnDeck({ work: 'origins', files }, call.signal)
  const index = origins.findIndex((origin) => origin?.artifactId === id && origin.version === current.version)
  return files[index] ?? null
}

/** At the top of the folder, the one that was changed last first. */
async function latestDecks(folder: string): Promise<string[]> {
  const names = (await readdir(folder)).filter((name) => /^[^.~].*\.pptx$/i.test(name))
  const found = names.map(async (name) => {
    const file = path.join(folder, name)
    const status = await stat(file).catch(() => null)
    return status?.isFile() && status.size <= MAX_OPENED_BYTES ? [{ file, changedAt: status.mtimeMs }] : []
  })
  return (await Promise.all(found))
    .flat()
    .sort((one, other) => other.changedAt - one.changedAt)
    .slice(0, MAX_LOOKED_INTO)
    .map(({ file }) => file)
}
