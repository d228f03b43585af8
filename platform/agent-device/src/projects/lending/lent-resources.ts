/*
 * Turns a file or folder that the user picks into a grant with an end, and serves its content to
 * those who ask on a project's lane. A grant takes two steps: prepare checks the place and returns
 * a review, then confirm takes that pending review and writes the row. The lanes call answer,
 * which looks the grant up again for each list or read, so a revoked or expired one stops working
 * without further notice. Both sides meet in the store, and begin sets whose grants the lanes
 * serve.
 */
import { randomUUID } from 'node:crypto'
import { realpath, stat } from 'node:fs/promises'
import path from 'node:path'
import { fromBinary } from '@bufbuild/protobuf'
import { sameBytes } from '@quillstead/agent-protocol/codec'
import {
  DeviceResourceDisclosure,
  DeviceResourceKind as Kind,
  DeviceResourceOperation as Operation,
} from '@quillstead/agent-protocol/hosted_device_resource'
import { HostedDeviceResourceFailureCode as Failure } from '@quillstead/agent-protocol/hosted_device_resource_transfer'
import {
  type LocalDeviceResourceGrantStatusSchema,
  LocalDeviceResourceReviewSchema,
} from '@quillstead/agent-protocol/local_device_resource'
import type { LocalHostedDeviceResourceResultSchema } from '@quillstead/agent-protocol/local_hosted_client'
import { timestampFromMs } from '@quillstead/agent-protocol/timestamp'
import { WORKSPACE_CHUNK_BYTES } from '@quillstead/types/shared-project-limits'
import { capabilityUnavailable, DeviceFailure } from '../../failure.ts'
import type { LentResourceRow } from '../../ledger/tables/shared-projects.ts'
import type { Store } from '../../storage/store.ts'
import { HomeRefusal, type Lane, REFUSAL } from '../contract.ts'
import { CONTROL_ORIGIN, createPendingReviews, type Reviewed, reviewOf, sha256 } from '../member/canonical-review.ts'
import type { Fields, LocalCapability, LocalPage, LocalProject } from '../member/local-project.ts'
import { createLendingLanes, type PeerOperation, type PeerResult } from './lending-lanes.ts'
import { listLentDirectory, readLentFile } from './lent-files.ts'

/** Files and folders of this device that the user lends to shared projects, for a while and to be read. */
export interface LentResources extends LocalCapability {
  /** Whose resources are lent from then on. Nobody's without a name. */
  begin(principalId: string): void
}

export interface LentResourceDependencies {
  store: Store
  deviceId: string
  /** What nobody may lend: the device's own folder, and that with copies of projects. */
  ownFolders: readonly string[]
  /** Lets the user choose a file or folder. Answers nothing when they don't want to. */
  pick(kind: Kind): Promise<string | undefined>
  /** A lane on which the home asks. */
  openLane(projectId: string): Promise<Lane>
  /**
   * Milliseconds since the epoch, as Date.now gives them: the times in the rows are compared with
   * it.
   */
  now?(): number
}

/**
 * What confirm needs to write the row. Until then no row exists, so nothing can be read through
 * the grant.
 */
interface PendingGrant extends Reviewed {
  principalId: string
  projectId: string
  place: string
  validUntil: number
}

const HISTORY_PAGE = 50
/** As many as fit into one answer. */
const CATALOG_PAGE = 32
/**
 * The reader in lent-tools.ts takes a page with fewer entries than its own limit of 128 as the
 * last one. A smaller number here alone would cut its lists short.
 */
const DIRECTORY_PAGE = 128
const MAX_VALID_MS = 86_400_000
/**
 * Also decides which kinds can be lent at all: prepare refuses a kind without an entry.
 */
const OPERATIONS: ReadonlyMap<Kind, Operation[]> = new Map([
  [Kind.FILE, [Operation.READ]],
  [Kind.DIRECTORY, [Operation.READ, Operation.LIST]],
])

