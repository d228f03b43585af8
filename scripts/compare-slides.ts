// Shows how our drawings of slides differ from those of LibreOffice: node scripts/compare-slides.ts FOLDER [TEMPLATE …]
// All layouts of our templates, and of three that come with it, are filled in three languages, and drawn by both. Each
// sheet has ours at the left of each pair. What is printed are the lines that don't end at the same words, and what our
// check finds.
import { execFile } from 'node:child_process'
import { mkdir, readdir, readFile, realpath, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { promisify } from 'node:util'
import { Resvg } from '@resvg/resvg-wasm'
import { runDrawDeck } from '../platform/office-engine/deck/deck-drawer.ts'
import { indexFonts } from '../platform/office-engine/deck/font-index.ts'
import { openDeck } from '../platform/office-engine/deck/open-deck.ts'
import { createShaper } from '../platform/office-engine/deck/shaper.ts'
import { drawSlides } from '../platform/office-engine/deck/slide-drawings.ts'
import { childrenOf, everyElement, parseSvg } from '../platform/office-engine/deck/svg-tree.ts'
import { createTextMeasure } from '../platform/office-engine/deck/text-width.ts'
import { openInstalledResvg } from '../platform/office-engine/installed-resvg.ts'
import { checkSlides } from '../platform/office-engine/writing/check-slides.ts'
import { openEditableDeck } from '../platform/office-engine/writing/editable-deck.ts'
import { takeTemplate } from '../platform/office-engine/writing/foreign-template.ts'
import type { Page } from '../platform/office-engine/writing/page.ts'
import { CHINESE, ENGLISH, GERMAN } from './templates/filled-slides.ts'
import { type Look, LOOKS } from './templates/looks.ts'
import { drawSamplePictures } from './templates/sample-visuals.ts'

/**
 * Handed to runDrawDeck, which draws our pictures of the slides.
 */
const PROGRAM = path.join(import.meta.dirname, '../platform/agent-device/src/main.ts')
const TEMPLATES = path.join(import.meta.dirname, '../resources/presentations')
const run = promisify(execFile)
/** Some that firms might have: with pictures, with a coloured ground, and with little room. */
const FOREIGN = ['Forestbird', 'Metropolis', 'Portfolio']
/** Of the sheets. */
const [WIDTH, HEIGHT, GAP, COLUMNS] = [480, 270, 8, 4]

/**
 * The first argument is the folder and the rest are names of templates. Without names, all our
 * looks are compared first and then the three foreign templates.
 */
const [folder = '', ...wanted] = process.argv.slice(2)
if (folder === '') throw new Error('Name a folder for the sheets')
await mkdir(folder, { recursive: true })
// sheetOf makes a Resvg, and the WebAssembly build of resvg can only do so once its module has
// been loaded.
await openInstalledResvg()
/**
 * Made once for all decks, so that the fonts are indexed a single time.
 */
const measure = createTextMeasure(createShaper(indexFonts()))

for (const name of wanted.length > 0 ? wanted : [...Object.keys(LOOKS), ...FOREIGN]) {
  // A name that is no look of ours is taken for a template of LibreOffice, which has to be
  // converted before it can be filled.
  const template = name in LOOKS ? await readFile(path.join(TEMPLATES, `${name}.pptx`)) : await readForeign(name)
  for (const [language, pages] of Object.entries({ en: ENGLISH, de: GERMAN, zh: CHINESE })) {
    const file = path.join(folder, `${name}-${language}.pptx`)
    await writeFile(file, await fill(template, pages, LOOKS[name]))
    // The two run one after the other: the array waits for our drawing before soffice is started
    // for theirs.
    const [ours, theirs] = [await drawOurs(file), await drawTheirs(file)]
    // Slides are paired by their index, so both drawings must have the same number of them. What
    // is printed counts from 1.
    const differing = ours.texts.flatMap((texts, index) => {
      const lines = texts.flatMap((text) => text.filter((_, line) => !isBrokenAlike(text, line, theirs.lines[index]!)))
      return lines.map((line) => `  slide ${index + 1}: ${line}`)
    })
    // Two levels are flattened, slides and texts, which leaves the lines. With 40 lines of which 2
    // differ, "38 of 40" is printed.
    const count = ours.texts.flat(2).length
    console.log(`${name} ${language}: ${count - differing.length} of ${count} lines are the same`)
    for (const line of differing) console.log(line)
    // What the check finds is only printed. It changes neither the sheet nor the exit code.
    for (const { page_id, message } of await checkSlides(await readFile(file), undefined, template)) {
      console.log(`  ${page_id}: ${message}`)
    }
    await writeFile(path.join(folder, `${name}-${language}.png`), await sheetOf(ours.pictures, theirs.pictures))
  }
}

/** Nobody else's layouts have the names of ours. */
async function fill(template: Uint8Array, pages: readonly Page[], look: Look | undefined): Promise<Uint8Array> {
  // A foreign template has no look, so its sample pictures are drawn in the plain one.
  const deck = openEditableDeck(template, { template, pictures: await drawSamplePictures(look ?? LOOKS.plain!) })
  // The pages that the template brings along go first, so that the deck holds just the filled
  // ones, in the order of the given pages.
  for (const { id } of deck.pages()) deck.remove(id)
  // Without a look the name of the layout is left out, and the deck gets the page without one.
  for (const { layout, ...page } of pages) deck.add({ ...page, ...(look && layout !== undefined && { layout }) })
  return deck.save()
}

/**
 * The command found by "which" may be a link, so it is resolved to the real program. From
 * /opt/libreoffice/program/soffice the two steps up lead to /opt/libreoffice, below which the
 * templates lie.
 */
async function readForeign(name: string): Promise<Uint8Array> {
  const { stdout } = await run('which', ['soffice'])
  const templates = path.join(await realpath(stdout.trim()), '../../share/template/common/presnt')
  // The converted template gets a folder of its own, apart from the decks and sheets.
  await convert(path.join(templates, `${name}.otp`), 'pptx', path.join(folder, 'templates'))
  return takeTemplate(await readFile(path.join(folder, 'templates', `${name}.pptx`)))
}

async function convert(file: string, format: string, output: string): Promise<void> {
  // With a profile of its own, soffice also converts while somebody has LibreOffice open. On a
  // shared profile it would hand the work to the running program. A file URL needs an absolute
  // path, hence the resolving.
  const profile = `-env:UserInstallation=file://${path.resolve(folder)}/profile`
  // soffice names the result after the input, with the ending of the new format. The callers build
  // the path of the result from that.
  await run('soffice', [profile, '--headless', '--convert-to', format, '--outdir', output, file])
}

/** Their lines may go on in the text beside ours, but not in the next line of ours. */
function isBrokenAlike(text: readonly string[], line: number, theirs: readonly string[]): boolean {
  const own = comparable(text[line]!)
  // Chinese may break after nearly every sign, so one sign is enough to tell where the next line
  // starts. Otherwise it is the first word.
  const next = comparable(/^\s*(\p{Script=Han}|\S+)/u.exec(text[line + 1] ?? '')?.[0] ?? '')
  const isIn = (words: string): boolean => theirs.some((other) => other.includes(words))
  return isIn(own) && (next === '' || !isIn(own + next))
}

/** They write bullets as part of the line. */
function comparable(line: string): string {
  // Blanks and invisible format signs, such as soft hyphens, go first. A blank before the bullet
  // would otherwise keep it from being found at the start.
  return line.replace(/[\s\p{Cf}]/gu, '').replace(/^[•–]/, '')
}

/** For each slide its texts, each with its lines. */
async function drawOurs(file: string): Promise<{ pictures: string[]; texts: string[][][] }> {
  // The deck is drawn twice: here as pictures, at 960 pixels and so twice their width in the
  // sheet, and then as SVG, from which the lines are read.
  const { pages } = await runDrawDeck(PROGRAM, { file, folder: path.join(folder, 'drawn'), width: 2 * WIDTH })
  const { slides } = await drawSlides(openDeck(await readFile(file)), measure)
  return { pictures: pages.map((page) => page.file), texts: slides.map(({ svg }) => textsIn(svg)) }
}

function textsIn(svg: string): string[][] {
  return [...everyElement(parseSvg(svg))]
    .filter(({ name }) => name === 'text')
    .map((text) => {
      // A child with dy moves down and so starts a line; one without it goes on in the last line,
      // as a change of style within a line does. The first child starts a line in either case.
      const lines: string[] = []
      for (const { attributes, children } of childrenOf(text)) {
        const words = children.filter((child) => typeof child === 'string').join('')
        if (attributes.dy === undefined && lines.length > 0) lines[lines.length - 1] += words
        else lines.push(words)
      }
      // Lines that are empty or hold only a bullet have nothing to compare.
      return lines.filter((line) => comparable(line) !== '')
    })
}

/** For each slide the lines that are on it, without their blanks. */
async function drawTheirs(file: string): Promise<{ pictures: string[]; lines: string[][] }> {
  const name = path.basename(file, '.pptx')
  const output = path.join(folder, 'theirs')
  await convert(file, 'pdf', output)
  const pdf = path.join(output, `${name}.pdf`)
  // pdftoppm adds the page number to the name, filled up with zeros to equal length, so sorting by
  // name gives the order of the slides.
  await run('pdftoppm', ['-r', '72', '-png', pdf, path.join(output, name)])
  // The folder gathers the pictures of all decks, so only those that begin with the name of this
  // one are taken.
  const pictures = (await readdir(output)).filter((one) => one.startsWith(`${name}-`) && one.endsWith('.png'))
  // The places of all words make a long text, which could exceed the default limit of execFile,
  // and the call would then fail.
  const { stdout } = await run('pdftotext', ['-bbox-layout', pdf, '-'], { maxBuffer: 1e8 })
  return {
    pictures: pictures.toSorted().map((picture) => path.join(output, picture)),
    lines: stdout
      .split('<page ')
      .slice(1)
      .map((page) => [...page.matchAll(/<line [^>]*>(.*?)<\/line>/gs)].map(([, line]) => comparable(wordsIn(line!)))),
  }
}

function wordsIn(line: string): string {
  // The words are joined without blanks, since comparable would remove them anyway.
  const words = [...line.matchAll(/<word [^>]*>(.*?)<\/word>/gs)].map(([, word]) => word).join('')
  // All names are replaced in one pass, so an ampersand that comes out of it is not decoded a
  // second time with what follows.
  return words.replace(
    /&(\w+);/g,
    (_, name: string) => ({ amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" })[name] ?? '',
  )
}

async function sheetOf(ours: readonly string[], theirs: readonly string[]): Promise<Uint8Array> {
  // Ours and theirs take turns, so COLUMNS must be even, or a pair would be torn apart at the end
  // of a row. Four columns hold two pairs.
  const pictures = ours.flatMap((picture, index) => [picture, theirs[index]!])
  const images = await Promise.all(
    pictures.map(async (picture, index) => {
      // The picture with index 5 stands in column 1 of row 1, at x = 8 + 488 = 496 and y = 8 + 278
      // = 286.
      const [column, row] = [index % COLUMNS, Math.floor(index / COLUMNS)]
      // The pictures are put into the SVG itself, as the WebAssembly build can't open files by
      // their path.
      const href = `data:image/png;base64,${(await readFile(picture)).toString('base64')}`
      const place = `x="${GAP + column * (WIDTH + GAP)}" y="${GAP + row * (HEIGHT + GAP)}"`
      return `<image ${place} width="${WIDTH}" height="${HEIGHT}" href="${href}"/>`
    }),
  )
  const width = GAP + COLUMNS * (WIDTH + GAP)
  // Ten slides make 20 pictures in 5 rows, and so a height of 8 + 5 * 278 = 1398.
  const height = GAP + Math.ceil(pictures.length / COLUMNS) * (HEIGHT + GAP)
  const ground = `<rect width="${width}" height="${height}" fill="#888"/>`
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}">${ground}${images.join('')}</svg>`
  return new Resvg(svg).render().asPng()
}
