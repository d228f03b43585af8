export {
  parsePresentationTemplateRef as normalizePresentationTemplateRef,
  samePresentationTemplateRef,
} from '@quillstead/types/presentation-template-ref'