export function createLentResources(dependencies: LentResourceDependencies): LentResources {
  const { store, deviceId, ownFolders, pick, openLane, now = Date.now } = dependencies
  const pending = createPendingReviews<PendingGrant>()
  const session = { loginSessionId: { value: randomUUID() }, clientSessionId: { value: randomUUID() } }
  // Used for what the lanes ask and for projects(). Commands of the local page go by the page's
  // own principalId instead.
  let principal = ''

  // A grant of another principal fails just like an unknown one, so the answer doesn't tell that
  // it exists.
  function find(grantId: string, principalId: string): LentResourceRow {
    const one = 'SELECT * FROM lent_resource WHERE id = ? AND principal = ?'
    const row = store.first<LentResourceRow>(one, grantId, principalId)
    if (!row) throw new DeviceFailure('RUNTIME_NOT_FOUND', 'This device lends no such thing')
    return row
  }

  async function prepare({ kind, validForMs, allowChanges }: Prepare, project: LocalProject): Promise<Result> {
    // No tool of the agent uses anything else yet.
    if (allowChanges || !OPERATIONS.has(kind)) throw capabilityUnavailable('Lending this')
    if (validForMs < 1 || validForMs > MAX_VALID_MS) {
      throw new DeviceFailure('INVALID_REQUEST', 'Things are lent for up to 24 hours')
    }
    // Comes after the checks of the request, so the user sees no dialog for something that would
    // be refused anyway.
    const picked = await pick(kind)
    if (picked === undefined) throw new DeviceFailure('RUNTIME_PRECONDITION_FAILED', 'Nothing was chosen')
    // The row has to hold the real path: placeOf in lent-files.ts compares it with what realpath
    // gives at each access, and would deny a place that leads through a link.
    const place = await realpath(picked)
    const found = await stat(place)
    if (kind === Kind.FILE ? !found.isFile() : !found.isDirectory()) {
      throw new DeviceFailure('INVALID_REQUEST', 'This is something else than was asked for')
    }
    // Checked in both directions. With an own folder /home/u/app, neither /home/u/app/data nor
    // /home/u can be lent, since the latter would contain the former.
    for (const folder of ownFolders) {
      // A folder that can't be resolved, for example because it doesn't exist yet, is compared as
      // it is written.
      const own = await realpath(folder).catch(() => folder)
      if (isWithin(place, own) || isWithin(own, place)) {
        throw new DeviceFailure('POLICY_DENIED', 'What the application itself keeps can’t be lent')
      }
    }
    const { projectId, principalId, scope } = project
    const [grantId, resourceId] = [randomUUID(), randomUUID()]
    const reviewedAt = now()
    // The time runs from the review, not from the confirmation. Something lent for 60,000 ms and
    // confirmed after 20,000 ms can be read for 40,000 ms more.
    const validUntil = reviewedAt + validForMs
    const review = reviewOf(LocalDeviceResourceReviewSchema, {
      schemaVersion: 1,
      facts: {
        schemaVersion: 1,
        resource: {
          kind,
          resourceId: { value: resourceId },
          deviceId: { value: deviceId },
          ownerPrincipalId: { value: principalId },
          resourceRevision: 1n,
          bindingDigest: { value: sha256(`${resourceId}\n${place}`) },
        },
        disclosure: DeviceResourceDisclosure.PROJECT_MEMBERS,
        grantId: { value: grantId },
        beneficiary: scope,
        operations: OPERATIONS.get(kind),
        limits: { maxRequestBytes: 65_536, maxResponseBytes: 65_536, maxOperationMs: 20_000, maxConcurrency: 1 },
        reviewedAt: timestampFromMs(reviewedAt),
        validUntil: timestampFromMs(validUntil),
      },
      controlOriginDigest: CONTROL_ORIGIN,
      resourceDisplayName: displayName(place),
      ...session,
    })
    pending.add(grantId, { ...review, principalId, projectId, place, validUntil })
    return { case: 'review', value: review }
  }

  // Writes the grant exactly as it was reviewed: place, project and end come from the pending
  // entry, while the caller gives only the id and the digest.
  function confirm(grantId: string, principalId: string, digest: { value: Uint8Array } | undefined): void {
    // A repeated confirmation ends here and leaves the row alone. carryOut then reads the status
    // through find, which still fails when the grant belongs to another principal.
    if (store.first('SELECT 1 FROM lent_resource WHERE id = ?', grantId)) return
    const { projectId, place, canonicalReview, reviewDigest, validUntil } = pending.take(grantId, principalId, digest)
    // The dialog may have stayed open for long. At the very millisecond of the end it is over, as
    // in the queries with `valid_until > ?`.
    if (validUntil <= now()) throw new DeviceFailure('RUNTIME_PRECONDITION_FAILED', 'This has expired meanwhile')
    // The values go by position, so their order has to follow the columns of the table.
    const insertion = 'INSERT INTO lent_resource VALUES (?, ?, ?, ?, ?, ?, ?, ?, NULL)'
    const { value } = reviewDigest
    store.run(insertion, grantId, principalId, projectId, place, canonicalReview, value, validUntil, now())
    // The grant may be the first one of its project, which changes what projects() returns.
    lanes.look()
  }

  function history(after: string, principalId: string) {
    // Asks for one row more than a page to learn whether there is another. With 51 rows, 50 are
    // returned and nextAfter is the id of the 50th. The ids are random, so their order serves the
    // paging and says nothing about time. Revoked and expired grants are included.
    const page = 'SELECT * FROM lent_resource WHERE principal = ? AND id > ? ORDER BY id LIMIT ?'
    const rows = store.all<LentResourceRow>(page, principalId, after, HISTORY_PAGE + 1)
    const entries = rows.slice(0, HISTORY_PAGE)
    const nextAfter = rows.length > HISTORY_PAGE ? { value: entries.at(-1)!.id } : undefined
    return { entries: entries.map(statusOf), nextAfter }
  }

  // What the home asks

  /** Those that stand now. */
  function standing(principalId: string, projectId: string, after = ''): LentResourceRow[] {
    const rows = `SELECT * FROM lent_resource
      WHERE principal = ? AND project = ? AND revoked_at IS NULL AND valid_until > ? AND id > ? ORDER BY id LIMIT ?`
    return store.all<LentResourceRow>(rows, principalId, projectId, now(), after, CATALOG_PAGE + 1)
  }

  // Runs before each list and read. Principal, project, revocation and end are all checked in one
  // query, and each mismatch gives the same DENIED, so the one who asks can't tell which it was.
  function lentPlace(projectId: string, asked: { grantId?: { value: string }; bindingDigest?: { value: Uint8Array } }) {
    const one = `SELECT * FROM lent_resource
      WHERE id = ? AND principal = ? AND project = ? AND revoked_at IS NULL AND valid_until > ?`
    const row = store.first<LentResourceRow>(one, asked.grantId?.value ?? '', principal, projectId, now())
    const resource = row && reviewIn(row).facts?.resource
    // The digest covers the resource's id and its place, so the request has to mean the very thing
    // that was reviewed. Without a digest it is denied.
    const isSame = asked.bindingDigest && sameBytes(resource?.bindingDigest?.value ?? NONE, asked.bindingDigest.value)
    if (!row || !resource || !isSame) throw new HomeRefusal(Failure.DENIED)
    return { place: row.place, kind: resource.kind }
  }

  async function answer(projectId: string, operation: PeerOperation): Promise<PeerResult> {
    switch (operation.case) {
      case 'catalog': {
        const rows = standing(principal, projectId, operation.value.after?.value)
        const page = rows.slice(0, CATALOG_PAGE)
        const entries = page.map((row) => {
          const { facts, resourceDisplayName } = reviewIn(row)
          return { facts, displayName: resourceDisplayName }
        })
        // A full page implies a last row here: there is a next page only with more than 32 rows,
        // so `page` can't be empty.
        const nextAfter = rows.length > page.length ? { value: page.at(-1)!.id } : undefined
        return { case: 'catalog', value: { entries, nextAfter } }
      }
      case 'list': {
        const { relativePath, after, limit } = operation.value
        const lent = lentPlace(projectId, operation.value)
        const entries = await listLentDirectory(lent, relativePath, after, Math.min(limit, DIRECTORY_PAGE))
        return { case: 'directory', value: { entries } }
      }
      case 'read': {
        const { relativePath, offset, maxBytes } = operation.value
        const lent = lentPlace(projectId, operation.value)
        // A reader may ask for less than a chunk but gets no more than one. lent-tools.ts takes a
        // shorter piece as the end of the file.
        const length = Math.min(maxBytes, WORKSPACE_CHUNK_BYTES)
        return {
          case: 'chunk',
          value: { offset, content: await readLentFile(lent, relativePath, Number(offset), length) },
        }
      }
      default:
        throw new HomeRefusal(REFUSAL.invalid)
    }
  }

  const lanes = createLendingLanes({
    openLane,
    answer,
    projects() {
      const lent = `SELECT DISTINCT project FROM lent_resource
        WHERE principal = ? AND revoked_at IS NULL AND valid_until > ?`
      return new Set(store.all<{ project: string }>(lent, principal, now()).map(({ project }) => project))
    },
  })

  function carryOut({ case: name, value }: Command['operation'], page: LocalPage): Result | Promise<Result> {
    const { principalId } = page
    switch (name) {
      case 'history':
        return { case: 'history', value: history(value.after?.value ?? '', principalId) }
      case 'revoke':
        // Has to come before the update, which names only the id: for a grant of another principal
        // this throws and nothing is changed.
        find(value.value, principalId)
        // Revoking twice keeps the first time, because the second update matches no row.
        store.run('UPDATE lent_resource SET revoked_at = ? WHERE id = ? AND revoked_at IS NULL', now(), value.value)
        lanes.look()
        return { case: 'status', value: statusOf(find(value.value, principalId)) }
      case 'prepare':
        return prepare(value, page.project(value.projectHandle))
      case 'confirm': {
        const grantId = value.grantId?.value ?? ''
        confirm(grantId, principalId, value.reviewDigest)
        return { case: 'status', value: statusOf(find(grantId, principalId)) }
      }
      case undefined:
        throw new DeviceFailure('INVALID_REQUEST', 'The request asks for nothing')
      // Only browsers and desktops can be taken back for a while.
      default:
        throw capabilityUnavailable('Lending the browser or the desktop')
    }
  }

  return {
    begin(principalId) {
      // Set before the restart, since projects() and answer read it when the lanes call them.
      principal = principalId
      lanes.restart()
    },
    actions: {
      deviceResource: async ({ operation }, page) => ({
        deviceResourceResult: { result: await carryOut(operation, page) },
      }),
    },
  }
}

