/*
 * Translates the assets of a case into the artifacts, workspace and read results that the preview
 * expects. `caseArtifacts` lists the assets, while `openedCaseArtifact` starts from a timeline
 * reference that may match none of them. Both build on `describe`, and the artifacts they return
 * can be handed to the repository's `read`, which looks the asset up again. Everything comes from
 * the case record, so nothing is fetched here.
 */
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import {
  NO_ARTIFACT_CAPABILITIES,
  type ArtifactReadResult,
  type ArtifactRepository,
} from '../../artifacts/model/artifact-repository.ts'
import type { PresentationRecord } from '../../artifacts/model/presentation-record.ts'
import type { PreviewArtifact } from '../../artifacts/model/preview-artifact.ts'
import type { ConversationEntryArtifact } from '../../conversation/domain/entry.ts'
import { translate } from '../../shell/text/translate.ts'
import type { CaseAsset, CaseShowcase } from './case-record.ts'

/** There is no such folder: the preview only wants one to be named. */
export function casePreviewWorkspace({ workspace, createdAt, updatedAt }: CaseShowcase): WorkspaceRecord {
  // The same id is computed in `describe` by way of this function, so artifacts and workspace
  // agree even when the case names no workspace.
  const id = workspace.id || 'case-readonly-workspace'
  return {
    id,
    name: workspace.name || translate('desktop.chat.caseReadonly.caseFile'),
    path: '',
    runtimeScopeId: id,
    kind: workspace.isLocal ? 'local' : 'default',
    createdAt,
    updatedAt,
  }
}

export function caseArtifacts(record: CaseShowcase): PreviewArtifact[] {
  // `describe` is spread first, so the members after it win.
  return record.assets.map((asset) => ({
    ...describe(record, asset),
    id: asset.id || asset.sourceArtifactId || asset.name,
    title: asset.name,
    path: asset.preview || asset.relativePath || asset.name,
    createdAt: asset.createdAt,
    updatedAt: record.updatedAt || asset.createdAt,
  }))
}

/** What the timeline asks to open. The case may hold no more of it than its name. */
export function openedCaseArtifact(record: CaseShowcase, reference: ConversationEntryArtifact): PreviewArtifact {
  const { id, name, source = '', mediaType } = reference
  // Takes the first asset, in record order, that matches in at least one way. Empty previews are
  // excluded because a reference without a source would otherwise match every asset without a
  // preview.
  const asset = record.assets.find(
    (each) =>
      each.sourceArtifactId === id ||
      (each.preview !== '' && each.preview === source) ||
      each.name === name ||
      each.id === id,
  )
  const title = asset?.name || name || source || 'artifact'
  // Falls back from the asset's preview to the reference's source and then to the title, which is
  // never empty because it ends in 'artifact'.
  const path = asset?.preview || source || title
  return {
    ...describe(record, asset, mediaType),
    id: asset?.id || asset?.sourceArtifactId || id || path,
    title,
    path,
    previewUrl: asset?.preview || source,
    relativePath: asset?.relativePath || source,
    createdAt: asset?.createdAt || record.createdAt,
    updatedAt: record.updatedAt,
  }
}

/** Shows what was published with the case. Nothing can be done with it. */
export function createCaseArtifactRepository(current: () => CaseShowcase | undefined): ArtifactRepository {
  return {
    async list() {
      // The case is asked for at each call, so the repository follows whichever one is current.
      const record = current()
      return record ? caseArtifacts(record) : []
    },
    getCapabilities: () => NO_ARTIFACT_CAPABILITIES,
    async read({ artifact }): Promise<ArtifactReadResult> {
      const asset = current()?.assets.find(
        ({ id, sourceArtifactId, name, preview }) =>
          id === artifact.id ||
          sourceArtifactId === artifact.id ||
          name === artifact.title ||
          (preview !== '' && preview === artifact.path),
      )
      // Without text the result counts as binary. With '# Plan' and an artifact size of 0, the
      // size becomes the text's length, 6.
      const text = asset?.text ?? ''
      return {
        path: artifact.path,
        fileName: artifact.title,
        size: artifact.size || text.length,
        mimeType: artifact.mimeType || UNKNOWN_TYPE,
        isBinary: text === '',
        ...(text && { textContent: text, editable: false }),
        ...pictureIn(asset?.preview ?? ''),
        ...(asset?.slides.length && { presentation: presentationOf(asset) }),
        openable: false,
        truncated: asset?.truncated ?? false,
      }
    },
  }
}

const UNKNOWN_TYPE = 'application/octet-stream'

function describe(record: CaseShowcase, asset: CaseAsset | undefined, mediaType = '') {
  // The asset's own type wins over the one in the reference, and the generic type stands in when
  // both are empty.
  const mimeType = asset?.mediaType || mediaType || UNKNOWN_TYPE
  return {
    sessionId: record.id,
    workspaceId: casePreviewWorkspace(record).id,
    kind: kindOf(mimeType),
    mimeType,
    size: asset?.size ?? 0,
    availability: 'available',
    source: 'web',
    backing: 'cloud',
    ...(asset?.storageKey && { downloadUrl: asset.storageKey }),
    ...(asset?.preview && { previewUrl: asset.preview }),
    ...(asset?.relativePath && { relativePath: asset.relativePath }),
  } as const
}

/**
 * The family decides first, so 'image/svg+xml' is an image although it contains 'xml'. Otherwise a
 * whole word counts: 'application/json' gives 'text' and 'application/pdf' gives 'file'.
 */
function kindOf(mediaType: string): PreviewArtifact['kind'] {
  const [family = ''] = mediaType.split('/')
  if (family === 'image' || family === 'video' || family === 'audio' || family === 'text') return family
  return /\b(json|xml|yaml)\b/.test(mediaType) ? 'text' : 'file'
}

/**
 * Slides are numbered from 0, and the page id is that number as text. The picture goes into
 * `image_url`, with `image_path` left empty.
 */
function presentationOf({ name, slides }: CaseAsset): PresentationRecord {
  return {
    path: name,
    editable: false,
    slides: slides.map(({ title, picture }, index) => {
      return { index, page_id: String(index), title, image_path: '', image_url: picture }
    }),
  }
}

/** A preview may be an address, or the picture itself. */
function pictureIn(preview: string): Pick<ArtifactReadResult, 'previewUrl' | 'base64Content'> {
  if (/^https?:/i.test(preview)) return { previewUrl: preview }
  // From 'data:image/png;base64,AAAA' only 'AAAA' is taken. A preview such as '# Plan' doesn't
  // match and yields an empty object, so plain text adds no picture.
  const [, base64Content] = /^data:[^,]*;base64,(.*)$/is.exec(preview) ?? []
  return base64Content === undefined ? {} : { base64Content }
}
