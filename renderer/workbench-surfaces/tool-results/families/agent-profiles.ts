/*
 * Turns already parsed records about agent catalogs, drafts and draft tests into display blocks.
 * The builders spread the results of row, entry, document and text helpers into one flat array, so
 * the order of the spreads is the order on screen. A helper that has nothing to show adds nothing
 * to that array. Drafts go through draftContentBlocks, whether they were edited or just had a
 * skill installed, while catalog elements and objects in draft lists end up in catalogEntryItem.
 * The code keeps no state and leaves the records it reads unchanged.
 */
import { isJsonObject, type JsonObject } from '@quillstead/types/json-object'
import { listOrEmpty } from '@quillstead/types/untested-values'
import { translate } from '../../../shell/text/translate.ts'
import type { EntryListBlock, KeyValueRow, ToolResultBlock, ToolResultEntryItem } from '../types/blocks.ts'
import { entryItem, itemsOf } from '../values/entry-items.ts'
import { joinList, listedTexts } from '../values/formats.ts'
import { isEmptyRecord, listsIn, numberIn, presentIn, rawTextIn, recordIn, textIn } from '../values/members.ts'
import { firstScalarText, looseScalarText, recordOrEmpty } from '../values/readers.ts'
import {
  booleanTone,
  commonRow,
  entryBlocks,
  lifecycleTone,
  note,
  rowBlocks,
  textBlocks,
} from '../values/tones-and-rows.ts'
import { documentBlocks, namedRow, titleOf, wordLabel } from '../values/words.ts'

/** What an agent that designs other agents has to choose from. */
export function buildDesignContextBlocks(record: JsonObject): ToolResultBlock[] {
  // Without a kind, the first row is labelled as 'overview', and so is the list that
  // buildDesignCatalogBlocks makes from a filled `catalog`.
  const catalogKind = textIn(record, 'catalog_kind') || 'overview'
  const summary = recordOrEmpty(record.summary)
  const page = recordOrEmpty(record.page)
  const rules = recordOrEmpty(record.rules)
  // Categories at the top of the record win over those under `rules`, which are read only if the
  // first lookup gives null or undefined.
  const categories = presentIn(record, 'allowed_categories') ?? presentIn(rules, 'allowed_categories')
  const queries = recordIn(record, 'catalog_queries')
  // The closing note is put into an array of one so that `filter(Boolean)` can drop an empty text
  // before `note` makes a block of it.
  return [
    ...rowBlocks(
      namedRow('catalog_kind', wordLabel('catalogs', catalogKind)),
      namedRow('toolset_count', numberIn(summary, 'toolset_count')),
      namedRow('skill_hint_count', numberIn(summary, 'installed_skill_hint_count')),
      namedRow('skill_category_count', numberIn(summary, 'skill_category_count')),
      namedRow('template_count', numberIn(summary, 'architecture_template_count')),
      namedRow('avatar_count', numberIn(summary, 'avatar_asset_count')),
      commonRow('query', 'query', textIn(page, 'query')),
      namedRow('returned', numberIn(page, 'returned')),
      namedRow('total_available', numberIn(page, 'total_available')),
      namedRow('truncated', page.truncated, booleanTone(page.truncated)),
      namedRow('allowed_categories', joinList(categories)),
      namedRow('skill_source', textIn(rules, 'skill_catalog_source')),
    ),
    ...entryBlocks(titleOf('designCatalogs'), catalogSectionEntries(queries)),
    ...buildDesignCatalogBlocks(catalogKind, record),
    ...entryBlocks(titleOf('designRules'), entryItemsFromList(rules.instructions, 'rule')),
    ...[textIn(record, 'note')].filter(Boolean).map(note),
  ]
}

/**
 * Handles two shapes of answer. A filled `catalog` becomes exactly one list titled by catalogKind,
 * and the named lists are then not read. With an absent or empty `catalog`, catalogKind plays no
 * part and up to five sections come from the named lists.
 */
export function buildDesignCatalogBlocks(catalogKind: string, record: JsonObject): EntryListBlock[] {
  const catalog = listOrEmpty(record.catalog)
  if (catalog.length > 0) {
    // The count may be larger than the list: with a `total_matched` of 120 and 20 elements on this
    // page, it says 120. A reported 0 is kept too, because `??` replaces only null and undefined.
    // The fallback counts raw elements, including those that catalogEntryItem drops for want of a
    // title.
    const count = numberIn(recordOrEmpty(record.page), 'total_matched') ?? catalog.length
    const items = itemsOf(catalog, catalogEntryItem)
    return [{ kind: 'entryList', title: wordLabel('catalogs', catalogKind), count, items }]
  }
  // `system_toolsets` takes the other route, through entryItemsFromList, so that plain names there
  // get keys made from their text instead of their position.
  const listUnder = (name: string): ToolResultEntryItem[] => itemsOf(listsIn(record, name), catalogEntryItem)
  return [
    ...entryBlocks(titleOf('toolsets'), entryItemsFromList(listsIn(record, 'system_toolsets'), 'toolset')),
    ...entryBlocks(titleOf('skillCategories'), listUnder('allowed_skill_categories')),
    ...entryBlocks(titleOf('installedSkills'), listUnder('installed_skills_summary')),
    ...entryBlocks(titleOf('architectureTemplates'), listUnder('architecture_templates')),
    ...entryBlocks(titleOf('avatars'), listUnder('avatar_assets')),
  ]
}

