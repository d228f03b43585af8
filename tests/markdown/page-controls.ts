import type { MarkdownRendererProps } from '../../renderer/shell/markdown/surface-types.ts'

/** What the page of these tests offers them. */
export interface MarkdownPageControls {
  props: MarkdownRendererProps & { diagnosticId?: string }
  /** What the surface has told or asked for, each with its name. */
  events: [name: string, ...details: unknown[]][]
  setLanguage(language: string): void
  /** Shows the text as if a stranger had written it. */
  showInert(text: string): void
  editor?: { getContent(): string; focus(): void } | null
}

declare global {
  interface Window {
    markdown: MarkdownPageControls
  }
}
