/*
 * Keeps the links and decides which of them still work. One condition, IS_LIVE, says so for
 * opening, for finding an artifact's link and for clearing away copies, so these can't disagree.
 * Methods for owners look a share up within the account, while change and revoke write by its id
 * alone and rely on that lookup. Rows of ended links stay, and it is the copies behind them that
 * are removed.
 */
import { randomBytes, randomUUID } from 'node:crypto'
import type { SQLInputValue } from 'node:sqlite'
import { Refusal } from '../reply.ts'
import type { Store } from '../store.ts'

/** A link by which anybody sees a copy. */
export interface Share {
  id: string
  accountId: string
  /** Nobody guesses it. */
  slug: string
  /** Null once the copy has been removed. */
  copyId: string | null
  allowsDownload: boolean
  expiresAt: number | null
  revokedAt: number | null
  createdAt: number
  updatedAt: number
}

export type ShareTerms = Pick<Share, 'allowsDownload' | 'expiresAt'>

export interface Shares {
  create(accountId: string, copyId: string, terms: ShareTerms): Share
  find(accountId: string, id: string): Share
  list(accountId: string, copyId: string): Share[]
  /** The link that still opens the copy. */
  liveOf(copyId: string): Share | null
  liveOfArtifact(accountId: string, artifactId: string): Share | null
  /** For everybody who has the link. */
  open(slug: string): Share & { copyId: string }
  change(share: Share, terms: ShareTerms): Share
  revoke(share: Share): Share
  /** From now on the links of one copy show another. */
  lead(fromCopyId: string, toCopyId: string): void
  /** Nobody's files stay when no link leads to them any more, nor what was never sent whole. */
  removeUnseenCopies(): void
}

const DAY = 24 * 60 * 60 * 1000
/**
 * The first two carry the table's name because the join in liveOfArtifact brings in copies, which
 * has columns of the same names.
 */
const COLUMNS = `shares.id, shares.account_id AS accountId, slug, copy_id AS copyId, allows_download AS allowsDownload,
  expires_at AS expiresAt, revoked_at AS revokedAt, created_at AS createdAt, updated_at AS updatedAt`
/**
 * Takes one value, the present time, at its place among the others. A link that ends at 1000 no
 * longer opens at 1000.
 */
const IS_LIVE = 'copy_id IS NOT NULL AND revoked_at IS NULL AND (expires_at IS NULL OR expires_at > ?)'

export function createShares(store: Store, now: () => number): Shares {
  function select(rest: string, ...values: SQLInputValue[]): Share[] {
    const rows = store.all<Omit<Share, 'allowsDownload'> & { allowsDownload: number }>(
      `SELECT ${COLUMNS} FROM shares ${rest}`,
      ...values,
    )
    // SQLite keeps the flag as 0 or 1.
    return rows.map((row) => ({ ...row, allowsDownload: row.allowsDownload === 1 }))
  }

  return {
    create(accountId, copyId, { allowsDownload, expiresAt }) {
      // 16 random bytes give 22 characters that need no escaping in an address.
      const slug = randomBytes(16).toString('base64url')
      const share = { id: randomUUID(), accountId, slug, copyId, allowsDownload, expiresAt }
      store.run(
        'INSERT INTO shares VALUES (?, ?, ?, ?, ?, ?, NULL, ?, ?)',
        share.id,
        slug,
        accountId,
        copyId,
        Number(allowsDownload),
        expiresAt,
        now(),
        now(),
      )
      return { ...share, revokedAt: null, createdAt: now(), updatedAt: now() }
    },

    // Ended links are found and listed as well, so their owner can still see them.
    find: (accountId, id) => existing(select('WHERE account_id = ? AND id = ?', accountId, id)[0]),
    list: (accountId, copyId) => select('WHERE account_id = ? AND copy_id = ? ORDER BY created_at', accountId, copyId),
    liveOf: (copyId) => select(`WHERE copy_id = ? AND ${IS_LIVE} ORDER BY created_at`, copyId, now())[0] ?? null,
    liveOfArtifact(accountId, artifactId) {
      const rest = `JOIN copies ON copies.id = copy_id
        WHERE copies.account_id = ? AND artifact_id = ? AND ${IS_LIVE} ORDER BY created_at`
      return select(rest, accountId, artifactId, now())[0] ?? null
    },
    open(slug) {
      // The cast holds because a live link has a copy.
      return existing(select(`WHERE slug = ? AND ${IS_LIVE}`, slug, now())[0]) as Share & { copyId: string }
    },

    // A later end brings an expired link back while its copy exists. A revoked one stays revoked.
    change(share, { allowsDownload, expiresAt }) {
      store.run(
        'UPDATE shares SET allows_download = ?, expires_at = ?, updated_at = ? WHERE id = ?',
        Number(allowsDownload),
        expiresAt,
        now(),
        share.id,
      )
      return { ...share, allowsDownload, expiresAt, updatedAt: now() }
    },

    revoke(share) {
      // Revoking twice keeps the time of the first.
      if (share.revokedAt !== null) return share
      store.run('UPDATE shares SET revoked_at = ?, updated_at = ? WHERE id = ?', now(), now(), share.id)
      return { ...share, revokedAt: now(), updatedAt: now() }
    },

    lead(fromCopyId, toCopyId) {
      // Ended links move too, not just live ones.
      store.run('UPDATE shares SET copy_id = ?, updated_at = ? WHERE copy_id = ?', toCopyId, now(), fromCopyId)
    },

    removeUnseenCopies() {
      // A copy begun an hour ago without any link stays, but one whose only link is revoked goes
      // now. The live condition also keeps NULL out of the NOT IN list, where a single one would
      // stop every deletion.
      store.run(
        `DELETE FROM copies WHERE id NOT IN (SELECT copy_id FROM shares WHERE ${IS_LIVE})
          AND (begun_at < ? OR id IN (SELECT copy_id FROM shares))`,
        now(),
        now() - DAY,
      )
    },
  }
}

function existing(share: Share | undefined): Share {
  // Missing, expired and revoked links all get the same refusal from open.
  if (!share) throw new Refusal('share_over')
  return share
}
