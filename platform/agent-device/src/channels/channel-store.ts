/*
 * Keeps accounts, senders, chats, messages and answers in the ledger's tables and wakes whoever
 * watches when they change. An arriving message is stored with its sender. If the sender hasn't
 * been claimed, a pairing code is queued as an answer and the message waits; once claimed, it
 * shows up in toHand(). Messages and answers then leave by being handed or sent, or stay with one
 * more try counted. Changes go through write(), which joins them in one transaction and calls
 * tell() after the commit, so a change made around it would go unnoticed by nextChange().
 */
import { randomUUID } from 'node:crypto'
import type { Event } from '@quillstead/feishu-connector/protocol'
import { channelPairingCode } from '@quillstead/types/channel-messages'
import { addChatAnswer, type NewChatAnswer } from '../ledger/channel-rows.ts'
import type { Ledger } from '../ledger/ledger.ts'
import type {
  ChannelAccountRow,
  ChannelAnswerRow,
  ChannelMessageRow,
  ChannelSenderRow,
  ChannelThreadRow,
} from '../ledger/tables/channels.ts'

export type ArrivedMessage = Extract<Event, { event: 'message' }>

/** Accounts of the user whom the device works for, and what is known of those who write to them. */
export interface ChannelStore {
  now(): number
  /** All of it or nothing. Whoever watches hears of it afterwards. */
  write<Result>(action: () => Result): Result
  /** Something has changed that stands in no table. */
  tell(): void
  /** Resolves when anything has changed, or nobody wants to know any more. */
  nextChange(signal: AbortSignal): Promise<void>

  /** Oldest first, with those that were given up during the last week. */
  accounts(): ChannelAccountRow[]
  account(id: string): ChannelAccountRow | undefined
  /** The ids of those that weren't given up, whoever they belong to. */
  livingAccounts(): string[]
  addAccount(account: Pick<ChannelAccountRow, 'id' | 'region' | 'app' | 'name'>): void
  /**
   * What is left out stays as it is, but the revision rises with each call, even for an empty
   * change.
   */
  changeAccount(id: string, change: Partial<Pick<ChannelAccountRow, 'region' | 'name' | 'status'>>): void
  /** For good, with all that belongs to it. */
  revokeAccount(id: string): void

  senders(): ChannelSenderRow[]
  sender(id: string): ChannelSenderRow | undefined
  /** Lets them in. */
  claim(sender: ChannelSenderRow): void

  /** Those whose conversation goes on. */
  threads(): ChannelThreadRow[]
  thread(account: string, thread: string): ChannelThreadRow | undefined
  /** In place of any other conversation. */
  tie(tie: Omit<ChannelThreadRow, 'created_at'>): void
  untie(account: string, thread: string): void

  /** Writes a message down, unless it is known. Answers whether the account is there to take it. */
  receive(message: ArrivedMessage): boolean
  /** What the agent has yet to get, in its order. Nothing of those who have to wait. */
  toHand(): (ChannelMessageRow & { name: string })[]
  handed(message: ChannelMessageRow): void
  /**
   * Counts one more try and notes when the next is due. The message stays in toHand() meanwhile,
   * so whoever reads that list has to look at try_at.
   */
  handLater(message: ChannelMessageRow, at: number): void

  say(answer: NewChatAnswer): void
  /** Oldest first. */
  toSend(): ChannelAnswerRow[]
  sent(answer: ChannelAnswerRow): void
  sendLater(answer: ChannelAnswerRow, at: number): void
  giveUp(answer: ChannelAnswerRow): void
  /** The way to an account's platform is free again. */
  hurry(account: string): void

  /** How many messages and answers are where. */
  counts(): DeliveryCounts
}

/**
 * The pairs don't overlap: a message or answer with no failed try is in the first count, and one
 * with tries above 0 is in the 'Again' count.
 */
export interface DeliveryCounts {
  fromStrangers: number
  toHand: number
  toHandAgain: number
  toSend: number
  toSendAgain: number
  givenUp: number
}

/**
 * Spaces out the pairing codes told to one sender, and limits how long answers that were given up
 * are kept and counted.
 */
const DAY_MS = 24 * 60 * 60 * 1000
/**
 * How long a revoked account is still listed. Its row is deleted when a store is next created
 * after that.
 */