/** The draft of an agent, with all that it is to know. */
export function buildAgentProfileDraftBlocks(eventName: string, record: JsonObject): ToolResultBlock[] {
  const draft = recordOrEmpty(record.draft)
  // Without a draft there is nothing to describe, so not even the event row appears.
  if (isEmptyRecord(draft)) return []
  // The operation of the record comes before the one kept in the draft.
  const operation = firstScalarText(record.operation, draft.operation)
  return [...rowBlocks(...draftRows(eventName, record, draft, operation)), ...draftContentBlocks(draft)]
}

/**
 * Rows tell where the skill went, and the content of the draft follows. Unlike in
 * buildAgentProfileDraftBlocks, a missing draft does not empty the result: the rows stay and only
 * the content falls away.
 */
export function buildDraftSkillInstalledBlocks(record: JsonObject): ToolResultBlock[] {
  return [
    ...rowBlocks(
      namedRow('skill', textIn(record, 'skill_name', 'name')),
      namedRow('draft_id', textIn(record, 'draft_id')),
      namedRow('runtime_profile', textIn(record, 'runtime_profile_id')),
      namedRow('target_home', textIn(record, 'target_runtime_home')),
      namedRow('target_skill_dir', textIn(record, 'target_skill_dir')),
    ),
    ...draftContentBlocks(recordOrEmpty(record.draft)),
  ]
}

/** The user has to say which draft is meant. */
export function buildDraftResolutionBlocks(eventName: string, record: JsonObject): ToolResultBlock[] {
  // The status is read from the record itself here, whereas draftRows reads it from the nested
  // draft.
  return [
    ...rowBlocks(
      namedRow('event', wordLabel('profileEvents', eventName)),
      statusWordRow(record),
      namedRow('draft_id', textIn(record, 'draft_id')),
      namedRow('skill', textIn(record, 'skill_name')),
      namedRow('reference', textIn(record, 'reference', 'draft_reference')),
    ),
    ...textBlocks(rawTextIn(record, 'message', 'error', 'reason'), 'muted'),
  ]
}

/**
 * The reply is a document of its own, and what was expected of it stands muted below, so the two
 * can be compared.
 */
export function buildAgentProfileTestBlocks(record: JsonObject): ToolResultBlock[] {
  return [
    ...rowBlocks(
      statusWordRow(record),
      namedRow('draft_id', textIn(record, 'draft_id')),
      namedRow('runtime_profile', textIn(record, 'runtime_profile_id')),
    ),
    ...documentBlocks(titleOf('testReply'), rawTextIn(record, 'response', 'output', 'text', 'message')),
    ...textBlocks(rawTextIn(record, 'expectation'), 'muted'),
  ]
}

/**
 * Accepts a text or an object and answers undefined for anything else. The text ' web ' at index 0
 * gives the title 'web' and the key 'catalog-0', while a blank text gives no item.
 */
export function catalogEntryItem(element: unknown, index: number): ToolResultEntryItem | undefined {
  if (typeof element === 'string') {
    const title = element.trim()
    return title ? { key: `catalog-${index}`, title } : undefined
  }
  if (!isJsonObject(element)) return undefined
  const { enabled } = element
  const style = textIn(element, 'style')
  const seed = textIn(element, 'seed')
  // A style and a seed make a title only together: 'pixel' and '7' give 'pixel:7'. With just one
  // of them the address is tried, and an element without that is dropped.
  const title =
    textIn(element, 'name', 'title', 'slug', 'id') || (style && seed && `${style}:${seed}`) || textIn(element, 'url')
  if (!title) return undefined
  const tools = numberIn(element, 'tool_count')
  // Only a real boolean gives a state. Otherwise the text stays empty, so an entry that says
  // nothing about it is not shown as disabled.
  const state =
    typeof enabled === 'boolean' ? translate(`desktop.toolResults.items.${enabled ? 'enabled' : 'disabled'}`) : ''
  // The key prefers the id and the title prefers the name. The position serves as key where no
  // such member exists, as for an avatar known by style and seed alone. The state reaches the
  // subtitle only if category, type and style are all missing. Comparing the tool count with
  // undefined keeps a count of 0 visible.
  return entryItem({
    key: textIn(element, 'id', 'slug', 'name', 'identifier', 'url') || `catalog-${index}`,
    title,
    subtitle: textIn(element, 'category', 'type') || style || state,
    body: textIn(element, 'description', 'summary', 'capability_spec', 'url'),
    url: textIn(element, 'url'),
    meta: [
      tools === undefined ? '' : translate('desktop.toolResults.items.tools', { count: tools }),
      joinList(element.includes),
      joinList(element.tags),
      seed && translate('desktop.toolResults.items.seed', { seed }),
    ],
  })
}

