/*
 * Decodes catalogue answers with schemas that are built for the product and surface that asked.
 * The reply is unwrapped first, and its data then goes to the decoder for an entry or a page. A
 * page applies the entry schema to its items, so one entry that breaks a rule refuses the whole
 * page.
 */
import * as v from 'valibot'
import { checkRecord, count, isDistinct, isHttpsUrl, list, orNull, sha256, slug, text, uuid } from './record-rules.ts'

/**
 * What the extension market's service answers. Fields that nobody here knows are dropped; the first known one that
 * breaks its rule refuses the whole answer.
 */

/** The service has applications for more than this one product. */
export type ExtensionMarketProduct = 'quillstead' | 'kibu'
export type ExtensionMarketSurface = 'desktop' | 'web' | 'mobile'

/**
 * A group under which entries are listed, tied to them by category_slug. In a catalogue operation
 * this is the scene, while category there means the kind of entry.
 */
export type ExtensionCategory = v.InferOutput<typeof category>
export type ExtensionCataloguePage = v.InferOutput<ReturnType<typeof cataloguePage>>
export type ExtensionCatalogueEntry = v.InferOutput<ReturnType<typeof catalogueEntry>>
export type ExtensionKind = ExtensionCatalogueEntry['kind']

export function decodeMarketReplyData(reply: unknown): unknown {
  // Only the envelope is checked. The data stays unknown, so the caller must hand it to one of the
  // other decoders before reading it.
  return checkRecord(v.object({ status: v.literal(200), data: v.unknown() }), reply).data
}

/** An entry is for one product, and for the surfaces that it names. */
export function decodeExtensionCatalogueEntry(
  value: unknown,
  product: ExtensionMarketProduct,
  surface: ExtensionMarketSurface,
): ExtensionCatalogueEntry {
  return checkRecord(catalogueEntry(product, surface), value)
}

export function decodeExtensionCataloguePage(
  value: unknown,
  product: ExtensionMarketProduct,
  surface: ExtensionMarketSurface,
): ExtensionCataloguePage {
  return checkRecord(cataloguePage(product, surface), value)
}

const surfaceName = v.picklist(['desktop', 'web', 'mobile'])

const category = v.object({ slug, name: text(60), description: text(240) })

/**
 * A function and not a constant, as product and surface are part of the rules. Two rules compare
 * fields: the device may lag behind the account but not lead it, so revision 2 with
 * runtime_revision 1 passes and with 3 fails; and an installed entry needs a release and a
 * revision above 0. An entry that is not installed may have revision 0 and no release.
 */
const catalogueEntry = (product: ExtensionMarketProduct, surface: ExtensionMarketSurface) =>
  v.object({
    id: uuid,
    slug: text(120),
    kind: v.picklist(['plugin', 'skill', 'mcp']),
    name: text(120),
    description: text(4000),
    publisher: text(120),
    category_slug: v.exactOptional(slug),
    icon_url: v.pipe(
      text(2048),
      v.check((url) => url === '' || isHttpsUrl(url)),
    ),
    product: v.literal(product),
    surfaces: v.pipe(
      list(3, surfaceName),
      v.check((surfaces) => isDistinct(surfaces) && surfaces.includes(surface)),
    ),
    available: v.boolean(),
    release: v.object({
      id: uuid,
      version: text(120),
      source_digest: sha256,
      component_id: orNull(text(128)),
      native_execution_profile: orNull(v.picklist(['mcp_stdio', 'cli', 'embedded_runtime'])),
      skill_version_id: v.nullable(uuid),
      market_skill_id: v.nullable(uuid),
    }),
    installation: v.pipe(
      v.object({
        installed: v.boolean(),
        revision: count,
        runtime_revision: count,
        release_id: v.nullable(uuid),
      }),
      v.check(({ revision, runtime_revision }) => runtime_revision <= revision),
      v.check(({ installed, revision, release_id }) => !installed || (release_id !== null && revision > 0)),
    ),
  })

/**
 * The 50 goes with PAGE_SIZE in the request builders, so change both together. Missing or null
 * categories become an empty list. The total is not compared with the number of items, which are
 * one page of it.
 */
const cataloguePage = (product: ExtensionMarketProduct, surface: ExtensionMarketSurface) =>
  v.object({
    items: v.pipe(
      list(50, catalogueEntry(product, surface)),
      v.check((items) => isDistinct(items, ({ id }) => id)),
    ),
    total: count,
    categories: v.pipe(
      v.nullish(list(100, category), []),
      v.check((categories) => isDistinct(categories, (one) => one.slug)),
    ),
  })
