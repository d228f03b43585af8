import type { PresentationClaim } from '@quillstead/artifact-contract/native-presentation-manifest'
import type { SlideLeftOut } from '@quillstead/types/file-reference'

/** A presentation whose slides exist as pictures. */
export interface PresentationRecord {
  path: string
  editable: false
  slides: PresentationSlideRecord[]
  /** The document that the presentation was made from. */
  slidespec_path?: string
  slidespec?: unknown
  quality?: PresentationQualitySummary | null
  /** Gives the pictures when they are asked for, and plays the presentation. */
  office?: PresentationPageSource
}

export interface PresentationSlideRecord {
  /** Counts from 0, and may leave numbers out. */
  index: number
  page_id: string
  title: string
  image_path: string
  /** Empty when the page source has the picture. */
  image_url: string
  /** What the slide has, and its picture hasn't. */
  left_out?: readonly SlideLeftOut[]
}

export interface PresentationPageSource {
  mode: 'editor'
  /** Ends every use of the source. */
  lifetime?: AbortSignal
  playback?: PresentationPlaybackSource
  claims: readonly PresentationClaim[]
  /** The page's PNG. */
  readPage(index: number, signal?: AbortSignal): Promise<Uint8Array<ArrayBuffer>>
}

/** Opens a presentation for playing. The frames are that many device pixels wide. */
export interface PresentationPlaybackSource {
  open(width: number, signal: AbortSignal): Promise<PresentationPlaybackSession>
}

export interface PresentationPlaybackSession {
  /** Makes that page the one to play, counted from 0. */
  select(page: number): Promise<void>
  /** The picture at that time, in whole milliseconds since the start of the page. */
  sample(time: number, action?: PlaybackAction): Promise<PlaybackPicture>
  /** Ends the playback and all that it holds. */
  close(): void
}

export type PlaybackAction = 'click' | 'next' | 'previous'

export interface PlaybackPicture {
  width: number
  height: number
  /** Red, green, blue and opacity of each pixel, row by row. */
  pixels: Uint8Array<ArrayBuffer>
}

/** What was found when the presentation was checked. The first kind of reports is kept as it was stored. */
export interface PresentationQualitySummary {
  version: string | number
  qa_status: 'passed' | 'needs_revision'
  /** Without what is only worth knowing. */
  issue_count: number
  diagnostics: readonly unknown[] | QualityPageGroup[]
  global_issues?: QualityIssue[]
  templates_used: readonly unknown[]
}

export interface QualityPageGroup {
  page_id: string
  /** Counts from 1. */
  page_number: number
  issues: QualityIssue[]
}

export interface QualityIssue {
  kind: string
  detail: string
  element_id?: string
  severity: 'info' | 'warning' | 'error'
}

/** A presentation as the preview shows it: by its pictures, or by the texts that were read from the file. */
export interface PresentationPreview {
  slides: PresentationSlidePreview[]
  totalSlides: number
  office?: PresentationPageSource
  quality?: PresentationQualitySummary | null
  renderSource: 'ooxml-fallback' | 'authoritative'
  /** Empty when all is well. */
  warning: string
}

export interface PresentationSlidePreview {
  /** Counts from 0. */
  index: number
  /** Of a slide with a picture. */
  pageId?: string
  title: string
  /** Empty for a slide with a picture. */
  paragraphs: string[]
  imageDataUrl?: string
  /** What the slide has, and its picture hasn't. */
  leftOut?: readonly SlideLeftOut[]
}
