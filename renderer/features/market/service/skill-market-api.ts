import { isJsonObject, type JsonObject } from '@quillstead/types/json-object'
import * as v from 'valibot'
import { BaseApiService } from '../../../shell/http/api-service.ts'
import { checkRecord, orAbsent } from './record-rules.ts'

/** The skills that the cloud service publishes, and what it hears of their use. */
export class SkillMarketPublicApi extends BaseApiService {
  constructor(client?: ConstructorParameters<typeof BaseApiService>[1]) {
    super('/v1/skill-market', client)
  }

  async listCategories(): Promise<readonly PublicSkillCategory[]> {
    return checkRecord(Categories, dataOf(await this.client.get(this.buildPath('/categories'))), REFUSAL)
  }

  async listSkills(query: PublicSkillQuery): Promise<readonly SkillListing[]> {
    return checkRecord(Listings, dataOf(await this.getPaginatedList(this.buildPath('/skills'), query)), REFUSAL)
  }

  async getSkill(id: string): Promise<SkillListing> {
    return checkRecord(Listing, dataOf(await this.client.get(this.#skillPath(id))), REFUSAL)
  }

  async getPackage(id: string): Promise<SkillPackageRecord> {
    return checkRecord(Package, dataOf(await this.client.get(`${this.#skillPath(id)}/package`)), REFUSAL)
  }

  async recordEvent(event: SkillUsageEvent): Promise<unknown> {
    return dataOf(await this.client.post(this.buildPath('/events'), event))
  }

  #skillPath(id: string): string {
    return this.buildPath(`/skills/${encodeURIComponent(id)}`)
  }
}

export type PublicSkillCategory = v.InferOutput<typeof Category>

export interface PublicSkillQuery {
  /** The slug of one. */
  readonly category?: string
  readonly keyword?: string
  readonly limit?: number
}

/** A published skill. What is in it besides depends on the service, and is tested by whoever shows it. */
export type SkillListing = JsonObject & { readonly id: string }

/** Where the archive of a skill's current version is, and by what it is known again. */
export type SkillPackageRecord = v.InferOutput<typeof Package>

export interface SkillUsageEvent {
  readonly event_id: string
  readonly skill_scope: 'public'
  readonly skill_id: string
  readonly event_type: 'view' | 'install'
  readonly occurred_at: string
  readonly success?: boolean
  readonly properties?: object
}

/** What a reply of the service is about. */
export function dataOf(reply: unknown): unknown {
  return isJsonObject(reply) ? reply.data : undefined
}

const REFUSAL = 'Invalid skill market response'
const Category = v.object({ id: v.string(), slug: v.string(), name: v.string() })
const Categories = v.array(Category)
const Listing = v.custom<SkillListing>((value) => isJsonObject(value) && typeof value.id === 'string')
const Listings = v.array(Listing)
const optionalText = orAbsent(v.string())
const Package = v.object({
  package_url: v.string(),
  filename: optionalText,
  sha256: optionalText,
  /** The digest by its older name. */
  content_hash: optionalText,
  size_bytes: orAbsent(v.number()),
  version_id: optionalText,
  version: optionalText,
})
