/*
 * Sample data for tests: a local workspace, and a small text file as an artifact that belongs to
 * it.
 */
import { ARTIFACT_ID } from '@quillstead/artifact-contract/presentations.fixture'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import type { PreviewArtifact } from '../model/preview-artifact.ts'

export const workspace: WorkspaceRecord = {
  id: 'workspace',
  name: 'Work',
  path: '/home/me/work',
  runtimeScopeId: 'scope',
  kind: 'local',
  createdAt: '',
  updatedAt: '',
}

/**
 * Given members come last and win. No runtimeContentRef is set, so the content reader refuses this
 * artifact until a test adds one.
 */
export function shownArtifact(members: Partial<PreviewArtifact> = {}): PreviewArtifact {
  return {
    id: ARTIFACT_ID,
    sessionId: 'conversation',
    workspaceId: workspace.id,
    kind: 'file',
    title: 'Plans',
    path: '',
    mimeType: 'text/plain',
    size: 1,
    availability: 'available',
    source: 'agent-runtime',
    backing: 'runtime',
    createdAt: '',
    updatedAt: '',
    semanticKind: 'other',
    runtimeDependencyRefs: [],
    ...members,
  }
}
