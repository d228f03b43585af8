/*
 * Lets the user browse, inspect and install the skills that the cloud service publishes. Each call
 * to the service, the download or the import goes through `step`, which first checks that the user
 * is still there. Installing runs in a fixed order: details if needed, package record, download,
 * import, and last the usage event. Items come from `publicSkillItem`, and the helpers at the end
 * read the listing and its id back out of them.
 */
import { isJsonObject } from '@quillstead/types/json-object'
import type { ImportedSkill, RuntimeSkillCatalog, SkillMarketDetail, SkillMarketItem } from '../../plugins/index.ts'
import {
  PUBLIC_ID,
  publicSkillCategory,
  publicSkillFiles,
  publicSkillItem,
  publicSkillName,
  publicSkillRuntimeName,
  publicSkillTags,
} from './public-skill-item.ts'
import type { downloadSkillArchive } from './skill-archives.ts'
import type {
  PublicSkillCategory,
  PublicSkillQuery,
  SkillListing,
  SkillMarketPublicApi,
  SkillPackageRecord,
  SkillUsageEvent,
} from './skill-market-api.ts'

/** The skills that the cloud service publishes. */
export interface PublicSkillMarket {
  listCategories(): Promise<readonly PublicSkillCategory[]>
  browse(query: PublicSkillQuery): Promise<readonly SkillMarketItem[]>
  inspect(skill: SkillMarketItem): Promise<SkillMarketDetail>
  recordView(skill: SkillMarketItem): Promise<void>
  install(request: { readonly skill: SkillMarketItem }): Promise<ImportedSkill>
}

export interface PublicSkillMarketDependencies {
  api: Pick<SkillMarketPublicApi, 'listCategories' | 'listSkills' | 'getSkill' | 'getPackage' | 'recordEvent'>
  download: typeof downloadSkillArchive
  importArchive: RuntimeSkillCatalog['importRuntimeSkillArchive']
}

/** Installs published skills on this device. `assertOwner` fails once the user has left, and so does the next step. */
export function createPublicSkillMarket(
  assertOwner: () => void,
  { api, download, importArchive }: PublicSkillMarketDependencies,
): PublicSkillMarket {
  // The check comes before the act alone. What is already running isn't broken off, and its result
  // is dropped only if another step follows.
  async function step<Answer>(act: () => Promise<Answer>): Promise<Answer> {
    assertOwner()
    return act()
  }

  /** What the service counts fails nothing that the user does. */
  async function record(event: Pick<SkillUsageEvent, 'skill_id' | 'event_type' | 'success' | 'properties'>) {
    // Stands outside the `catch` below: a failed count is swallowed, but a user who has left still
    // makes this reject.
    assertOwner()
    const occasion = { event_id: crypto.randomUUID(), occurred_at: new Date().toISOString() } as const
    await api.recordEvent({ ...occasion, skill_scope: 'public', ...event }).catch(() => {})
  }

  return {
    listCategories: () => step(() => api.listCategories()),

    browse: async (query) => (await step(() => api.listSkills(query))).map(publicSkillItem),

    async inspect(skill) {
      // Asks for the listing anew instead of using `raw`, since the one in the item may hold less,
      // such as no files to preview.
      const detail = await step(() => api.getSkill(listingIdOf(skill)))
      const { displayName, description, source, sourceType } = publicSkillItem(detail)
      return {
        name: publicSkillName(detail),
        displayName,
        description,
        source,
        sourceType,
        category: publicSkillCategory(detail),
        tags: publicSkillTags(detail),
        identifier: detail.id,
        files: publicSkillFiles(detail),
        raw: detail,
      }
    },

    recordView: (skill) => record({ skill_id: listingIdOf(skill), event_type: 'view' }),

    async install({ skill }) {
      const listing = listingIn(skill)
      const skillId = listing?.id ?? listingIdOf(skill)
      // The listing that came with the item will do if it has a runtime name; otherwise a request
      // fetches one. From it come the suggested name and the publisher.
      const detail = listing && publicSkillRuntimeName(listing) ? listing : await step(() => api.getSkill(skillId))
      const suggestedName = publicSkillRuntimeName(detail)
      const found = await step(() => api.getPackage(skillId))
      const { package_url: url, filename, version_id: versionId, version } = found
      // `||` lets an empty digest give way to the other field. The same value goes to the download
      // and to the import.
      const sha256 = found.sha256 || found.content_hash
      const archive = await step(() => download({ url, filename, sha256, maxBytes: maxBytesOf(found) }))
      // `sourceRef` ties the installation to listing and version, as in
      // 'quillstead-marketplace:l1:v1'. Without a version it ends with the colon.
      const imported: ImportedSkill = await step(() =>
        importArchive({
          archivePath: archive.filePath,
          source: 'marketplace',
          sourceRef: `quillstead-marketplace:${skillId}:${versionId ?? ''}`,
          publisherRef: publisherOf(detail),
          ...(suggestedName && { suggestedName }),
          ...(sha256 && { expectedArchiveSha256: sha256 }),
        }),
      )
      const properties = { version_id: versionId, version, imported_name: imported.name }
      await record({ skill_id: skillId, event_type: 'install', success: true, properties })
      return imported
    },
  }
}

const MIN_DOWNLOAD_LIMIT = 1024 * 1024

/** Undefined leaves it to the shell. */
function maxBytesOf({ size_bytes: size }: SkillPackageRecord): number | undefined {
  // 1024 bytes of leeway over the stated size, but no less than the minimum, which therefore
  // decides up to 1,047,552 bytes.
  return size ? Math.max(size + 1024, MIN_DOWNLOAD_LIMIT) : undefined
}

/**
 * An item without an identifier still has its id: 'public:l1' gives 'l1', and an id without the
 * prefix is used as it is.
 */
function listingIdOf({ identifier, id }: SkillMarketItem): string {
  return identifier || (id.startsWith(PUBLIC_ID) ? id.slice(PUBLIC_ID.length) : id)
}

/**
 * `raw` can be anything, so it counts as a listing only with a text id and a display name.
 * Otherwise the caller falls back on the item's own id.
 */
function listingIn({ raw }: SkillMarketItem): SkillListing | undefined {
  return isJsonObject(raw) && typeof raw.id === 'string' && raw.display_name ? (raw as SkillListing) : undefined
}

function publisherOf({ created_by: publisher }: SkillListing): string {
  return publisher ? String(publisher) : 'quillstead-marketplace'
}
