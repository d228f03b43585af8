/*
 * Sends requests about presentation templates and their imports to the cloud service and hands
 * back its replies mostly untested. Private get and post helpers carry the requests, except for a
 * file's upload, which goes through the base class. A reference from a caller is normalized first,
 * so that an invalid one throws before anything is sent. Previews and reads of one version are
 * also checked on return, and a reply about another template becomes an error.
 */
import type { PresentationTemplateRef } from '@quillstead/types/presentation-template-ref'
import { BaseApiService } from '../../shell/http/api-service.ts'
import {
  normalizePresentationTemplateRef,
  samePresentationTemplateRef,
} from '../../shell/support/presentation-template-ref.ts'

/** What the service tells of a template. Only its identity is checked here. */
export type TemplateReply = Readonly<Record<string, unknown>>

/**
 * Used without buildPath, because this path lies beside the base endpoint and not below it.
 */
const IMPORTS = '/v1/presentation-template-imports'

/** The cloud's templates for presentations, its own and those that the user has imported. */
export class PresentationTemplateApi extends BaseApiService {
  constructor() {
    super('/v1/presentation-templates')
  }

  async preview(templateId: string, signal?: AbortSignal): Promise<TemplateReply> {
    const reply = await this.#get(this.buildPath(`/${encodeURIComponent(templateId)}/preview`), signal)
    const reference = reply.template_ref as Partial<PresentationTemplateRef> | null | undefined
    // The reply must name the template itself, whereas its reference may be absent. Asked for "a",
    // a reply with template_id "a" and no reference passes, but one whose reference names "b"
    // throws.
    if (reply.template_id !== templateId || (reference && reference.template_id !== templateId)) {
      throw new Error('Presentation template preview mismatch')
    }
    return reply
  }

  /** The generation is that of the compilation which has failed, as the service has told it. */
  retryCompilation(reference: PresentationTemplateRef, generation: unknown, signal?: AbortSignal) {
    // The method isn't async, so an invalid reference throws at once instead of rejecting a
    // promise.
    const body = { template_ref: normalize(reference), generation }
    return this.#post(this.buildPath('/compilation/retry'), body, signal)
  }

  list(query: object, signal?: AbortSignal): Promise<TemplateReply> {
    return this.#get(this.#withQuery(this.baseEndpoint, query), signal)
  }

  inspect(reference: PresentationTemplateRef, signal?: AbortSignal): Promise<TemplateReply> {
    return this.readVersion(reference, '', signal)
  }

  resolveDisplay(reference: PresentationTemplateRef, signal?: AbortSignal): Promise<TemplateReply> {
    return this.readVersion(reference, '/display', signal)
  }

  async readVersion(reference: PresentationTemplateRef, suffix: '' | '/display', signal?: AbortSignal) {
    const wanted = normalize(reference)
    const { template_id: id, version, sha256 } = wanted
    // The version is part of the path and the hash goes into the query, so version 3 for display
    // ends in "/versions/3/display" before the query.
    const path = this.buildPath(`/${encodeURIComponent(id)}/versions/${version}${suffix}`)
    const reply = await this.#get(this.#withQuery(path, { sha256 }), signal)
    // The normalized reference is compared, not the caller's own, so that both sides have the same
    // form.
    if (!isReferenceTo(wanted, reply.template_ref)) {
      throw new Error('Presentation template version mismatch')
    }
    return reply
  }

  upgrade(reference: PresentationTemplateRef, signal?: AbortSignal): Promise<TemplateReply> {
    return this.#post(this.buildPath('/upgrades'), normalize(reference), signal)
  }

  /** Sent again with the same key, a file is imported once. */
  async import(file: Blob, idempotencyKey: string, signal?: AbortSignal): Promise<TemplateReply> {
    const fields = { idempotency_key: idempotencyKey }
    return (await this.uploadFile(this.buildPath('/imports'), file, fields, { signal })) as TemplateReply
  }

  importStatus(importId: string, signal?: AbortSignal): Promise<TemplateReply> {
    return this.#get(`${IMPORTS}/${encodeURIComponent(importId)}`, signal)
  }

  imports(query: object, signal?: AbortSignal): Promise<TemplateReply> {
    return this.#get(this.#withQuery(IMPORTS, query), signal)
  }

  cancelImport(importId: string, signal?: AbortSignal): Promise<TemplateReply> {
    return this.#post(`${IMPORTS}/${encodeURIComponent(importId)}/cancel`, undefined, signal)
  }

  retryImport(importId: string, signal?: AbortSignal): Promise<TemplateReply> {
    return this.#post(`${IMPORTS}/${encodeURIComponent(importId)}/retry`, undefined, signal)
  }

  #withQuery(path: string, query: object): string {
    // An empty query adds no question mark, and the path stays as it is.
    const text = this.buildQuery(query)
    return text ? `${path}?${text}` : path
  }

  async #get(path: string, signal: AbortSignal | undefined): Promise<TemplateReply> {
    return (await this.client.get(path, { signal })) as TemplateReply
  }

  async #post(path: string, body: unknown, signal: AbortSignal | undefined): Promise<TemplateReply> {
    return (await this.client.post(path, body, { signal })) as TemplateReply
  }
}

export const presentationTemplateApi = new PresentationTemplateApi()

function isReferenceTo(wanted: PresentationTemplateRef, value: unknown): boolean {
  try {
    // A reference in the reply that can't be normalized counts as a mismatch, so the caller gets
    // the same error as for a wrong one.
    return samePresentationTemplateRef(wanted, normalizePresentationTemplateRef(value))
  } catch {
    return false
  }
}

function normalize(reference: unknown): PresentationTemplateRef {
  const normal = normalizePresentationTemplateRef(reference)
  if (!normal) throw new Error('Invalid presentation template reference')
  return normal
}