/** Texts as they are, objects as entries of a catalog. */
export function entryItemsFromList(list: unknown, keyPrefix: string): ToolResultEntryItem[] {
  // An object takes its key from catalogEntryItem, so keyPrefix matters only for scalars. With the
  // prefix 'rule', a text is keyed by its own words and keeps that key when the list is reordered,
  // while a number at index 2 gets 'rule-2'.
  return itemsOf(list, (element, index) => {
    if (isJsonObject(element)) return catalogEntryItem(element, index)
    const title = looseScalarText(element)
    return title ? { key: `${keyPrefix}-${typeof element === 'string' ? title : index}`, title } : undefined
  })
}

/**
 * Mixes two levels: the draft's id is looked for in the record first and then in the draft, while
 * name, category, status and published profile come from the draft alone. Rows may be undefined,
 * and rowBlocks accepts them so.
 */
function draftRows(
  eventName: string,
  record: JsonObject,
  draft: JsonObject,
  operation: string,
): Array<KeyValueRow | undefined> {
  return [
    namedRow('event', wordLabel('profileEvents', eventName)),
    commonRow('operation', 'action', operation),
    namedRow('draft_id', textIn(record, 'draft_id') || textIn(draft, 'id', 'draft_id')),
    namedRow('name', textIn(draft, 'name', 'display_name')),
    commonRow('category', 'category', textIn(draft, 'category')),
    statusWordRow(draft),
    namedRow('published_profile', textIn(draft, 'published_agent_profile_id')),
  ]
}

function draftContentBlocks(draft: JsonObject): ToolResultBlock[] {
  const files = recordOrEmpty(draft.files)
  // Each title doubles as the key prefix of its list further down. `as const` keeps the pairs as
  // tuples; without it the title would lose its own type when it is taken apart.
  const lists = [
    [titleOf('tags'), draft.tags],
    [titleOf('recommendedToolsets'), listsIn(draft, 'recommended_toolsets')],
    [titleOf('recommendedSkills'), listsIn(draft, 'recommended_skills')],
    [titleOf('missingCapabilities'), listsIn(draft, 'missing_capabilities')],
  ] as const
  // Lists come before the planned skills, and the three files of the draft come last, under their
  // literal file names instead of translated titles.
  return [
    ...documentBlocks(titleOf('profileDescription'), textIn(draft, 'description', 'summary')),
    ...lists.flatMap(([title, list]) => entryBlocks(title, entryItemsFromList(list, title))),
    ...entryBlocks(titleOf('plannedSkills'), itemsOf(listsIn(draft, 'skill_creation_plans'), skillCreationPlanItem)),
    ...documentBlocks('SOUL.md', rawTextIn(files, 'soul_markdown')),
    ...documentBlocks('MEMORY.md', rawTextIn(files, 'memory_markdown')),
    ...documentBlocks('USER.md', rawTextIn(files, 'user_markdown')),
  ]
}

/**
 * A plan given as plain text is still shown, through catalogEntryItem, which drops whatever is
 * neither text nor object. A plan object needs a name or an id, and either one can serve as both
 * title and key.
 */
function skillCreationPlanItem(plan: unknown, index: number): ToolResultEntryItem | undefined {
  if (!isJsonObject(plan)) return catalogEntryItem(plan, index)
  const title = textIn(plan, 'name', 'id')
  return title
    ? entryItem({
        key: textIn(plan, 'id', 'name'),
        title,
        body: textIn(plan, 'description', 'capability_spec'),
        meta: listedTexts(listsIn(plan, 'required_tools'), 8),
      })
    : undefined
}

function catalogSectionEntries(queries: JsonObject): ToolResultEntryItem[] {
  // Returning an array of one or none maps and filters in a single pass: a query without scalar
  // text leaves no entry. The names of the members are unique within the object, so they can be
  // keys.
  return Object.entries(queries).flatMap(([key, query]) => {
    const body = firstScalarText(query)
    return body ? [{ key, title: wordLabel('catalogs', key), body }] : []
  })
}

function statusWordRow(record: JsonObject): KeyValueRow | undefined {
  // The same text feeds the value and the tone, so the colour cannot disagree with the word beside
  // it.
  const status = textIn(record, 'status')
  return commonRow('status', 'status', status, lifecycleTone(status))
}
