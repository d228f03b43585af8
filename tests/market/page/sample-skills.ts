/*
 * Plays a device's own skills and a small published catalogue, both steered by one state word.
 * playSkills copies the sample skills into a map that installing, removing and importing then
 * change, so later listings show what was pressed. Both markets share the same inspection, which
 * adds files to the skill it is given. Some states fail or wait on purpose, and others add ports
 * for uploads, the account's library or installation by a service.
 */
import type { SkillArchiveUploadPort, SkillLibraryPort } from '../../../renderer/features/market/owner/market-ports.ts'
import type { SkillMarketRuntime } from '../../../renderer/features/market/owner/market-runtime.ts'
import type { SkillImportClient } from '../../../renderer/features/market/service/skill-import-client.ts'
import {
  ARCHIVE,
  importOperation,
  TARGET,
  uploadOperation,
} from '../../../renderer/features/market/skills/skill-imports.fixture.ts'
import { localSkill, publicSkill } from '../../../renderer/features/market/skills/skills.fixture.ts'
import type { SkillMarketDetail, SkillMarketFile, SkillMarketItem } from '../../../renderer/features/plugins/index.ts'
import { playMarket } from './play-market.ts'

/**
 * The text starts right after the backtick, so that the front matter opens on the first line of
 * SKILL.md.
 */
const INSTRUCTIONS = `---
name: compare-quotes
description: Lines up quotes from tradespeople and says which one is the best value
---

# Comparing quotes

Read every quote to the end before you compare a single price.

1. Write down what each quote includes, position by position.
2. Add what one leaves out at the price that another names for it.
3. Run scripts/totals.py with the table. It finds sums that don’t add up.

Say first which quote is the best value, and in one sentence why.
`

const CATEGORIES = [
  { id: '1', slug: 'home', name: 'Home' },
  { id: '2', slug: 'money', name: 'Money' },
  { id: '3', slug: 'work', name: 'Work' },
]

/**
 * The number that ends a row is a position in CATEGORIES, not a category id: 1 in 'read-contract'
 * means CATEGORIES[1], which is Money with the id '2'.
 */
const PUBLISHED = [
  [
    'compare-quotes',
    'Compare quotes',
    'Lines up quotes position by position, and says which one is the best value.',
    0,
  ],
  [
    'read-contract',
    'Read a contract',
    'Says what you agree to, by when you can leave, and what is unusual about it.',
    1,
  ],
  ['minutes', 'Minutes from notes', 'Turns what you wrote down into decisions, tasks and open questions.', 2],
  ['check-table', 'Check a table', 'Finds sums that don’t add up, and rows that stand there twice.', 2],
] as const

const published = PUBLISHED.map(([name, displayName, description, category]) => {
  const { slug, name: called } = CATEGORIES[category]!
  const raw = { category: { slug, name: called }, id: TARGET.marketSkillId, current_version_id: TARGET.marketVersionId }
  const isFirst = name === 'compare-quotes'
  // Only 'compare-quotes' carries the ids of TARGET. The others still need `raw.category`, because
  // browsing filters by its slug.
  const identifier = isFirst ? { identifier: TARGET.marketSkillId, raw } : { raw: { category: raw.category } }
  return publicSkill(name, { displayName, description, category: called, ...identifier })
})

/**
 * The first skill takes its description from `published[0]`, so 'compare-quotes' must stay the
 * first row of PUBLISHED. Sharing the name and the text makes it the local copy of a published
 * skill.
 */
const mine = [
  localSkill('compare-quotes', { displayName: 'Compare quotes', description: published[0]!.description }),
  localSkill('house-style', {
    displayName: 'House style',
    description: 'How letters of the studio begin and end, and which words they avoid.',
    tags: ['letters'],
  }),
  localSkill('old-prices', { displayName: 'Old prices', description: 'Prices for prints until 2024.', enabled: false }),
  localSkill('seed-labels', { displayName: 'Seed labels', description: '', installed: false }),
]

