/**
 * Decides by exact string match which snapshot schema names a reader accepts: the current one, or
 * a legacy one from the list.
 */
export const QUILLSTEAD_PROJECTION_SNAPSHOT_SCHEMA = 'quillstead.conversation-projection-snapshot.v3'
/** Still read, never written. */
export const LEGACY_TAVEL_PROJECTION_SNAPSHOT_SCHEMAS = [
  'tavel.conversation-projection-snapshot.v1',
  'tavel.conversation-projection-snapshot.v2',
]

export function isSupportedProjectionSnapshotSchema(schema: string): boolean {
  return schema === QUILLSTEAD_PROJECTION_SNAPSHOT_SCHEMA || LEGACY_TAVEL_PROJECTION_SNAPSHOT_SCHEMAS.includes(schema)
}
