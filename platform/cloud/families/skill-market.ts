/*
 * Serves a market of skills from a folder: `catalogue.json` describes them, and each skill's files
 * lie beside it. Requests read the catalogue anew, pick skills from it and turn them into listings
 * in the language of the request. Details and packages share `filesOf`, which puts generated front
 * matter before the skill's instructions, so that the preview shows what the archive holds. A
 * package is fetched in two steps: one route gives address, size and digest, the other sends the
 * bytes.
 */
import { createHash } from 'node:crypto'
import { readdir, readFile } from 'node:fs/promises'
import path from 'node:path'
import { Type } from '@fastify/type-provider-typebox'
import { type CloudApp, OPEN } from '../app.ts'
import { CLOUD_ORIGIN } from '../origin.ts'
import { accepted, languageOf, Refusal } from '../reply.ts'
import type { Language, Text } from '../texts.ts'

/** The skills that ship with the application, as a small market. Without their folder it is empty. */
export function serveSkillMarket(app: CloudApp, skillsRoot: string | undefined): void {
  // Nothing is cached, so a changed catalogue shows with the next request.
  async function readCatalogue(): Promise<Catalogue> {
    if (!skillsRoot) return { categories: [], skills: [] }
    return JSON.parse(await readFile(path.join(skillsRoot, 'catalogue.json'), 'utf8')) as Catalogue
  }

  async function find(slug: string): Promise<PublishedSkill> {
    const skill = (await readCatalogue()).skills.find((one) => one.slug === slug)
    if (!skill) throw new Refusal('not_found')
    return skill
  }

  async function filesOf(skill: PublishedSkill, language: Language): Promise<Map<string, Uint8Array<ArrayBuffer>>> {
    // `skillsRoot` is surely set here: skills come from `find`, which throws `not_found` when
    // there is no folder, as the catalogue is then empty.
    const files = await readFiles(path.join(skillsRoot!, skill.slug))
    // Each skill's folder has to hold a `SKILL.md`. The front matter goes before its text in
    // memory; the file on disk stays as it is.
    const instructions = frontMatterOf(skill, language) + Buffer.from(files.get('SKILL.md')!).toString()
    return files.set('SKILL.md', new Uint8Array(Buffer.from(instructions)))
  }

  async function archiveOf(skill: PublishedSkill, language: Language): Promise<Buffer> {
    // It takes its time to load, and few ask for it.
    const { packSkill } = await import('@quillstead/skill-package/skill-archive')
    return Buffer.from(packSkill(await filesOf(skill, language)))
  }

  app.get('/api/v1/skill-market/categories', async (request) => {
    const language = languageOf(request)
    const { categories } = await readCatalogue()
    return accepted(categories.map(({ slug, name }) => ({ id: slug, slug, name: name[language] })))
  })

  app.get('/api/v1/skill-market/skills', { schema: { querystring: Query } }, async (request) => {
    const { category, keyword = '', limit } = request.query
    const { skills, categories } = await readCatalogue()
    const found = skills.filter((skill) => (!category || skill.category === category) && isAbout(skill, keyword))
    // Without a `limit`, `slice` runs to the end and all that was found is listed.
    return accepted(found.slice(0, limit).map((skill) => listingOf(skill, categories, languageOf(request))))
  })

  app.get('/api/v1/skill-market/skills/:slug', { schema: { params: Slug } }, async (request) => {
    const language = languageOf(request)
    const skill = await find(request.params.slug)
    const listing = listingOf(skill, (await readCatalogue()).categories, language)
    const files = [...(await filesOf(skill, language))].map(([name, bytes]) => ({
      path: name,
      content: Buffer.from(bytes).toString(),
      truncated: false,
      is_binary: false,
      size: bytes.length,
    }))
    return accepted({ ...listing, current_version: { ...listing.current_version, preview_files: files } })
  })

  // Packs the archive just to tell its size and digest. The download route packs it once more, so
  // the same files must give the same bytes in both runs, or the digest won't fit.
  app.get('/api/v1/skill-market/skills/:slug/package', { schema: { params: Slug } }, async (request) => {
    const language = languageOf(request)
    const skill = await find(request.params.slug)
    const archive = await archiveOf(skill, language)
    return accepted({
      package_url: `${CLOUD_ORIGIN}/api/v1/skill-market/packages/${language}/${skill.slug}.zip`,
      filename: `${skill.slug}.zip`,
      sha256: createHash('sha256').update(archive).digest('hex'),
      size_bytes: archive.length,
      version_id: versionIdOf(skill),
      version: skill.version,
    })
  })

  // The shell fetches it, which has no login.
  app.get(
    '/api/v1/skill-market/packages/:language/:slug.zip',
    { ...OPEN, schema: { params: Package } },
    async ({ params }, reply) =>
      reply.type('application/zip').send(await archiveOf(await find(params.slug), params.language)),
  )

  /** Nobody on this computer counts what people use. */
  app.post('/api/v1/skill-market/events', async () => accepted(null))
}

