import type { PresentationTemplateRef } from '@quillstead/types/presentation-template-ref'
import type { ContentRef } from '@quillstead/types/product-record'

export const SLIDESPEC_VERSIONS = ['slidespec/1', 'slidespec/2', 'slidespec/3'] as const

/** A .pptx with the document that it was made from, and its quality report. */
export interface EditablePresentationManifest {
  title: string
  schemaVersion: (typeof SLIDESPEC_VERSIONS)[number] | 'presentation-document/1'
  /** Since the second version of slide specifications. */
  templateRef?: PresentationTemplateRef
  nativeEditable: true
  pageCount: number
  qaStatus: 'passed' | 'needs_revision'
  issueCount?: number
  presentation: ContentRef
  document: ContentRef
  quality: ContentRef
  /** One a page, or none at all. */
  previews: ContentRef[]
  /** Presentations that were made from web pages have it. */
  htmlDelivery?: HtmlPresentationDelivery
}

export interface HtmlPresentationDelivery {
  artifactId: string
  artifactVersion: string
  fontProfileSha256: string
  targetApplicationStatus: 'not_proven'
  proofVersion: 1 | 2
  /** With the first proof version. */
  pdf?: ContentRef
  pages: { id: string; width: number; height: number; image: ContentRef }[]
  /** Every content that is named here, in order. */
  dependencies: ContentRef[]
}
