/** In twentieths of a point. */
export interface Paper {
  width: number
  height: number
}

/** Nearly everywhere it is A4. */
export function paperOfRegion(region: string | undefined): Paper {
  return region && LETTER_REGIONS.has(region) ? { width: 12_240, height: 15_840 } : { width: 11_906, height: 16_838 }
}

/** Nothing where the system says none. */
export function systemRegion(): string | undefined {
  const { LC_ALL, LC_PAPER, LANG = '' } = process.env
  const isWindows = process.platform === 'win32'
  const locale = isWindows ? new Intl.DateTimeFormat().resolvedOptions().locale : LC_ALL || LC_PAPER || LANG
  return /[-_]([A-Z]{2})\b/.exec(locale)?.[1]
}

const LETTER_REGIONS = new Set('BZ CA CL CO CR GT MX NI PA PH PR SV US VE'.split(' '))
