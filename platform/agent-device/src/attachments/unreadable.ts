import { PackageError } from '@quillstead/office-package/package-error'

/** Why an office document can't be opened, in a sentence for the user and the model. */
export function whyUnreadable(error: unknown): string {
  const reason = error instanceof PackageError ? REASONS[error.code] : undefined
  return reason ?? 'The document is damaged or locked.'
}

const REASONS: Partial<Record<PackageError['code'], string>> = {
  too_large: 'The document is too large.',
  protected: 'The document is protected by a password.',
  older_format: 'The document has the format of an older office program, which can’t be read.',
}
