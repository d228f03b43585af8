import { isUuidText } from './uuid.ts'

/** One version of a template for presentations. */
export interface PresentationTemplateRef {
  /** A UUID in lower case. */
  template_id: string
  version: number
  /** In lower-case hexadecimal digits. */
  sha256: string
}

const MAX_VERSION = 2 ** 32 - 1

/** An absent value gives none. */
export function parsePresentationTemplateRef(value: unknown): PresentationTemplateRef | undefined {
  if (value === undefined || value === null) return undefined
  const { template_id, version, sha256 }: Partial<Record<keyof PresentationTemplateRef, unknown>> = value
  if (
    isUuidText(template_id) &&
    typeof version === 'number' &&
    Number.isInteger(version) &&
    version >= 1 &&
    version <= MAX_VERSION &&
    typeof sha256 === 'string' &&
    /^[0-9a-f]{64}$/.test(sha256)
  ) {
    return { template_id: template_id.toLowerCase(), version, sha256 }
  }
  throw new Error('Invalid presentation template reference')
}

/** Whether both name the same version of the same template, or neither names any. */
export function samePresentationTemplateRef(
  left: PresentationTemplateRef | null | undefined,
  right: PresentationTemplateRef | null | undefined,
): boolean {
  if (!left || !right) return !left && !right
  return left.template_id === right.template_id && left.version === right.version && left.sha256 === right.sha256
}
