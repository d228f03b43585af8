/** A bot on a messaging platform, by which people write to the agent. */
export interface ChannelAccountRow {
  id: string
  /** Whose it is. */
  principal: string
  region: 'feishu' | 'lark'
  /** Its App ID. */
  app: string
  name: string
  status: 'active' | 'paused' | 'revoked'
  revision: number
  created_at: number
  updated_at: number
}

/** Somebody who has written to an account. */
export interface ChannelSenderRow {
  id: string
  account: string
  /** In the words of the platform. */
  sender: string
  name: string
  created_at: number
  wrote_at: number
  /** When they were last told that they have to wait, or 0. */
  told_at: number
  /** When the user has let them in. */
  claimed_at: number | null
}

/** Which conversation a chat belongs to. */
export interface ChannelThreadRow {
  id: string
  account: string
  /** A chat, or a topic in it, in the words of the platform. */
  thread: string
  conversation: string
  created_at: number
}

/** What somebody has written. Its words are the conversation's once they were handed to it. */
export interface ChannelMessageRow {
  /** Grows with each. */
  number: number
  /** Also of the message in the conversation. */
  id: string
  account: string
  /** In the words of the platform. */
  message: string
  sender: string
  thread: string
  in_group: number
  sent_at: number
  text: string
  /** A JSON list of {id, name}. */
  files: string
  received_at: number
  /** How often its files couldn't be fetched, and when the next try is due. */
  tries: number
  try_at: number
  handed_at: number | null
  has_asked: number
}

/** What is still to be sent to a chat, or couldn't be. */
export interface ChannelAnswerRow {
  /** By which the platform knows repetitions. */
  id: string
  account: string
  thread: string
  /** The message that it answers, in the words of the platform. */
  reply_to: string
  /** Either the run that has ended, or a `ChatLine`. */
  run: string | null
  line: string | null
  created_at: number
  tries: number
  try_at: number
  given_up_at: number | null
}

export const CHANNEL_TABLES = `
  -- Bots on messaging platforms, by which people write to the agent. Their secrets lie in the vault.
  CREATE TABLE channel_account (
    id TEXT PRIMARY KEY,
    principal TEXT NOT NULL,
    region TEXT NOT NULL,
    app TEXT NOT NULL,
    name TEXT NOT NULL,
    status TEXT NOT NULL,
    revision INTEGER NOT NULL,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
  ) STRICT, WITHOUT ROWID;
  -- Two accounts of one app would each get half of its messages.
  CREATE UNIQUE INDEX living_channel_account ON channel_account (principal, app) WHERE status <> 'revoked';

  CREATE TABLE channel_sender (
    id TEXT PRIMARY KEY,
    account TEXT NOT NULL REFERENCES channel_account ON DELETE CASCADE,
    sender TEXT NOT NULL,
    name TEXT NOT NULL,
    created_at INTEGER NOT NULL,
    wrote_at INTEGER NOT NULL,
    -- When they were last told that they have to wait.
    told_at INTEGER NOT NULL,
    -- When the user has let them in.
    claimed_at INTEGER,
    UNIQUE (account, sender)
  ) STRICT, WITHOUT ROWID;

  -- Which conversation a chat belongs to.
  CREATE TABLE channel_thread (
    id TEXT PRIMARY KEY,
    account TEXT NOT NULL REFERENCES channel_account ON DELETE CASCADE,
    thread TEXT NOT NULL,
    conversation TEXT NOT NULL REFERENCES conversation,
    created_at INTEGER NOT NULL,
    UNIQUE (account, thread)
  ) STRICT, WITHOUT ROWID;

  -- They stay, so that none reaches the agent twice. Their words are the conversation's once they were handed to it.
  CREATE TABLE channel_message (
    number INTEGER PRIMARY KEY,
    -- Also of the message in the conversation.
    id TEXT NOT NULL UNIQUE,
    account TEXT NOT NULL,
    message TEXT NOT NULL,
    sender TEXT NOT NULL REFERENCES channel_sender ON DELETE CASCADE,
    thread TEXT NOT NULL,
    in_group INTEGER NOT NULL,
    sent_at INTEGER NOT NULL,
    text TEXT NOT NULL,
    -- JSON.
    files TEXT NOT NULL,
    received_at INTEGER NOT NULL,
    tries INTEGER NOT NULL,
    try_at INTEGER NOT NULL,
    handed_at INTEGER,
    -- Whether its sender was told that the user has to decide something.
    has_asked INTEGER NOT NULL,
    UNIQUE (account, message)
  ) STRICT;
  CREATE INDEX channel_message_by_sender ON channel_message (sender, handed_at, sent_at);

  -- What is still to be sent, and what couldn't be.
  CREATE TABLE channel_answer (
    id TEXT PRIMARY KEY,
    account TEXT NOT NULL REFERENCES channel_account ON DELETE CASCADE,
    thread TEXT NOT NULL,
    -- A message, in the words of the platform.
    reply_to TEXT NOT NULL,
    -- Either the run that has ended, or one of the device's own lines.
    run TEXT REFERENCES run,
    line TEXT,
    created_at INTEGER NOT NULL,
    tries INTEGER NOT NULL,
    try_at INTEGER NOT NULL,
    given_up_at INTEGER
  ) STRICT, WITHOUT ROWID`
