import type { ShapingBackend } from '../contracts/components.ts'
import { EditorComputationError, type KernelDiagnostic } from '../contracts/errors.ts'
import type { KernelModule } from '../contracts/kernel.ts'

export interface EditorReply {
  status: string
  [member: string]: unknown
}

/**
 * Computes changes of documents. Every call carries the document that it works on, and answers what would come of it: to store
 * that, or not, is up to the host.
 */
export class PresentationEditor {
  readonly #kernel: KernelModule

  constructor(kernel: KernelModule) {
    this.#kernel = kernel
  }

  /** The first revision of a new document. */
  initialize(document: unknown): unknown {
    const reply = this.dispatch({ operation: 'initialize', document })
    return requireStatus(reply, 'initialized', 'Unexpected initialization reply').snapshot
  }

  /** A stored document, with the revision that it had. */
  restore(snapshot: unknown): unknown {
    const reply = this.dispatch({ operation: 'restore', snapshot })
    return requireStatus(reply, 'initialized', 'Unexpected restoration reply').snapshot
  }

  prepare(snapshot: unknown, transaction: unknown): EditorReply {
    const reply = this.dispatch({ operation: 'prepare', snapshot, transaction })
    return requireStatus(reply, 'prepared', 'Unexpected preparation reply')
  }

  /** Takes changes back or makes them again, which gives a new revision too. */
  prepareHistory(snapshot: unknown, transaction: unknown): EditorReply {
    const reply = this.dispatch({ operation: 'prepareHistory', snapshot, transaction })
    return requireStatus(reply, 'prepared', 'Unexpected history reply')
  }

  prepareText(snapshot: unknown, command: unknown): unknown {
    const reply = this.dispatch({ operation: 'prepareText', snapshot, command })
    return requireStatus(reply, 'textPrepared', 'Unexpected text preparation reply').result
  }

  /** Which changes of text `prepareText` would take. */
  textCapabilities(snapshot: unknown, query: unknown): unknown {
    const reply = this.dispatch({ operation: 'textCapabilities', snapshot, query })
    return requireStatus(reply, 'textCapabilities', 'Unexpected text capabilities reply').capabilities
  }

  placements(request: unknown): unknown {
    const reply = readReply(this.#kernel.page_placements(JSON.stringify(request)))
    return requireStatus(reply, 'evaluated', 'Unexpected placement reply').result
  }

  /** Where a text may be parted. */
  segment(text: string): unknown {
    const request = JSON.stringify({ texts: [text], characters: [] })
    const reply = JSON.parse(this.#kernel.analyze_text(request)) as EditorReply
    if (reply.status === 'error') throw new EditorComputationError(reply)
    const unexpected = 'Unexpected segmentation reply'
    const { texts } = requireStatus(reply, 'analyzed', unexpected)
    const isOne = Array.isArray(texts) && texts.length === 1 && (texts[0] ?? null) !== null
    if (!isOne) throw new Error(unexpected)
    return texts[0]
  }

  /** Carets, selections and hits in one paragraph, as it is drawn with these fonts. */
  paragraphInteraction(request: unknown, fonts: Uint8Array, shaping: ShapingBackend): unknown {
    const reply = readReply(this.#kernel.paragraph_interaction(JSON.stringify(request), fonts, shaping))
    return requireStatus(reply, 'evaluated', 'Unexpected paragraph interaction reply').result
  }

  dispatch(request: unknown): EditorReply {
    return readReply(this.#kernel.dispatch_json(JSON.stringify(request)))
  }
}

function readReply(text: string): EditorReply {
  const reply = JSON.parse(text) as EditorReply
  if (reply.status === 'error') throw new EditorComputationError(reply.error as KernelDiagnostic)
  return reply
}

function requireStatus(reply: EditorReply, status: string, message: string): EditorReply {
  if (reply.status !== status) throw new Error(message)
  return reply
}
