/** What members of a shared project and its home must agree on. Whoever goes beyond is refused by the other side. */

const KIB = 1024
const MIB = 1024 * KIB

/** One record on a lane. */
export const MAX_LANE_RECORD_BYTES = 64 * KIB
/** Between a page and its device so many travel together: each journey takes longer than what it carries. */
export const MAX_RECORDS_AT_ONCE = 16
/** A request or reply, before the record of its lane is put around it. */
export const MAX_REQUEST_BYTES = 48 * KIB

/** Contents travel in pieces of exactly this size, but for the last one. So do those of an archive. */
export const WORKSPACE_CHUNK_BYTES = 32 * KIB

/** An encoded `WorkspaceTree`. */
export const MAX_TREE_BYTES = 16 * MIB
export const MAX_TREE_ENTRIES = 100_000
export const MAX_TREE_PATH_BYTES = 4096
/** One file of a project, and all of them. */
export const MAX_PROJECT_CONTENT_BYTES = 64 * KIB * MIB

/** What a member proposes as the next version, without its files. */
export const MAX_PUBLICATION_BYTES = 16 * MIB
export const MAX_PUBLICATION_RECEIPT_BYTES = 17 * MIB
/** How many versions are told of at once. */
export const VERSIONS_PAGE = 128

/** A conversation as it is sent to members. */
export const MAX_SNAPSHOT_BYTES = 64 * MIB
export const CATALOG_PAGE = 32
/** A request for the activity of several projects. */
export const MAX_HOME_ACTIVITY_PROJECTS = 100
export const MAX_HOME_ACTIVITY_REQUEST_BYTES = 44 * KIB

export const MAX_ENVIRONMENT_BUNDLE_BYTES = 8 * MIB
