import { isCanonicalUuid } from '@quillstead/types/uuid'

/** Gives the text back when it names something of a shared project, whose identifiers are UUIDs in lower case. */
export function requireIdentifier(text: string | undefined): string {
  if (text === undefined || !isCanonicalUuid(text)) throw new Error('INVALID_SHARED_PROJECT_IDENTIFIER')
  return text
}
