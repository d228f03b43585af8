/** What the kernel says about a request that it refuses. */
export interface KernelDiagnostic {
  readonly code?: string
  readonly message?: string
  readonly [member: string]: unknown
}

/** The editor was asked for something that the kernel refuses. */
export class EditorComputationError extends Error {
  override readonly name = 'EditorComputationError'
  readonly diagnostic: KernelDiagnostic

  constructor(diagnostic: KernelDiagnostic) {
    super(diagnostic.message)
    this.diagnostic = diagnostic
  }
}

/** The same for one page of the editor, which stays as it was. */
export class EditorPageComputationError extends Error {
  override readonly name = 'EditorPageComputationError'
  readonly diagnostic: { readonly error?: KernelDiagnostic }

  constructor(diagnostic: { readonly error?: KernelDiagnostic }) {
    super(diagnostic.error?.message)
    this.diagnostic = diagnostic
  }
}

export type PlaybackKind = 'author' | 'source'

export class PlaybackComputationError extends Error {
  override readonly name = 'PlaybackComputationError'
  readonly kind: PlaybackKind
  readonly diagnostic: unknown
  /** The playback is of no more use, nor is the component that drew for it. */
  readonly invalidatesBackend: boolean

  constructor(kind: PlaybackKind, diagnostic: unknown, invalidatesBackend = false) {
    super(`${kind} playback computation rejected`)
    this.kind = kind
    this.diagnostic = diagnostic
    this.invalidatesBackend = invalidatesBackend
  }
}

export type PlaybackStateCode = 'BUSY' | 'CLOSED' | 'INVALID_RESPONSE' | 'INPUT_LIMIT'

/** A playback was used wrongly, got too much, or had an answer that breaks the contract. */
export class PlaybackStateError extends Error {
  override readonly name = 'PlaybackStateError'
  readonly code: PlaybackStateCode

  constructor(code: PlaybackStateCode) {
    super(`WASM playback: ${code}`)
    this.code = code
  }
}

/** A published presentation can't be played. */
export class DeliveryPlaybackError extends Error {
  override readonly name = 'DeliveryPlaybackError'
  readonly diagnostic: KernelDiagnostic

  constructor(diagnostic: KernelDiagnostic) {
    super(diagnostic.message)
    this.diagnostic = diagnostic
  }
}