/** Plays the skills of this device, and those that are published. */
export function playSkills(state: string): SkillMarketRuntime {
  // A new map for each call, so changes last as long as this runtime and don't reach the next one.
  // The list follows insertion order, and setting a name again keeps its place.
  const here = new Map((state === 'empty' ? [] : mine).map((skill) => [skill.name, skill]))
  const keep = (name: string, installed: boolean) => {
    // `installed` comes last and wins over the stored value. For a name that isn't in the map,
    // undefined is spread, which adds nothing, so the skill gets the fixture's defaults and not
    // the published texts.
    const skill = localSkill(name, { ...here.get(name), installed })
    here.set(name, skill)
    return skill
  }
  const imported = (name: string) => {
    // The name must already be in the map, so callers run `keep` first. Otherwise reading
    // `displayName` throws.
    return { imported: true, name, displayName: here.get(name)!.displayName, sourceArchive: '' } as const
  }

  async function inspect(skill: SkillMarketItem): Promise<SkillMarketDetail> {
    if (state === 'opening') return never()
    if (state === 'broken') throw new Error('The agent isn’t there.')
    const skillLibrary = state === 'account' ? { ...ACCOUNT_SKILL } : undefined
    // Extends `raw` without changing the skill that was passed in. Outside 'account' the key
    // `skillLibrary` is there but undefined.
    return { ...skill, files: filesIn(state), raw: { ...(skill.raw as object), skillLibrary } }
  }

  return playMarket({
    localMarket: {
      async listInstalled() {
        if (state === 'loading') return never()
        if (state === 'unreadable') throw new Error('The agent isn’t there.')
        return { items: [...here.values()] }
      },
      inspect,
      install: async ({ name }) => keep(name, true),
      // Uninstalling keeps the entry and marks it as not installed, so it stays in the list.
      // `deleteLocal` takes it out and answers whether it was there.
      uninstall: async ({ name }) => keep(name, false),
      deleteLocal: async ({ name }) => here.delete(name),
      async importArchive() {
        const details = { reason: 'no_instructions' }
        // Thrown before `keep` runs, so a refused archive leaves the list as it was. The reason
        // travels in `details` on the error, apart from its message.
        if (state === 'refused') throw Object.assign(new Error('A skill needs a file SKILL.md'), { details })
        // An imported archive joins the list but isn't installed yet; `install` with the same name
        // turns that on.
        keep('price-list', false)
        return imported('price-list')
      },
    },
    publicMarket: {
      listCategories: async () => CATEGORIES,
      // An omitted keyword becomes the empty string, which every name includes, so it filters
      // nothing. The search ignores case and looks at the display name only: 'TABLE' with the
      // category 'work' leaves just 'Check a table'. The category is a slug, not an id.
      async browse({ category, keyword = '' }) {
        if (state === 'offline') throw new Error('The service doesn’t answer.')
        const isWanted = ({ displayName, raw }: SkillMarketItem) =>
          displayName.toLowerCase().includes(keyword.toLowerCase()) &&
          (!category || (raw as { category: { slug: string } }).category.slug === category)
        return published.filter(isWanted)
      },
      inspect,
      recordView: async () => {},
      // Unlike an imported archive, a published skill is installed at once. `keep` has to come
      // before `imported`, which reads the entry back from the map.
      async install({ skill: { name } }) {
        keep(name, true)
        return imported(name)
      },
    },
    archive: { pick: async () => ({ canceled: false, filePath: '/home/mara/Downloads/price-list.zip' }) },
    ...(state === 'upload' && { archiveUpload: playUploads() }),
    ...(state === 'account' && { skillLibrary: ACCOUNT_LIBRARY, skillAgentAccess: AGENT_ACCESS }),
    ...(state === 'service' && { skillInstallation: playInstallation(), skillAgentAccess: AGENT_ACCESS }),
  })
}

const ACCOUNT_SKILL = { skillId: 'quotes', skillVersionId: '1', pointerVersion: '1', installed: true, enabled: true }
const ACCOUNT_LIBRARY: Partial<SkillLibraryPort> = {
  list: async () => [ACCOUNT_SKILL],
  setAvailability: async () => {},
}
const AGENT_ACCESS = { read: async () => false, enable: async () => {}, disable: async () => {} }

function filesIn(state: string): SkillMarketFile[] {
  // `size` is the length of the string in UTF-16 units, not a count of bytes on a disk.
  const file = (path: string, content: string, isBinary = false) => {
    return { path, content, isBinary, size: content.length, truncated: false }
  }
  // 'long' repeats the whole text 20,000 times, front matter included, which makes several million
  // characters to show.
  const instructions = state === 'long' ? `${INSTRUCTIONS}\n`.repeat(20_000) : INSTRUCTIONS
  return [
    file('SKILL.md', instructions),
    file('assets/mark.png', '', true),
    file('references/terms.md', '# Terms\n\nAsk for a guarantee in writing.\n'),
    file('scripts/totals.py', '[script; text/x-python; content requires an authorized capability]'),
  ]
}

/**
 * The three recent uploads cover one that is done, one in conflict and one under way. Neither
 * `upload` nor `resume` adds to them, so `observe` doesn't find a command that was started on the
 * page.
 */
function playUploads(): SkillArchiveUploadPort {
  const recent = [uploadOperation('1', 'completed'), uploadOperation('2', 'conflict'), uploadOperation('3', 'accepted')]
  return {
    pick: async () => ARCHIVE,
    release() {},
    upload: async (_, commandId) => uploadOperation(commandId, 'accepted'),
    observe: async (commandId) => recent.find((operation) => operation.commandId === commandId),
    resume: async (commandId) => uploadOperation(commandId, 'completed'),
    // Gives the same operations and the same cursor on each call, so asking for the next page
    // repeats this one.
    list: async () => ({ operations: recent, cursor: 'next' }),
    newCommandId: () => crypto.randomUUID(),
  }
}

/**
 * Each import is reported as completed at once, whatever its command id. Nothing is remembered, so
 * there is nothing to recover.
 */
function playInstallation(): SkillImportClient {
  return {
    import: async ({ commandId }) => importOperation(commandId, 'completed'),
    observe: async (commandId) => importOperation(commandId, 'completed'),
    resume: async (commandId) => importOperation(commandId, 'completed'),
    recover: async () => undefined,
    readInstalled: async () => undefined,
    newCommandId: () => crypto.randomUUID(),
  }
}

function never(): Promise<never> {
  return new Promise(() => {})
}
