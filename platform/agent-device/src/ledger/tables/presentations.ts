/** A presentation that the agent works on, until it is published. */
export interface PresentationDraftRow {
  id: string
  conversation: string
  /** The run that has begun it. What is taken back has no drafts. */
  run: string
  title: string
  /** Whose next version it becomes. */
  artifact: string | null
  /** Of the file that counts. */
  number: number
  /** JSON, see `DraftNotes`. */
  notes: string
  changed_at: number
}

/** A template that the user has made of a presentation of theirs. */
export interface PresentationTemplateRow {
  id: string
  /** Whose it is. */
  principal: string
  name: string
  /** The newest; null until an import has come through. */
  version: number | null
  created_at: number
  updated_at: number
}

/** Messages name it for good. */
export interface PresentationTemplateVersionRow {
  template: string
  version: number
  /** Of the file that is kept, in hexadecimal digits. */
  sha256: string
  /** How that was written: a later reader may want it otherwise. */
  format: number
  /** JSON: what people see of it. */
  preview: string
  created_at: number
}

/** A file that becomes a template. */
export interface PresentationImportRow {
  id: string
  template: string
  principal: string
  /** The same one again means the same import. */
  idempotency_key: string
  /** Counts the attempts. */
  generation: number
  status: 'pending' | 'running' | 'succeeded' | 'failed' | 'cancelled'
  stage: string
  total_pages: number
  verified_pages: number
  error_code: string | null
  created_at: number
  updated_at: number
}

export const PRESENTATION_TABLES = `
  CREATE TABLE presentation_draft (
    id TEXT PRIMARY KEY,
    conversation TEXT NOT NULL REFERENCES conversation,
    run TEXT NOT NULL REFERENCES run,
    title TEXT NOT NULL,
    artifact TEXT,
    number INTEGER NOT NULL,
    notes TEXT NOT NULL,
    changed_at INTEGER NOT NULL
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX presentation_draft_in_order ON presentation_draft (conversation, changed_at);

  CREATE TABLE presentation_template (
    id TEXT PRIMARY KEY,
    principal TEXT NOT NULL,
    name TEXT NOT NULL,
    version INTEGER,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
  ) STRICT, WITHOUT ROWID;

  CREATE TABLE presentation_template_version (
    template TEXT NOT NULL REFERENCES presentation_template ON DELETE CASCADE,
    version INTEGER NOT NULL,
    sha256 TEXT NOT NULL,
    format INTEGER NOT NULL,
    preview TEXT NOT NULL,
    created_at INTEGER NOT NULL,
    PRIMARY KEY (template, version)
  ) STRICT, WITHOUT ROWID;

  CREATE TABLE presentation_import (
    id TEXT PRIMARY KEY,
    template TEXT NOT NULL REFERENCES presentation_template ON DELETE CASCADE,
    principal TEXT NOT NULL,
    idempotency_key TEXT NOT NULL,
    generation INTEGER NOT NULL,
    status TEXT NOT NULL,
    stage TEXT NOT NULL,
    total_pages INTEGER NOT NULL,
    verified_pages INTEGER NOT NULL,
    error_code TEXT,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    UNIQUE (principal, idempotency_key)
  ) STRICT, WITHOUT ROWID`
