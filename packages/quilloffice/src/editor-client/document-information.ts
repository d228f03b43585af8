/*
 * Checks the kernel's account of a document before the editor relies on it. `requireInformation`
 * compares the reply with the input that was inspected: a .pptx must come without a model, an
 * authored document must match in id, page size and slide count. `areSlides` then goes through the
 * slides once. One failed check rejects the whole reply; what passes is handed on as the same
 * object, not a copy.
 */
import type { Unproven } from '../playback-client/identity.ts'

/** A .pptx, or a document that is edited here. */
export type InspectionInput =
  | { kind: 'pptx'; document?: unknown }
  | { kind: string; document: { id: string; slideOrder: readonly string[]; pageSize: PageSize } }

export interface PageSize {
  width: number
  height: number
}

export interface DocumentInformation {
  sourceSha256: string
  slides: { slide: string; nativeId: number; hidden: boolean; name: string | null; slideId: string | null }[]
  /** Nothing of a .pptx. */
  model: { id: string; semanticDigest: string } | null
  pageSize?: PageSize
}

const DIGEST = /^[0-9a-f]{64}$/
const MAX_NATIVE_ID = 4_294_967_295

export function isDigest(value: unknown): value is string {
  return typeof value === 'string' && DIGEST.test(value)
}

/** Takes what the kernel says of a document only when it can be about that one. */
export function requireInformation(value: unknown, input: InspectionInput): DocumentInformation {
  const info = value as Unproven<DocumentInformation> | undefined
  const document = isPptx(input) ? null : input.document
  // The digest test comes first, as it also turns away a reply that is null or undefined; the
  // later operands read `info` without a guard.
  const isSound =
    isDigest(info?.sourceSha256) && (document ? isOf(info, document) : info.model === null) && areSlides(info, document)
  if (!isSound) throw new Error('Invalid editor document inspection reply')
  return value as DocumentInformation
}

type AuthorDocument = Exclude<InspectionInput, { kind: 'pptx' }>['document']

function isPptx(input: InspectionInput): input is Extract<InspectionInput, { kind: 'pptx' }> {
  return input.kind === 'pptx'
}

function isOf(
  { model, pageSize, slides }: Unproven<DocumentInformation> & object,
  { id, slideOrder, pageSize: size }: AuthorDocument,
): boolean {
  const isSameSize = pageSize?.width === size.width && pageSize.height === size.height
  return model?.id === id && isDigest(model.semanticDigest) && isSameSize && slides?.length === slideOrder.length
}

function areSlides({ slides }: Unproven<DocumentInformation> & object, document: AuthorDocument | null): boolean {
  if (!Array.isArray(slides)) return false
  const [names, ids] = [new Set<string>(), new Set<number>()]
  return (slides as Unproven<DocumentInformation['slides'][number]>[]).every((entry, index) => {
    const { slide, nativeId, hidden, name, slideId } = entry ?? {}
    const isNew =
      typeof slide === 'string' && slide !== '' && !names.has(slide) && isNativeId(nativeId) && !ids.has(nativeId)
    if (!isNew) return false
    names.add(slide)
    ids.add(nativeId)
    const isNamed = name === null || typeof name === 'string'
    // Order counts: with `slideOrder` ['a', 'b'] the entry at index 0 must have `slideId` 'a', so
    // the same two ids swapped are refused. For a .pptx each `slideId` must be null.
    return typeof hidden === 'boolean' && isNamed && slideId === (document ? document.slideOrder[index] : null)
  })
}

function isNativeId(value: unknown): value is number {
  return Number.isInteger(value) && (value as number) >= 0 && (value as number) <= MAX_NATIVE_ID
}