const WEEK_MS = 7 * DAY_MS
/** Of each who has to wait, and of all of them together. */
const MAX_KEPT_MESSAGES = 10
/**
 * Counts senders of one account, not messages: stranger 201 pushes out the one who has been silent
 * longest.
 */
const MAX_STRANGERS = 200

/** Rows of living accounts of the user ?1. */
const OF_LIVING = "account IN (SELECT id FROM channel_account WHERE principal = ?1 AND status <> 'revoked')"
/**
 * In SQLite a CROSS JOIN fixes the order of the loops, so senders are read first and their
 * messages after. Both tables have an account column, which is why the table's name is put before
 * the shared condition.
 */
const TO_HAND = `FROM channel_sender CROSS JOIN channel_message ON channel_message.sender = channel_sender.id
  WHERE claimed_at IS NOT NULL AND handed_at IS NULL AND channel_sender.${OF_LIVING}`

/**
 * The owner is a function and is asked anew for each query that needs it, so its result is not
 * fixed when the store is created.
 */
export function createChannelStore({ store, now }: Ledger, owner: () => string): ChannelStore {
  // One promise is shared by those who wait for the next change, and tell() replaces it.
  let changed = Promise.withResolvers<void>()
  store.run("DELETE FROM channel_account WHERE status = 'revoked' AND updated_at < ?", now() - WEEK_MS)

  function tell(): void {
    // Resolve the old promise before replacing it: the other way round, the new one would be
    // resolved and those already waiting would be left hanging.
    changed.resolve()
    changed = Promise.withResolvers()
  }

  // Calls may nest, as when revokeAccount calls changeAccount or receive leads to say, so
  // store.transaction has to bear being called inside itself.
  function write<Result>(action: () => Result): Result {
    return store.transaction(() => {
      store.afterCommit(tell)
      return action()
    })
  }

  // The owner is bound as ?1, which OF_LIVING relies on, so further values start at ?2.
  function count(query: string, ...more: number[]): number {
    return store.first<{ count: number }>(`SELECT count(*) AS count ${query}`, owner(), ...more)!.count
  }

  function senderOf({ account, sender, message }: ArrivedMessage): ChannelSenderRow {
    // A blank name is replaced by the sender's id, which the upsert below takes as "no name
    // known". Someone stored as "Mia" stays "Mia" when a message comes without a name, while "Mia
    // K." replaces it.
    const name = sender.name.trim() || sender.id
    store.run(
      `INSERT INTO channel_sender (id, account, sender, name, created_at, wrote_at, told_at)
        VALUES (?, ?, ?, ?, ?5, ?5, 0)
        ON CONFLICT (account, sender) DO UPDATE SET wrote_at = excluded.wrote_at,
          name = iif(excluded.name = sender, name, excluded.name)`,
      randomUUID(),
      account,
      sender.id,
      name,
      now(),
    )
    // Read back, since for a known sender the row keeps its own id, claimed_at and told_at, and
    // the caller decides by these.
    const known = 'SELECT * FROM channel_sender WHERE account = ? AND sender = ?'
    const row = store.first<ChannelSenderRow>(known, account, sender.id)
    if (!row) throw new Error(`Nobody has sent the message ${message}`)
    return row
  }

  /** Whoever writes much while they have to wait loses the oldest, and so do all of them together. */
  function dropOldest(sender: ChannelSenderRow): void {
    // LIMIT -1 means no limit, so the OFFSET skips the ten newest and the rest go: with 11
    // waiting, one is deleted. Newest is judged by sent_at, so a message that arrives late may be
    // the one dropped.
    store.run(
      `DELETE FROM channel_message WHERE number IN (SELECT number FROM channel_message
        WHERE sender = ? AND handed_at IS NULL ORDER BY sent_at DESC, number DESC LIMIT -1 OFFSET ${MAX_KEPT_MESSAGES})`,
      sender.id,
    )
    // Goes by the last writing, which senderOf has just renewed for the present sender. Claimed
    // senders are left out, however long they have been silent.
    store.run(
      `DELETE FROM channel_sender WHERE id IN (SELECT id FROM channel_sender
        WHERE account = ? AND claimed_at IS NULL ORDER BY wrote_at DESC, id LIMIT -1 OFFSET ${MAX_STRANGERS})`,
      sender.account,
    )
  }

  function tellCode({ id, account, sender, told_at }: ChannelSenderRow, { thread, message }: ArrivedMessage): void {
    // A new sender has told_at 0, so the first message gets a code. Further ones within 24 hours
    // get none, however many there are.
    if (now() - told_at < DAY_MS) return
    store.run('UPDATE channel_sender SET told_at = ? WHERE id = ?', now(), id)
    channels.say({ account, thread, reply_to: message, line: `pairing_code ${channelPairingCode(account, sender)}` })
  }

  const channels: ChannelStore = {
    now,
    write,
    tell,
    // Bound to the promise that is current at the call, so it must be called before looking at the
    // state it guards.
    nextChange(signal) {
      const { promise, resolve } = Promise.withResolvers<void>()
      signal.addEventListener('abort', () => resolve(), { once: true })
      // A signal that was aborted earlier fires no more events, so the listener alone would leave
      // the caller waiting.
      if (signal.aborted) resolve()
      void changed.promise.then(resolve)
      return promise
    },

    accounts: () =>
      store.all<ChannelAccountRow>(
        `SELECT * FROM channel_account WHERE principal = ? AND (status <> 'revoked' OR updated_at > ?)
          ORDER BY created_at, id`,
        owner(),
        now() - WEEK_MS,
      ),
    // Finds revoked accounts too, so callers check the status. An account of another owner comes
    // back as undefined.
    account: (id) =>
      store.first<ChannelAccountRow>('SELECT * FROM channel_account WHERE id = ? AND principal = ?', id, owner()),
    livingAccounts: () =>
      store.all<{ id: string }>("SELECT id FROM channel_account WHERE status <> 'revoked'").map(({ id }) => id),
    addAccount: ({ id, region, app, name }) =>
      write(() => {
        store.run(
          `INSERT INTO channel_account (id, principal, region, app, name, status, revision, created_at, updated_at)
            VALUES (?, ?, ?, ?, ?, 'active', 1, ?6, ?6)`,
          id,
          owner(),
          region,
          app,
          name,
          now(),
        )
      }),
    changeAccount: (id, change) =>
      write(() => {
        // Null means "keep" to coalesce, so a column can't be emptied this way.
        store.run(
          `UPDATE channel_account SET region = coalesce(?, region), name = coalesce(?, name),
            status = coalesce(?, status), revision = revision + 1, updated_at = ? WHERE id = ?`,
          change.region ?? null,
          change.name ?? null,
          change.status ?? null,
          now(),
          id,
        )
      }),
    revokeAccount: (id) =>
      write(() => {
        // The account's own row stays, marked as revoked, so that the catalog can still show it
        // for a week.
        channels.changeAccount(id, { status: 'revoked' })
        for (const table of ['channel_answer', 'channel_thread', 'channel_sender']) {
          store.run(`DELETE FROM ${table} WHERE account = ?`, id)
        }
      }),

    senders: () =>
      store.all<ChannelSenderRow>(`SELECT * FROM channel_sender WHERE ${OF_LIVING} ORDER BY created_at, id`, owner()),
    sender: (id) =>
      store.first<ChannelSenderRow>(`SELECT * FROM channel_sender WHERE ${OF_LIVING} AND id = ?2`, owner(), id),
    // This is also what releases the messages that waited: TO_HAND looks at the sender's
    // claimed_at, so the messages themselves need no change.
    claim: ({ id }) => write(() => void store.run('UPDATE channel_sender SET claimed_at = ? WHERE id = ?', now(), id)),

    threads: () =>
      store.all<ChannelThreadRow>(
        `SELECT channel_thread.* ${TIED} AND ${OF_LIVING} ORDER BY channel_thread.created_at`,
        owner(),
      ),
    thread: (account, thread) =>
      store.first<ChannelThreadRow>(`SELECT channel_thread.* ${TIED} AND account = ? AND thread = ?`, account, thread),
    tie: ({ id, account, thread, conversation }) =>
      write(() => {
        // Removes the old row first, even one that thread() hides because its conversation was
        // archived. Otherwise the chat could end up with two.
        channels.untie(account, thread)
        const row = 'INSERT INTO channel_thread (id, account, thread, conversation, created_at) VALUES (?, ?, ?, ?, ?)'
        store.run(row, id, account, thread, conversation, now())
      }),
    untie: (account, thread) =>
      write(() => void store.run('DELETE FROM channel_thread WHERE account = ? AND thread = ?', account, thread)),

    receive: (message) =>
      write(() => {
        const { account, thread, inGroup, sentAt, text, files } = message
        // False means that the account is unknown to this owner or isn't active, and nothing was
        // written.
        if (channels.account(account)?.status !== 'active') return false
        const known = 'SELECT 1 FROM channel_message WHERE account = ? AND message = ?'
        // A repeated message is answered with true but changes nothing: no second row, no new
        // wrote_at, no further code. The check comes before senderOf for that reason.
        if (store.first(known, account, message.message)) return true
        const sender = senderOf(message)
        store.run(
          `INSERT INTO channel_message (id, account, message, sender, thread, in_group, sent_at, text, files,
            received_at, tries, try_at, has_asked) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, 0, 0, 0)`,
          randomUUID(),
          account,
          message.message,
          sender.id,
          thread,
          Number(inGroup),
          sentAt,
          text,
          JSON.stringify(files),
          now(),
        )
        // Runs after the insert, so the new message counts towards the ten. Messages of claimed
        // senders aren't trimmed here.
        if (sender.claimed_at === null) {
          tellCode(sender, message)
          dropOldest(sender)
        }
        return true
      }),
    toHand: () => store.all(`SELECT channel_message.*, name ${TO_HAND} ORDER BY sent_at, number`, owner()),
    handed: ({ number }) =>
      write(() => {
        // The text and files are emptied but the row stays, since receive() needs it to recognise
        // the message when it comes again.
        const done = "UPDATE channel_message SET handed_at = ?, text = '', files = '[]' WHERE number = ?"
        store.run(done, now(), number)
      }),
    handLater: ({ number }, at) =>
      write(
        () => void store.run('UPDATE channel_message SET tries = tries + 1, try_at = ? WHERE number = ?', at, number),
      ),

    say: (answer) => write(() => addChatAnswer(store, answer, now())),
    // Leaves out answers that were given up, but not those whose try_at is still ahead.
    toSend: () =>
      store.all<ChannelAnswerRow>(
        `SELECT * FROM channel_answer WHERE given_up_at IS NULL AND ${OF_LIVING} ORDER BY created_at`,
        owner(),
      ),
    sent: ({ id }) => write(() => void store.run('DELETE FROM channel_answer WHERE id = ?', id)),
    sendLater: ({ id }, at) =>
      write(() => void store.run('UPDATE channel_answer SET tries = tries + 1, try_at = ? WHERE id = ?', at, id)),
    giveUp: ({ id }) =>
      write(() => {
        // Answers given up more than a day ago are cleared out on this occasion. The new one stays
        // as a row, so that counts() can report it for a day.
        store.run('DELETE FROM channel_answer WHERE given_up_at < ?', now() - DAY_MS)
        store.run('UPDATE channel_answer SET given_up_at = ? WHERE id = ?', now(), id)
      }),
    hurry: (account) =>
      write(() => {
        // Makes them due at once but leaves tries alone, so they still count as tried before.
        store.run('UPDATE channel_answer SET try_at = 0 WHERE account = ?', account)
        store.run('UPDATE channel_message SET try_at = 0 WHERE account = ? AND handed_at IS NULL', account)
      }),

    counts: () => ({
      fromStrangers: count(`FROM channel_sender CROSS JOIN channel_message ON channel_message.sender = channel_sender.id
        WHERE claimed_at IS NULL AND channel_sender.${OF_LIVING}`),
      toHand: count(`${TO_HAND} AND tries = 0`),
      toHandAgain: count(`${TO_HAND} AND tries > 0`),
      toSend: count(`FROM channel_answer WHERE given_up_at IS NULL AND tries = 0 AND ${OF_LIVING}`),
      toSendAgain: count(`FROM channel_answer WHERE given_up_at IS NULL AND tries > 0 AND ${OF_LIVING}`),
      givenUp: count(`FROM channel_answer WHERE given_up_at > ?2 AND ${OF_LIVING}`, now() - DAY_MS),
    }),
  }
  return channels
}

/**
 * Hides chats of archived conversations without deleting their rows. The constant is set after
 * createChannelStore is defined, which works because the methods read it when called, not while
 * the module loads.
 */
const TIED = `FROM channel_thread JOIN conversation ON conversation.id = conversation
  WHERE conversation.archived_at IS NULL`
