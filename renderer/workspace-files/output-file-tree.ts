/*
 * Builds a tree of folders and files from a flat list of outputs. buildOutputFileTree first sorts
 * out duplicates, then hangs each workspace file into folders that openFolders makes as needed,
 * and puts runtime outputs straight under the root. Folders are found by their path relative to
 * the workspace, and the empty path stands for the root. Order and childCount are right only after
 * sortChildren has run, so entries must be added before it.
 */
import type { WorkspaceFileKind, WorkspaceFileNode, WorkspaceRecord } from '@quillstead/types/workspace-files'
import { fileNameOfPath, normalizePathSlashes } from '../artifacts/model/artifact-paths.ts'

/** Something that a conversation has produced. */
export interface OutputArtifact {
  id: string
  name: string
  /** The local path of a local artifact: absolute, or relative to the workspace. */
  source: string
  /** Held by the agent runtime, or a file in the workspace. */
  backing: 'runtime' | 'local'
  mediaType: string
  /** "available", "missing" or "unknown", perhaps something else. */
  availability: string
  updatedAt: number
  /** The conversation. */
  sessionId: string
}

/** An entry of a workspace, or of the tree of outputs, whose files are artifacts. */
export interface OutputFileNode extends Omit<WorkspaceFileNode, 'availability' | 'children'> {
  artifactId?: string
  artifactSessionId?: string
  backing?: 'runtime' | 'local'
  availability?: string
  children?: OutputFileNode[]
}

export interface OutputFileTree {
  workspacePath: string
  root: OutputFileNode
  stats: { total: number; truncated: boolean; maxDepth: number; limit: number }
}

export function emptyWorkspaceFileTree(workspacePath: string): OutputFileTree {
  const root = folderNode({
    id: `root:${workspacePath || 'empty'}`,
    name: workspacePath ? fileNameOfPath(workspacePath) : 'workspace',
    path: workspacePath,
    relativePath: '',
    modifiedMs: Date.now(),
  })
  return { workspacePath, root, stats: { total: 0, truncated: false, maxDepth: 8, limit: 0 } }
}

/** Arranges the outputs of a conversation as the folders of its workspace hold them. */
export function buildOutputFileTree(
  artifacts: readonly OutputArtifact[],
  workspace: Pick<WorkspaceRecord, 'id' | 'path'>,
): OutputFileTree {
  // Runtime outputs are told apart by id, local ones by their place, so two ids for one file leave
  // one entry.
  const inRuntime = new Map<string, OutputArtifact>()
  const inWorkspace = new Map<string, OutputArtifact>()
  for (const artifact of artifacts) {
    if (artifact.backing === 'runtime') keepNewer(inRuntime, artifact.id, artifact)
    else keepNewer(inWorkspace, relativePathOf(artifact.source, workspace.path), artifact)
  }
  // All local outputs without a place share the empty key, so this drops them together, before
  // they are counted.
  inWorkspace.delete('')

  const tree = emptyWorkspaceFileTree(workspace.path)
  const folders = new Map([['', tree.root]])
  for (const [relativePath, artifact] of inWorkspace) {
    const folder = openFolders(folders, relativePath, artifact.updatedAt, workspace)
    const source = normalizePathSlashes(artifact.source)
    // A source below the workspace keeps its full path; others are joined to it. With the
    // workspace /w, ./docs/a.txt becomes /w/docs/a.txt.
    folder.children?.push({
      ...fileNode(artifact, 'local'),
      name: artifact.name || fileNameOfPath(relativePath),
      path: source.startsWith(`${rootOf(workspace.path)}/`) ? source : join(workspace.path, relativePath),
      relativePath,
    })
  }
  for (const artifact of inRuntime.values()) {
    tree.root.children?.push({
      ...fileNode(artifact, 'runtime'),
      name: artifact.name,
      path: `quillstead-runtime-artifact://${encodeURIComponent(artifact.id)}`,
      relativePath: artifact.name,
    })
  }
  sortChildren(tree.root, new Intl.Collator().compare)
  tree.stats.total = tree.stats.limit = inWorkspace.size + inRuntime.size
  return tree
}

export function fileKindOfMediaType(mediaType = ''): Exclude<WorkspaceFileKind, 'directory'> {
  const type = mediaType.toLowerCase()
  const family = (['image', 'video', 'audio', 'text'] as const).find((name) => type.startsWith(`${name}/`))
  return family ?? (type === 'application/json' ? 'text' : 'file')
}

