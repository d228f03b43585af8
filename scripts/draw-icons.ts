// Draws the pictures of plug-ins, applications and skills anew: node scripts/draw-icons.ts
// Brands come from simple-icons (CC0), which is too large to be installed for everybody, all else from our own icons.
import { execFileSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { initWasm, Resvg } from '@resvg/resvg-wasm'

/**
 * The exact version keeps names and shapes the same from run to run.
 */
const BRANDS = 'simple-icons@16.38.0'
const ICONS = path.join(import.meta.dirname, '../renderer/features/device-tools/icons')

/** The name of a brand there, or one of our icons on a colour. */
type Motif = string | readonly [icon: string, colour: string]

const BLUE = '#255a8f'
const GREEN = '#256b48'
const TEAL = '#156a6c'
const PLUM = '#6f4380'
const RUST = '#9c4a24'
const OCHRE = '#80590f'
const RED = '#a43f35'
const INK = '#34464a'

/**
 * These motifs stand in both tables below, and are shared so that both show the same picture.
 */
const BROWSER: Motif = ['globe', TEAL]
const COMPUTER: Motif = ['monitor', BLUE]
const TERMINAL: Motif = ['square-terminal', INK]
const FEISHU: Motif = ['send', '#2459c4']
const OPENAI: Motif = ['sparkles', '#303436']

const brandIcons: Record<string, Motif> = {
  anthropic: 'Anthropic',
  'browser-automation': BROWSER,
  'computer-use': COMPUTER,
  dashscope: 'Alibabacloud',
  deepseek: 'Deepseek',
  feishu: FEISHU,
  figma: 'Figma',
  gmail: ['mail', RED],
  moonshot: 'Moonshotai',
  openai: OPENAI,
  terminal: TERMINAL,
  zhipu: 'Zdotai',
}

/**
 * The groups tell in which format a picture is written: SVG as text, the other two as data URLs.
 * All end in one JSON object, so a key may stand in only one group; otherwise the later group
 * would win.
 */
const registry: Record<'svg' | 'png' | 'ico', Record<string, Motif>> = {
  svg: {
    airtable: 'Airtable',
    anthropic: 'Anthropic',
    asana: 'Asana',
    blender: 'Blender',
    box: 'Box',
    'browser-automation': BROWSER,
    calendar: 'Googlecalendar',
    calendly: 'Calendly',
    canva: ['palette', '#087a80'],
    classroom: 'Googleclassroom',
    clickup: 'Clickup',
    'cloudflare-workers': 'Cloudflareworkers',
    'computer-use': COMPUTER,
    confluence: 'Confluence',
    contacts: ['contact-round', BLUE],
    dropbox: 'Dropbox',
    feishu: FEISHU,
    figma: 'Figma',
    freecad: 'Freecad',
    github: 'Github',
    google: 'Google',
    hubspot: 'Hubspot',
    jira: 'Jira',
    linear: 'Linear',
    mailchimp: 'Mailchimp',
    mcp: 'Modelcontextprotocol',
    'mcp-brave-search': 'Brave',
    'mcp-chrome-devtools': 'Googlechrome',
    'mcp-tavily': ['radar', INK],
    microsoft: ['grid-2x2', BLUE],
    miro: 'Miro',
    monday: ['square-kanban', PLUM],
    moonshot: 'Moonshotai',
    notes: ['notebook-pen', OCHRE],
    notion: 'Notion',
    'obs-studio': 'Obsstudio',
    openai: OPENAI,
    research: ['telescope', TEAL],
    shopify: 'Shopify',
    skill: ['blocks', GREEN],
    'skill-architecture': ['network', BLUE],
    'skill-code-review': ['git-pull-request', PLUM],
    'skill-content-strategy': ['map', OCHRE],
    'skill-copy-editing': ['spell-check', TEAL],
    'skill-copywriting': ['pen-line', RUST],
    'skill-frontend-design': ['layout-template', PLUM],
    'skill-grill-me': ['message-circle-question-mark', RED],
    'skill-internal-comms': ['megaphone', BLUE],
    'skill-mcp-builder': ['plug', INK],
    'skill-pdf': ['file-text', RED],
    'skill-postgres-practices': ['database', TEAL],
    'skill-presentations': ['presentation', RUST],
    'skill-react-composition': ['component', BLUE],
    'skill-react-performance': ['gauge', TEAL],
    'skill-research': ['telescope', GREEN],
    'skill-seo-audit': ['search-check', GREEN],
    'skill-skill-creator': ['wand-sparkles', PLUM],
    'skill-social': ['share-2', BLUE],
    'skill-spreadsheets': ['table', GREEN],
    'skill-systematic-debugging': ['bug', RUST],
    'skill-tdd': ['list-checks', GREEN],
    'skill-webapp-testing': ['app-window', OCHRE],
    'skill-word': ['file-type', BLUE],
    'skill-writing-plans': ['list-tree', INK],
    slack: ['hash', PLUM],
    tasks: 'Googletasks',
    terminal: TERMINAL,
    todoist: 'Todoist',
    wordpress: 'Wordpress',
    x: 'X',
    youtube: 'Youtube',
    zoom: 'Zoom',
  },
  png: {
    chat: 'Googlechat',
    docs: 'Googledocs',
    drive: 'Googledrive',
    forms: 'Googleforms',
    gmail: 'Gmail',
    keep: 'Googlekeep',
    'mcp-context7': ['book-open-text', GREEN],
    'mcp-exa': ['scan-search', BLUE],
    'mcp-firecrawl': ['flame', RUST],
    'mcp-supabase': 'Supabase',
    'mcp-vercel': 'Vercel',
    meet: 'Googlemeet',
    sheets: 'Googlesheets',
    slides: 'Googleslides',
    tiktok: 'Tiktok',
    woocommerce: 'Woocommerce',
    zotero: 'Zotero',
  },
  ico: { 'mcp-neon': 'Neon', 'mcp-sentry': 'Sentry' },
}

/**
 * The part of an entry of simple-icons that is used here. The hex has no "#", and the path is
 * drawn on a field of 24 by 24.
 */
interface Brand {
  hex: string
  path: string
}

const folder = mkdtempSync(path.join(tmpdir(), 'draw-icons-'))
try {
  // With a prefix of its own the package lands in the temporary folder, and the repository's
  // manifest and modules stay as they are. No install scripts are run.
  execFileSync('npm', ['install', '--prefix', folder, '--ignore-scripts', '--no-audit', '--no-fund', BRANDS])
  // The package exists only since the line before, so it can't be imported at the top. An absolute
  // path must become a file URL, or the import would fail on Windows.
  const brands = (await import(pathToFileURL(path.join(folder, 'node_modules/simple-icons/index.mjs')).href)) as Record<
    string,
    Brand | undefined
  >
  // Must come before pngOf makes its first Resvg.
  await initWasm(readFileSync(fileURLToPath(import.meta.resolve('@resvg/resvg-wasm/index_bg.wasm'))))

  // A string names a brand, a pair is an icon with its colour. Brands come back at once and icons
  // as a promise; drawAll awaits both.
  const draw = (motif: Motif) => (typeof motif === 'string' ? drawBrand(brands, motif) : drawIcon(...motif))
  // Without a finish the SVG stays as it is. One motif that fails rejects the whole, so its JSON
  // file is not written.
  const drawAll = async (motifs: Record<string, Motif>, finish = (svg: string) => svg) =>
    Promise.all(Object.entries(motifs).map(async ([key, motif]) => [key, finish(await draw(motif))] as const))

  write('brand-icons.json', await drawAll(brandIcons))
  write('icon-registry.json', [
    ...(await drawAll(registry.svg)),
    ...(await drawAll(registry.png, (svg) => dataUrl('image/png', pngOf(svg)))),
    ...(await drawAll(registry.ico, (svg) => dataUrl('image/x-icon', icoOf(pngOf(svg))))),
  ])
} finally {
  // Runs after a failure too, so no installed package is left behind.
  rmSync(folder, { recursive: true })
}

function drawBrand(brands: Record<string, Brand | undefined>, name: string): string {
  // simple-icons exports each brand with "si" before its name: "Github" is found as siGithub. A
  // name that the pinned version lacks stops the run.
  const brand = brands[`si${name}`]
  if (!brand) throw new Error(`${BRANDS} has no ${name}`)
  return tile(`#${brand.hex.toLowerCase()}`, (ink) => `<path fill="${ink}" d="${brand.path}"/>`)
}

async function drawIcon(name: string, colour: string): Promise<string> {
  // The path is taken from the package's entry, so it rests on how the package lays out its
  // folders.
  const file = new URL(`../esm/icons/${name}.mjs`, import.meta.resolve('@lucide/vue'))
  // The icon is read as data, a list of tags with their attributes, so no component has to be
  // rendered.
  const { __iconData: icon } = (await import(file.href)) as {
    __iconData: { node: Array<[tag: string, attributes: Record<string, string>]> }
  }
  // The key serves the rendering of lists and means nothing in SVG, so it is dropped.
  const shapes = icon.node.map(([tag, { key: _, ...attributes }]) => {
    const written = Object.entries(attributes).map(([attribute, value]) => ` ${attribute}="${value}"`)
    return `<${tag}${written.join('')}/>`
  })
  // Set once on the group, from which all shapes inherit it.
  const stroke = 'fill="none" stroke-width="2" stroke-linecap="round" stroke-linejoin="round"'
  return tile(colour, (ink) => `<g ${stroke} stroke="${ink}">${shapes.join('')}</g>`)
}

/** A tile of its own colour shows on light and dark paper alike. */
function tile(colour: string, motif: (ink: string) => string): string {
  // The digits are read by their place, so a colour must be written as "#" and six digits.
  // "#255a8f" gives 37, 90 and 143.
  const [red, green, blue] = [1, 3, 5].map((at) => Number.parseInt(colour.slice(at, at + 2), 16))
  // The weights follow how bright each colour looks to the eye. For 37, 90 and 143 the sum is
  // about 80, so the motif is white; above 165 it is dark.
  const ink = red! * 0.299 + green! * 0.587 + blue! * 0.114 > 165 ? '#17232c' : '#fff'
  const ground = `<rect width="38" height="38" rx="9" fill="${colour}"/>`
  const svg = '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 38 38">'
  // Motifs are 24 units wide, so moving them by (38 - 24) / 2 = 7 centres them.
  return `${svg}${ground}<g transform="translate(7 7)">${motif(ink)}</g></svg>`
}

function pngOf(svg: string): Buffer {
  // A tile is square, so the picture is 80 by 80. icoOf writes the same size into its head, and
  // the two must change together.
  return Buffer.from(new Resvg(svg, { fitTo: { mode: 'width', value: 80 } }).render().asPng())
}

/** An icon file with one picture. */
function icoOf(png: Buffer): Buffer {
  // 6 bytes for the head of the file and 16 for its one entry. The buffer starts as zeros, so the
  // fields that must be 0 are not written.
  const head = Buffer.alloc(22)
  // Type 1 stands for an icon, and the next number is the count of pictures.
  head.writeUInt16LE(1, 2)
  head.writeUInt16LE(1, 4)
  head.set([80, 80], 6)
  // One colour plane, and then 32 bits for each pixel.
  head.writeUInt16LE(1, 10)
  head.writeUInt16LE(32, 12)
  head.writeUInt32LE(png.length, 14)
  // The picture begins right after the head, at byte 22.
  head.writeUInt32LE(head.length, 18)
  return Buffer.concat([head, png])
}

function dataUrl(type: string, bytes: Buffer): string {
  return `data:${type};base64,${bytes.toString('base64')}`
}

function write(name: string, icons: ReadonlyArray<readonly [key: string, picture: string]>): void {
  // Compared by code units and not by the rules of a language, so the order is the same on every
  // machine and a new run changes only what differs.
  const sorted = icons.toSorted(([one], [other]) => (one < other ? -1 : 1))
  writeFileSync(path.join(ICONS, name), `${JSON.stringify(Object.fromEntries(sorted), null, 2)}\n`)
}
