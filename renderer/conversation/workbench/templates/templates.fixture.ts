/*
 * Builds replies and a scripted service for tests. The replies are raw, as they are before
 * parsing, and the scripted methods are mocks whose calls can be checked or whose answers
 * replaced.
 */
import { vi } from 'vitest'
import type { TemplateReply } from '../../../agent-runtime/port/presentation-template-api.ts'
import type { PresentationTemplateCatalog } from './template-records.ts'

/**
 * Shared by all templates made here, so two references differ by their id alone. The hash has 64
 * hex digits, the length of a SHA-256.
 */
const REFERENCE = { version: 1, sha256: 'a'.repeat(64) }

export function templateId(number: number): string {
  // Pads to twelve digits to keep the shape of a UUID: 7 ends in 000000000007.
  return `00000000-0000-4000-8000-${String(number).padStart(12, '0')}`
}

/** A template as the service tells of it. */
export function templateReply(number: number, more: TemplateReply = {}): TemplateReply {
  const template_ref = { ...REFERENCE, template_id: templateId(number) }
  // The extra fields come last and so can replace the reference, name or scope.
  return { template_ref, name: `Template ${number}`, scope: 'private', ...more }
}

/** A service with these templates and files, which can be changed later. */
export function scriptedCatalog(lists: { items?: TemplateReply[]; jobs?: TemplateReply[] } = {}) {
  // The null cursor makes every list end after one page.
  const page = (items: TemplateReply[] = []) => ({ items, next_cursor: null })
  return {
    lists,
    list: vi.fn<PresentationTemplateCatalog['list']>(async () => page(lists.items)),
    imports: vi.fn<PresentationTemplateCatalog['imports']>(async () => page(lists.jobs)),
    inspect: vi.fn<PresentationTemplateCatalog['inspect']>(async (template_ref) => ({ template_ref, name: 'Known' })),
    preview: vi.fn<PresentationTemplateCatalog['preview']>(async (template_id) => ({ template_id, pages: [] })),
    import: vi.fn<PresentationTemplateCatalog['import']>(async () => ({})),
    cancelImport: vi.fn<PresentationTemplateCatalog['cancelImport']>(async () => ({ cancel_requested: true })),
    retryImport: vi.fn<PresentationTemplateCatalog['retryImport']>(async () => ({ status: 'pending' })),
    retryCompilation: vi.fn<NonNullable<PresentationTemplateCatalog['retryCompilation']>>(async () => ({
      status: 'pending',
    })),
    upgrade: vi.fn<NonNullable<PresentationTemplateCatalog['upgrade']>>(async () => ({})),
  }
}
