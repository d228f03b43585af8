import type { Colour, Look } from './looks.ts'

/** What a slide of this kind looks like. All lengths are in points, on 960 × 540. */
export interface Design {
  /**
   * Layouts of one name differ in how many items they have. All begin with a capital: slides of a layout named "table"
   * get a white ground in some office programs.
   */
  name: string
  ground?: Colour
  marks?: Mark[]
  places: Place[]
  /** Where the slide's number ends; without one it has none. */
  numberEnd?: number
}

export interface Box {
  x: number
  y: number
  width: number
  height: number
}

/** A shape that every slide of the layout has. */
export interface Mark extends Box {
  colour: Colour
  /** Round ones may have a text. */
  disc?: string
}

export interface Place extends Box {
  kind: 'title' | 'ctrTitle' | 'subTitle' | 'body' | 'chart' | 'tbl' | 'pic'
  /** For each level of its text. */
  levels: TextStyle[]
  isLow?: boolean
  /** Says what the place is for. Further lines have the second level where the first one is a heading. */
  sample: string
}

export interface TextStyle {
  size: number
  colour: Colour
  isBold?: boolean
  /** In the font of titles. */
  isHeading?: boolean
  /** Between its lines, in parts of their height. */
  line?: number
  /** Above each paragraph. */
  space?: number
  bullet?: '•' | '–' | 'number'
}

const WIDTH = 960
const HEIGHT = 540
const MARGIN = 60
const FULL = WIDTH - 2 * MARGIN
const TOP = 150
const BOTTOM = 486
const GAP = 32
const HAIRLINE = 0.75

const heading = (size: number, colour: Colour = 'tx1', line = 0.92): TextStyle => {
  return { size, colour, line, isBold: true, isHeading: true }
}
export const TITLE = heading(34)
export const PAGE_NUMBER: TextStyle = { size: 12, colour: 'tx2' }
const LEAD: TextStyle = { size: 24, colour: 'tx2', line: 1.05 }

/** A list and what stands below its points. */
export function points(size: number, space = 14): TextStyle[] {
  const point = { size, colour: 'tx1', line: 1.04, space, bullet: '•' } as const
  const lower = { ...point, size: Math.max(size - 4, 16), colour: 'tx2', space: space / 2, bullet: '–' } as const
  return [point, lower, lower]
}

/** A heading with some text below it. */
function headed(first: TextStyle, size: number, space: number): TextStyle[] {
  const text = { size, colour: 'tx2', line: 1.08, space } as const
  return [first, text, text]
}

const title = (sample: string, width = FULL, height = 84): Place => {
  return { kind: 'title', x: MARGIN, y: 44, width, height, levels: [TITLE], sample }
}

/** The template's slides in their order. */
export function designsOf({ cover }: Look): Design[] {
  const onColour = { ground: cover.ground }
  return [
    {
      name: 'Cover',
      ...onColour,
      marks: [{ x: WIDTH - 200, y: 0, width: 200, height: HEIGHT, colour: cover.band }],
      places: [
        low('ctrTitle', 640, 350, heading(52, cover.title), 'What the presentation is about'),
        below('subTitle', 640, 366, { ...LEAD, colour: cover.text }, 'Who speaks to whom, and when'),
      ],
    },
    {
      name: 'Agenda',
      marks: [{ x: 344, y: 50, width: HAIRLINE, height: 436, colour: 'accent6' }],
      places: [
        title('What we talk about', 252, 200),
        body(
          [384, 46, 516, 440],
          [{ size: 26, colour: 'tx1', line: 1.04, space: 20, bullet: 'number' }, ...points(22).slice(1)],
          'The first topic\nWhat follows from it\nThe decision at the end',
        ),
      ],
      numberEnd: WIDTH - MARGIN,
    },
    {
      name: 'Section',
      ground: 'bg2',
      places: [
        low('title', FULL, 310, heading(44), 'The next part, in a few words'),
        below('body', FULL, 326, LEAD, 'The question that it answers'),
      ],
      numberEnd: WIDTH - MARGIN,
    },
    {
      name: 'Narrative',
      places: [
        title('The slide’s message, as a sentence'),
        body(
          [MARGIN, TOP, 780, BOTTOM - TOP],
          points(24),
          'A fact that supports it\nAnother one, with its number\nWhat follows from both',
        ),
      ],
      numberEnd: WIDTH - MARGIN,
    },
    ...[2, 3, 4].map((count) => comparison(count)),
    ...[2, 3, 4].map((count) => metrics(count)),
    ...[3, 4, 5].map((count) => timeline(count)),
    ...[3, 4, 5].map((count) => process(count)),
    ...['Chart', 'Chart-share'].map((name) => ({
      name,
      places: [
        title(name === 'Chart' ? 'What the chart shows, as a sentence' : 'Which part is the largest, as a sentence'),
        {
          kind: 'chart' as const,
          x: MARGIN,
          y: TOP - 10,
          width: 580,
          height: BOTTOM - TOP + 10,
          levels: [],
          sample: '',
        },
        body([684, TOP, 216, BOTTOM - TOP], points(20), 'What to look at\nWhat follows from it'),
      ],
      numberEnd: WIDTH - MARGIN,
    })),
    {
      name: 'Table',
      places: [
        title('What the table tells, as a sentence'),
        { kind: 'tbl', x: MARGIN, y: TOP - 14, width: FULL, height: BOTTOM - TOP + 14, levels: [], sample: '' },
      ],
      numberEnd: WIDTH - MARGIN,
    },
    {
      name: 'Visual',
      places: [
        title('What the picture shows', 420, 120),
        body([MARGIN, 186, 420, BOTTOM - 186], points(22), 'What to look at\nWhy it matters'),
        { kind: 'pic', x: WIDTH - 420, y: 0, width: 420, height: HEIGHT, levels: [], sample: '' },
      ],
      numberEnd: MARGIN + 420,
    },
    {
      name: 'Quote',
      ground: 'bg2',
      places: [
        low('title', 760, 340, heading(38, 'tx1', 1), '“A sentence that somebody said, word for word.”'),
        below('body', 760, 358, LEAD, 'Who said it, and where'),
      ],
      numberEnd: WIDTH - MARGIN,
    },
    {
      name: 'Closing',
      ...onColour,
      places: [
        low('title', FULL, 350, heading(52, cover.title), 'What you ask of them'),
        below('body', FULL, 366, { ...LEAD, colour: cover.text }, 'The next step, and by when'),
      ],
    },
  ]
}

