/*
 * Turns an inspected draft of a skill into rows of a folding tree, artifacts for the preview, and
 * a repository that reads their content but lets nobody edit it. The tree is built and sorted
 * once; each call for rows only walks it with the folders that are open. An artifact's id names
 * its draft and path, and the repository compares it with its own inspection before it reads. The
 * same test of the media type chooses the kind of an artifact and how its content is decoded.
 */
import { isTextualMediaType } from '@quillstead/artifact-contract/media-types'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import type { ArtifactReadResult, ArtifactRepository } from '../../artifacts/model/artifact-repository.ts'
import type { PreviewArtifact } from '../../artifacts/model/preview-artifact.ts'
import { base64Of } from '../../artifacts/reading/base64.ts'
import type { SkillPreviewClient, SkillPreviewInspection } from '../../features/plugins/index.ts'
import { translate } from '../../shell/text/translate.ts'

type SkillPreviewResource = SkillPreviewInspection['resources'][number]

export interface SkillPackageFileTree {
  /** The paths of all folders. */
  readonly directories: readonly string[]
  /** What shows while these folders are open. */
  rows(expanded: ReadonlySet<string>): readonly SkillPackageTreeRow[]
}

export interface SkillPackageTreeRow {
  /** Its path. */
  readonly id: string
  readonly name: string
  readonly depth: number
  readonly kind: 'directory' | 'file'
  /**
   * Set on files only.
   */
  readonly resource?: SkillPreviewResource
}

/** SKILL.md comes first, then folders, then the other files. */
export function buildSkillPackageFileTree(resources: readonly SkillPreviewResource[]): SkillPackageFileTree {
  // Rows by the path of their folder; the empty path is the root, which exists even when there are
  // no resources.
  const childrenOf = new Map<string, SkillPackageTreeRow[]>([['', []]])
  for (const resource of resources) {
    // Empty names are dropped, so 'a//b' and '/a/b' lie where 'a/b' does.
    const names = resource.path.split('/').filter((name) => name !== '')
    let folder = ''
    for (const [depth, name] of names.entries()) {
      const id = folder ? `${folder}/${name}` : name
      const isFile = depth === names.length - 1
      // The folder is there by now: it is the root, or the step before has entered it.
      const siblings = childrenOf.get(folder)!
      if (isFile) siblings.push(Object.freeze({ id, name, depth, kind: 'file', resource }))
      else if (!childrenOf.has(id)) {
        // A folder gets its row from the first file that lies below it; later files find it in the
        // map.
        siblings.push(Object.freeze({ id, name, depth, kind: 'directory' }))
        childrenOf.set(id, [])
      }
      folder = id
    }
  }
  // Numbers are compared by value, so 'step2' comes before 'step10'.
  const { compare } = new Intl.Collator(undefined, { numeric: true })
  for (const siblings of childrenOf.values()) {
    siblings.sort((one, other) => rankOf(one) - rankOf(other) || compare(one.name, other.name))
  }

  function rowsBelow(folder: string, expanded: ReadonlySet<string>): SkillPackageTreeRow[] {
    // Only open folders are entered. One that is open inside a shut one gives no rows, but shows
    // its content as soon as its parent opens.
    return childrenOf.get(folder)!.flatMap((row) => {
      const isOpen = row.kind === 'directory' && expanded.has(row.id)
      return isOpen ? [row, ...rowsBelow(row.id, expanded)] : [row]
    })
  }
  return Object.freeze({
    directories: Object.freeze([...childrenOf.keys()].filter((id) => id !== '')),
    rows: (expanded: ReadonlySet<string>) => Object.freeze(rowsBelow('', expanded)),
  })
}

/** The files lie in the draft, and in no folder that the user could open. */
export const SKILL_PACKAGE_WORKSPACE: WorkspaceRecord = {
  id: 'skill-package',
  name: '',
  path: '',
  runtimeScopeId: '',
  kind: 'local',
  createdAt: '',
  updatedAt: '',
}

export function previewArtifactOf({ preview }: SkillPreviewInspection, file: SkillPreviewResource): PreviewArtifact {
  // A draft has one time of change, which all its files share.
  const changedAt = new Date(preview.updatedAtUnixMs).toISOString()
  return {
    id: artifactIdOf(preview.previewId, file.path),
    workspaceId: SKILL_PACKAGE_WORKSPACE.id,
    kind: isText(file) ? 'text' : 'file',
    title: file.path.slice(file.path.lastIndexOf('/') + 1),
    path: file.path,
    relativePath: file.path,
    mimeType: file.mediaType,
    size: file.size,
    availability: 'available',
    source: 'agent-runtime',
    backing: 'runtime',
    createdAt: changedAt,
    updatedAt: changedAt,
    // The same bytes in another revision needn't be read again.
    runtimeFileRevision: file.sha256,
  }
}

/** Reads the files of one draft, as it was inspected. Nobody can change them here. */
export function createSkillPackageRepository(
  inspection: SkillPreviewInspection,
  read: SkillPreviewClient['readSkillPreviewResource'],
): ArtifactRepository {
  return {
    async read({ artifact }): Promise<ArtifactReadResult> {
      const path = artifact.relativePath?.trim() ?? ''
      const { preview, resources } = inspection
      const isKnown = resources.some((resource) => resource.path === path)
      // The id is compared as well as the path. Another draft may have a file at the same path,
      // and its artifact must not be answered with this draft's content.
      if (!isKnown || artifact.id !== artifactIdOf(preview.previewId, path)) {
        throw new Error(translate('desktop.vnext.surface.skillPackage.filePathUnavailable'))
      }
      // The size below is counted from the bytes that arrived, not taken from the inspection.
      const { resource, content } = await read({ inspection, path })
      const file = { path, fileName: artifact.title, size: content.length, mimeType: resource.mediaType }
      const locked = { editable: false, openable: false }
      return isText(resource)
        ? { ...file, ...locked, isBinary: false, textContent: UTF_8.decode(content) }
        : { ...file, ...locked, isBinary: true, base64Content: base64Of(content) }
    },
  }
}

/**
 * Because of `fatal`, bytes that aren't valid UTF-8 make the read fail instead of showing
 * replacement characters.
 */
const UTF_8 = new TextDecoder('utf-8', { fatal: true })
const OTHER_TEXTS = ['application/yaml', 'application/javascript']

/**
 * Images are never texts here, even those written as text such as image/svg+xml: they go out as
 * base64.
 */
function isText({ mediaType }: SkillPreviewResource): boolean {
  return OTHER_TEXTS.includes(mediaType) || (isTextualMediaType(mediaType) && !mediaType.startsWith('image/'))
}

/**
 * Used both to make an id and to check it; a change of form has to happen here, for both at once.
 */
function artifactIdOf(previewId: string, path: string): string {
  return `skill-package:${previewId}:${path}`
}

/**
 * Goes by the role, not by the name. Folders have no resource, so they get 1, and all other files
 * 2.
 */
function rankOf({ kind, resource }: SkillPackageTreeRow): number {
  if (resource?.role === 'instructions') return 0
  return kind === 'directory' ? 1 : 2
}