function keepNewer(artifacts: Map<string, OutputArtifact>, key: string, artifact: OutputArtifact): void {
  const known = artifacts.get(key)
  // On equal times the one that comes later in the list stays.
  if (!known || artifact.updatedAt >= known.updatedAt) artifacts.set(key, artifact)
}

/** Where the file stands in the workspace; empty when it has no place there. */
function relativePathOf(source: string, workspacePath: string): string {
  if (/^[a-z][a-z\d+.-]*:\/\//i.test(source.trim())) return ''
  const path = normalizePathSlashes(source).replace(/^\.\//, '')
  const root = rootOf(workspacePath)
  if (path === root) return ''
  // The slash keeps /wide/a.txt from counting as inside /w; it falls to the next case, which keeps
  // a.txt alone. A relative path stays as it is.
  const relative = path.startsWith(`${root}/`)
    ? path.slice(root.length + 1)
    : /^(\/|[a-z]:\/)/i.test(path)
      ? path.slice(path.lastIndexOf('/') + 1)
      : path
  // Looks for .. as a whole part, so a..b.txt stays while docs/../a.txt has no place.
  return relative.split('/').includes('..') ? '' : relative
}

/** Finds or makes the folders on the way to a file, and answers the last. */
function openFolders(
  folders: Map<string, OutputFileNode>,
  filePath: string,
  modifiedMs: number,
  workspace: Pick<WorkspaceRecord, 'id' | 'path'>,
): OutputFileNode {
  // For docs/img/a.png this gives docs/img; called with docs/img it gives docs, and with docs the
  // empty path of the root.
  const slash = filePath.lastIndexOf('/')
  const relativePath = slash < 0 ? '' : filePath.slice(0, slash)
  let folder = folders.get(relativePath)
  if (!folder) {
    folder = folderNode({
      id: `output-dir:${workspace.id}:${relativePath}`,
      name: fileNameOfPath(relativePath),
      path: join(workspace.path, relativePath),
      relativePath,
      modifiedMs,
    })
    folders.set(relativePath, folder)
    // Passing the folder's own path as the file path finds its parent, so missing folders are made
    // all the way up.
    openFolders(folders, relativePath, modifiedMs, workspace).children?.push(folder)
  } else {
    // The date rises to that of the newest file, in the folders above too. The further call stops
    // at the root, whose empty path would lead back to itself without end.
    folder.modifiedMs = Math.max(folder.modifiedMs, modifiedMs)
    if (relativePath) openFolders(folders, relativePath, modifiedMs, workspace)
  }
  return folder
}

function folderNode(
  node: Pick<OutputFileNode, 'id' | 'name' | 'path' | 'relativePath' | 'modifiedMs'>,
): OutputFileNode {
  // Made anew for each folder, so no two share one children array.
  const empty = { size: 0, children: [], childrenLoaded: true, childCount: 0 }
  return { ...node, ...empty, kind: 'directory', mimeType: 'inode/directory' }
}

/**
 * An unknown availability is left out rather than handed on.
 */
function fileNode({ id, sessionId, mediaType, availability, updatedAt }: OutputArtifact, backing: 'runtime' | 'local') {
  return {
    id,
    artifactId: id,
    artifactSessionId: sessionId,
    backing,
    kind: fileKindOfMediaType(mediaType),
    mimeType: mediaType || 'application/octet-stream',
    size: 0,
    modifiedMs: updatedAt,
    childrenLoaded: true,
    ...(availability !== 'unknown' && { availability }),
  }
}

function sortChildren(folder: OutputFileNode, compare: (a: string, b: string) => number): void {
  const isFile = ({ kind }: OutputFileNode) => Number(kind !== 'directory')
  folder.children?.sort((a, b) => isFile(a) - isFile(b) || compare(a.name, b.name))
  // Set here, since pushing children leaves the count at 0.
  folder.childCount = folder.children?.length
  for (const child of folder.children ?? []) if (child.children) sortChildren(child, compare)
}

/**
 * A workspace at / gives an empty root; /a.txt still starts with root and slash and becomes a.txt.
 */
function rootOf(workspacePath: string): string {
  return normalizePathSlashes(workspacePath).replace(/\/$/, '')
}

function join(workspacePath: string, relativePath: string): string {
  return `${workspacePath.replace(/[\\/]+$/, '')}/${relativePath}`
}
