/** What pages see of a workspace without changing it. */
import type {
  WorkspaceDirectoryListing,
  WorkspaceFileNode,
  WorkspaceFileTree,
  WorkspaceSearchResults,
} from '@quillstead/types/workspace-files'
import { hasCode } from '@quillstead/desktop-host-storage/has-code'
import { isChildPathInside } from '../environment/shared-helpers.ts'
import type { CommandPayload } from '../registry/command-registry.ts'
import { BROKE_OFF } from '../disk/disk-threads.ts'
import { confinedStatus, openConfinedFolder, unlessMissing } from './confined-file.ts'
import {
  type ListingTools,
  createNodeMaker,
  describeEntries,
  normalizeWorkspaceRelativePath,
  showsHidden,
} from './workspace-entries.ts'
import {
  OUTSIDE_WORKSPACE,
  type WorkspacePaths,
  createWorkspaceFilePayloadError,
  isWorkspaceFilePayloadError,
  payloadPath,
} from './workspace-paths.ts'
import { findInWorkspace } from './workspace-search.ts'
import { readWorkspaceTree } from './workspace-tree.ts'

export interface WorkspaceListings {
  listWorkspaceFileTree(payload: CommandPayload): Promise<WorkspaceFileTree>
  /** One folder with everything in it. */
  listWorkspaceDirectory(payload: CommandPayload): Promise<WorkspaceDirectoryListing>
  searchWorkspaceFiles(payload: CommandPayload): Promise<WorkspaceSearchResults>
  /** A single entry, also when nothing has its path. */
  getWorkspaceFileNode(payload: CommandPayload): Promise<{ workspacePath: string; node: WorkspaceFileNode }>
}

export interface WorkspaceListingDependencies extends ListingTools {
  paths: Pick<WorkspacePaths, 'workspaceRootOf' | 'resolvePathIn'>
}

/**
 * The handlers share the paths, guessMime and onDiskThread of one dependencies object. Tree and
 * search pass it on whole to readWorkspaceTree and findInWorkspace, with the root already looked
 * up.
 */
export function createWorkspaceListings(dependencies: WorkspaceListingDependencies): WorkspaceListings {
  const { paths, guessMime, onDiskThread } = dependencies
  return {
    listWorkspaceFileTree: (payload) => readWorkspaceTree(paths.workspaceRootOf(payload), payload, dependencies),
    listWorkspaceDirectory,
    searchWorkspaceFiles: (payload) => findInWorkspace(paths.workspaceRootOf(payload), payload, dependencies),

    async getWorkspaceFileNode(payload) {
      const workspacePath = paths.workspaceRootOf(payload)
      const raw = payloadPath(payload, ...ENTRY_FIELDS)
      // An empty raw stays empty here and is then refused as outside. A page that means the root
      // has to name it, unlike in listWorkspaceDirectory.
      const filePath = raw && paths.resolvePathIn(payload, raw)
      // resolvePathIn only computes a path, which may lie elsewhere, so it is tested before the
      // disk is touched.
      if (!filePath || !isChildPathInside(filePath, workspacePath)) {
        throw createWorkspaceFilePayloadError(OUTSIDE_WORKSPACE)
      }
      const { fileNode, missingNode } = createNodeMaker(workspacePath, guessMime)
      // Only a missing entry leaves found empty and leads to missingNode. Other failures of
      // confinedStatus, a refusal among them, reject the call.
      const found = await unlessMissing(confinedStatus(filePath, workspacePath), filePath, workspacePath)
      const relativePath = normalizeWorkspaceRelativePath(filePath, workspacePath)
      return { workspacePath, node: found ? fileNode(relativePath, found.status) : missingNode(filePath) }
    },
  }

  async function listWorkspaceDirectory(payload: CommandPayload): Promise<WorkspaceDirectoryListing> {
    const workspacePath = paths.workspaceRootOf(payload)
    const raw = payloadPath(payload, ...DIRECTORY_FIELDS)
    // Without a path the workspace itself is listed.
    const folderPath = raw ? paths.resolvePathIn(payload, raw) : workspacePath
    if (!isChildPathInside(folderPath, workspacePath)) {
      throw createWorkspaceFilePayloadError('目录必须位于已授权工作区内')
    }
    const { fileNode } = createNodeMaker(workspacePath, guessMime)
    const relativePath = normalizeWorkspaceRelativePath(folderPath, workspacePath)
    // Not wrapped in unlessMissing: a folder that isn't there fails the call instead of looking
    // empty.
    const { status } = await confinedStatus(folderPath, workspacePath)
    const directory = fileNode(relativePath, status)

    // A folder that vanished, is no folder, broke off or is refused fails the call. After other
    // errors, such as missing permission, the page still gets the folder, marked unreadable and
    // without children.
    const children = await readChildren().catch((error: unknown) => {
      if (hasCode(error, 'ENOENT', 'NOT_A_DIRECTORY', BROKE_OFF) || isWorkspaceFilePayloadError(error)) throw error
      directory.unreadable = true
    })
    // Only the caught failure gives undefined. An empty folder gives an empty array, which is
    // truthy, and goes on to the result with childCount 0.
    if (!children) return { workspacePath, directory, children: [], pageInfo: { total: 0 } }
    return {
      workspacePath,
      directory: { ...directory, childrenLoaded: true, childCount: children.length },
      children,
      pageInfo: { total: children.length },
    }

    async function readChildren(): Promise<WorkspaceFileNode[]> {
      // The folder is closed when readChildren ends, so describeEntries has to be awaited inside
      // it.
      using folder = await openConfinedFolder(folderPath, workspacePath)
      // The names come as one text with slashes between them, which no file name can contain:
      // "a.md/docs" gives "a.md" and "docs". Without a name, match gives null, hence the empty
      // array.
      const names = (await onDiskThread('names', folder.at(), showsHidden(payload))).match(/[^/]+/g) ?? []
      // An empty relativePath leaves the prefix empty too, so a child is "a.md" and not "/a.md";
      // in "docs" it becomes "docs/a.md".
      const prefix = relativePath && `${relativePath}/`
      return await describeEntries(onDiskThread, folder, names, (name, status) => {
        const node = fileNode(prefix + name, status)
        // How many entries a folder holds is only known once it is listed itself.
        if (node.children) delete node.childCount
        return node
      })
    }
  }
}

/**
 * The first field that holds text wins, so the order matters. With path "a.md" and directory_path
 * "docs", a listing takes "docs", while ENTRY_FIELDS picks "a.md".
 */
const DIRECTORY_FIELDS = ['directory_path', 'directoryPath', 'directory', 'relative_path', 'relativePath', 'path']
const ENTRY_FIELDS = [
  'path',
  'filePath',
  'file_path',
  'directoryPath',
  'directory_path',
  'relativePath',
  'relative_path',
]
