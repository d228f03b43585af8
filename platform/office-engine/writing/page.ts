/** A slide as models and tools write it. What stands in no field isn't on the slide. */
export interface Page {
  /** The name of one of the deck's layouts; without one the first that has room. */
  layout?: string
  title?: string
  text?: string
  items?: string[]
  notes?: string
  table?: string[][]
  chart?: Chart
  /** A file's name, or an attachment's id. */
  picture?: string
}

export interface Chart {
  type: 'column' | 'stacked' | 'bar' | 'line' | 'pie' | 'doughnut'
  unit?: string
  categories: string[]
  series: { name: string; values: (number | null)[] }[]
}

export interface Layout {
  layout: string
  /** Its texts say what each place is for. */
  sample: Page
  /** Letters that fit. */
  room: { title?: number; text?: number; items?: number[] }
}

/** Which artifact a file is a version of. It is written into the file, where other programs keep it. */
export interface DeckOrigin {
  artifactId: string
  version: number
  /** The template from which new slides are copied. */
  templateRef: string
}

/** What doesn't look right on a slide. `message` says what to cut or move. */
export interface Finding {
  page_id: string
  code: 'overflow' | 'overlap' | 'small' | 'contrast' | 'outside' | 'leftover'
  message: string
}
