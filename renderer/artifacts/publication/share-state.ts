/*
 * Turns the service's snake_case record of a link into the state the app keeps, stamped with the
 * time it was fetched and how long it may be cached.
 */
import type { ArtifactShareState } from '../model/preview-artifact.ts'

/** As the cloud tells of a link. */
export interface ShareRecord {
  share_id: string
  slug: string
  url: string
  published_artifact_id?: string | null
  visibility: string
  expires_at?: string | null
  revoked_at?: string | null
  created_at?: string | null
  updated_at?: string | null
}

export interface ShareOrigin extends Pick<ArtifactShareState, 'cacheSource'> {
  /** The published copy, when the record doesn't name it. */
  fallbackPublishedArtifactId?: string
}

/**
 * Also stamped on links that are renewed without a new record.
 */
export const SHARE_CACHE_TTL_SECONDS = 300

export function shareStateFromShareRecord(
  record: ShareRecord,
  { cacheSource, fallbackPublishedArtifactId = '' }: ShareOrigin,
): ArtifactShareState {
  // An empty copy id gives way to the fallback as a missing one does; missing dates become null,
  // so readers have one case to handle.
  return {
    shareId: record.share_id,
    slug: record.slug,
    url: record.url,
    publishedArtifactId: record.published_artifact_id || fallbackPublishedArtifactId,
    visibility: record.visibility,
    expiresAt: record.expires_at ?? null,
    revokedAt: record.revoked_at ?? null,
    createdAt: record.created_at ?? null,
    updatedAt: record.updated_at ?? null,
    cacheFetchedAt: new Date().toISOString(),
    cacheTtlSeconds: SHARE_CACHE_TTL_SECONDS,
    cacheSource,
  }
}