function body([x, y, width, height]: [number, number, number, number], levels: TextStyle[], sample: string): Place {
  return { kind: 'body', x, y, width, height, levels, sample }
}

/** Stands on this line. */
function low(kind: Place['kind'], width: number, bottom: number, style: TextStyle, sample: string): Place {
  return { kind, x: MARGIN, y: 90, width, height: bottom - 90, levels: [style], isLow: true, sample }
}

function below(kind: Place['kind'], width: number, y: number, style: TextStyle, sample: string): Place {
  return { kind, x: MARGIN, y, width, height: 100, levels: [style], sample }
}

function comparison(count: number): Design {
  const first = { size: 24, colour: 'tx1', isBold: true } as const
  const samples = ['The first option', 'The second one', 'The third one', 'The fourth one']
  return inColumns('Comparison', 'What sets the options apart', count, TOP + 16, {
    levels: [first, ...points(20, 12)],
    samples: samples.map((name) => `${name}\nWhat speaks for it\nWhat it costs`),
    mark: ({ x, width }) => ({ x, y: TOP, width, height: 2, colour: 'accent1' }),
  })
}

function metrics(count: number): Design {
  return inColumns('Metrics', 'What the figures say together', count, 216, {
    levels: headed(heading(72, 'accent1', 0.9), 20, 10),
    samples: [
      '72 %\nwhat this figure counts',
      '3.4\nwhat it was before',
      '18\nwhat it is elsewhere',
      '6 k\nwhat it will be',
    ],
    mark: ({ x, width }) => ({ x, y: 200, width, height: HAIRLINE, colour: 'accent6' }),
  })
}

const STEP: TextStyle = { size: 22, colour: 'tx1', isBold: true }

function timeline(count: number): Design {
  const line: Mark = { x: MARGIN, y: 219.5 - HAIRLINE / 2, width: WIDTH - MARGIN, height: HAIRLINE, colour: 'accent6' }
  const months = ['January', 'February', 'March', 'April', 'May']
  const design = inColumns('Timeline', 'Where it leads, as a sentence', count, 246, {
    levels: headed(STEP, 18, 7),
    samples: months.map((month, index) => `${month}\n${index === 0 ? 'What happens first' : 'What comes next'}`),
    mark: ({ x }) => ({ x, y: 211, width: 17, height: 17, colour: 'accent1', disc: '' }),
  })
  return { ...design, marks: [line, ...design.marks!] }
}

function process(count: number): Design {
  const steps = ['Begin', 'Go on', 'Look', 'Improve', 'Finish']
  return inColumns('Process', 'How it works, as a sentence', count, 232, {
    levels: headed(STEP, 18, 7),
    samples: steps.map((step) => `${step}\nWhat is done, and by whom`),
    mark: ({ x }, index) => ({ x, y: 176, width: 40, height: 40, colour: 'accent1', disc: String(index + 1) }),
  })
}

interface Columns {
  levels: TextStyle[]
  samples: string[]
  mark: (column: Pick<Box, 'x' | 'width'>, index: number) => Mark
}

function inColumns(
  name: string,
  heading: string,
  count: number,
  y: number,
  { levels, samples, mark }: Columns,
): Design {
  const width = (FULL - GAP * (count - 1)) / count
  const columns = Array.from({ length: count }, (_, index) => ({ x: MARGIN + index * (width + GAP), width }))
  return {
    name,
    marks: columns.map(mark),
    places: [
      title(heading),
      ...columns.map((column, index) => {
        return { kind: 'body' as const, ...column, y, height: BOTTOM - y, levels, sample: samples[index]! }
      }),
    ],
    numberEnd: WIDTH - MARGIN,
  }
}