/** `catalogue.json`; the files of each skill lie in the folder of its slug. */
interface Catalogue {
  categories: readonly Category[]
  skills: readonly PublishedSkill[]
}

interface Category {
  slug: string
  name: Text
}

interface PublishedSkill {
  /** Also the name by which the agent knows it. */
  slug: string
  version: string
  category: string
  featured?: boolean
  title: Text
  description: Text
  whenToUse: Text
  tags: Record<Language, readonly string[]>
}

const Slug = Type.Object({ slug: Type.String() })
/**
 * The language is part of the address and not taken from the request's headers, so the download
 * has the same front matter as the archive whose digest was given out.
 */
const Package = Type.Object({
  slug: Type.String(),
  language: Type.Union([Type.Literal('en'), Type.Literal('zh')]),
})
const Query = Type.Object({
  category: Type.Optional(Type.String()),
  keyword: Type.Optional(Type.String()),
  limit: Type.Optional(Type.Integer({ minimum: 1 })),
})

function listingOf(skill: PublishedSkill, categories: readonly Category[], language: Language) {
  const { slug, version, featured = false, title, description, tags } = skill
  // A skill whose category isn't in the catalogue is still listed; its `category` is then
  // undefined and drops out of the JSON.
  const category = categories.find((one) => one.slug === skill.category)
  return {
    id: slug,
    slug,
    runtime_name: slug,
    display_name: title[language],
    description: description[language],
    tags: tags[language],
    featured,
    category: category && { slug: category.slug, name: category.name[language] },
    created_by: 'quillstead',
    current_version_id: versionIdOf(skill),
    current_version: { id: versionIdOf(skill), runtime_name: slug, version },
  }
}

/**
 * The slug 'notes' with version '1.2.0' gives 'notes-1.2.0'. A changed skill needs a new version
 * to get a new id.
 */
function versionIdOf({ slug, version }: PublishedSkill): string {
  return `${slug}-${version}`
}

/** People look for words of either language. */
function isAbout({ title, description, tags }: PublishedSkill, keyword: string): boolean {
  // Titles and descriptions hold one string per language, tags a list; `flat` brings both to plain
  // strings. The line breaks between them keep a word from matching across two texts.
  const words = [title, description, tags].flatMap(({ en, zh }) => [en, zh].flat())
  const said = words.join('\n').toLowerCase()
  // Each word must occur somewhere, in any order and also inside longer words: 'pdf mer' finds
  // 'Merge PDF files'. An empty keyword splits into one empty word, which every text includes, so
  // it finds all skills.
  return keyword
    .toLowerCase()
    .split(/\s+/)
    .every((word) => said.includes(word))
}

/** What the agent's device lists the skill by. JSON's texts are YAML's too. */
function frontMatterOf({ slug, title, description, whenToUse }: PublishedSkill, language: Language): string {
  const words = { name: slug, title: title[language], description: description[language] }
  // `JSON.stringify` quotes the text and escapes line breaks, so a colon or a quotation mark can't
  // break the front matter and each entry stays on one line.
  const lines = Object.entries({ ...words, when_to_use: whenToUse[language] }).map(
    ([name, text]) => `${name}: ${JSON.stringify(text)}\n`,
  )
  return `---\n${lines.join('')}---\n\n`
}

/**
 * Reads a folder with all its subfolders into memory, keyed by path within the skill.
 */
async function readFiles(folder: string): Promise<Map<string, Uint8Array<ArrayBuffer>>> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true })
  const files = entries.filter((entry) => entry.isFile()).map(({ parentPath, name }) => path.join(parentPath, name))
  return new Map(
    await Promise.all(
      files.map(async (file) => {
        // Archive paths use '/', so on Windows 'scripts\run.py' becomes 'scripts/run.py'. The
        // lookup of 'SKILL.md' relies on paths being relative to the folder.
        const inSkill = path.relative(folder, file).split(path.sep).join('/')
        return [inSkill, new Uint8Array(await readFile(file))] as const
      }),
    ),
  )
}
