import type { PresentationTemplateRef as WrittenRef } from '@quillstead/agent-protocol/conversation_records'
import type { PresentationTemplateRef } from '@quillstead/types/presentation-template-ref'

/** The template that a message names. */
export function templateRefOf({ templateId, version, sha256 }: WrittenRef): PresentationTemplateRef {
  return { template_id: templateId.toLowerCase(), version, sha256 }
}