type Prepare = Extract<Command['operation'], { case: 'prepare' }>['value']
type Command = Parameters<NonNullable<LocalCapability['actions']['deviceResource']>>[0]
type Result = NonNullable<Fields<typeof LocalHostedDeviceResourceResultSchema>['result']>

const NONE = new Uint8Array()

const reviewIn = ({ review }: LentResourceRow) => fromBinary(LocalDeviceResourceReviewSchema, review)

/**
 * The revision is 1 until the grant is revoked and 2 from then on. Mere expiry doesn't change it.
 */
function statusOf(row: LentResourceRow): Fields<typeof LocalDeviceResourceGrantStatusSchema> {
  return {
    revision: row.revoked_at === null ? 1n : 2n,
    confirmedAt: timestampFromMs(row.confirmed_at),
    revokedAt: row.revoked_at === null ? undefined : timestampFromMs(row.revoked_at),
    canonicalReview: row.review,
    reviewDigest: { value: row.review_digest },
  }
}

/**
 * Tells whether `place` is `folder` itself or below it. For /a/b and /a the relative path is "b",
 * which is inside; for /a and /a/b it is "..", which is not. Only a whole first part ".." counts,
 * so a name such as "..notes" is still inside. On Windows a path on another drive stays absolute
 * and is outside.
 */
function isWithin(place: string, folder: string): boolean {
  const relative = path.relative(folder, place)
  return relative === '' || (!path.isAbsolute(relative) && relative.split(path.sep)[0] !== '..')
}

const MAX_NAME_BYTES = 240

/** Names may hold what nobody wants to read on another screen. */
function displayName(place: string): string {
  // Control characters such as line breaks become spaces. If nothing but blanks is left, the whole
  // place serves as the name.
  const name =
    path
      .basename(place)
      .replaceAll(/\p{Cc}/gu, ' ')
      .trim() || place
  // The limit counts bytes of UTF-8, not characters. One "a" and 100 "€" make 301 bytes; a cut at
  // 240 leaves "a", 79 whole "€" and two stray bytes. These decode to one U+FFFD, which is
  // removed.
  const bytes = Buffer.from(name)
  if (bytes.length <= MAX_NAME_BYTES) return name
  // The last character may have been cut.
  return bytes
    .subarray(0, MAX_NAME_BYTES)
    .toString()
    .replace(/\uFFFD$/, '')
    .trim()
}
