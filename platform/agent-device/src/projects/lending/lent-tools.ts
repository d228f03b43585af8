/*
 * Gives the agent two tools, to list and to read what members lend to its project. Both begin with
 * allLent, which asks the lenders for their catalogs and gives each thing a unique name; find then
 * splits a path into such a name and the rest below it. Contents are fetched piece by piece
 * through ask, which turns refusals into messages for the agent. Nothing is kept between calls, so
 * names and grants are looked up anew each time.
 */
import { create, type MessageInitShape } from '@bufbuild/protobuf'
import { DeviceResourceKind } from '@quillstead/agent-protocol/hosted_device_resource'
import {
  HostedDeviceResourceFailureCode as Failure,
  HostedDeviceResourcePeerRequestSchema,
  LentDirectoryEntryKind,
  type LentDeviceResource,
} from '@quillstead/agent-protocol/hosted_device_resource_transfer'
import { unlessAborted } from '@quillstead/desktop-host-storage/unless-aborted'
import { WORKSPACE_CHUNK_BYTES } from '@quillstead/types/shared-project-limits'
import { Type } from '@sinclair/typebox'
import type { KeptTexts } from '../../files/kept-texts.ts'
import { readText } from '../../tools/files/readable-text.ts'
import { partOf, tellPart } from '../../files/text-file.ts'
import { defineTool, type ToolCall, type ToolSource } from '../../tool-contract/tool.ts'
import { ToolFailure } from '../../tool-contract/tool-failure.ts'
import { HomeRefusal } from '../contract.ts'
import type { SharedProjects } from '../shared-projects.ts'
import type { Lender, Lenders } from './lenders.ts'

export interface LentToolDependencies {
  lenders: Pick<Lenders, 'of'>
  projects: Pick<SharedProjects, 'showing' | 'storeOf'>
  texts: KeptTexts
}

/** Something that a member lends, under a name that nothing else has at the moment. */
interface Lent {
  name: string
  isDirectory: boolean
  lender: Lender
  resource: LentDeviceResource
}

/**
 * The relative path is empty when the path names the lent thing itself, which is how a single file
 * is read.
 */
interface Place extends Lent {
  relativePath: string
}

interface ListedEntry {
  path: string
  kind: string
  /** The member's name, where it is told. */
  lent_by?: string
}

/** It comes from another computer in small pieces, and nobody should wait long for them. */
const MAX_FILE_BYTES = 8 * 1024 * 1024
const MAX_ENTRIES = 500
/**
 * Has to be no larger than the limit that the lender applies in lent-resources.ts. Otherwise a
 * full page from there would look like the last one here.
 */
const DIRECTORY_PAGE = 128
/** Their device may answer whatever it likes. */
const MAX_CATALOG_PAGES = 8

/** Lets the agent of a shared project read what members lend to it. There only while somebody does. */
export function createLentTools({ lenders, projects, texts }: LentToolDependencies): ToolSource {
  function lendersFor(conversationId: string): readonly Lender[] {
    const project = projects.showing(conversationId)
    return project ? lenders.of(project.id) : []
  }

  // Asks all lenders at once. Names are given only after sorting by grant id, so it doesn't matter
  // who answers first, and the same grants get the same names in the next call. When one ends, the
  // number behind another's name may change.
  async function allLent({ conversationId, signal }: ToolCall): Promise<Lent[]> {
    const found = await Promise.all(
      lendersFor(conversationId).map(async (lender) => {
        // Whoever goes away meanwhile takes nothing but their own along.
        const resources = await unlessAborted(signal, catalogOf(lender)).catch((error: unknown) => {
          // Only a refusal counts as having nothing to lend. An abort or any other error ends the
          // whole call.
          if (error instanceof HomeRefusal) return []
          throw error
        })
        return resources.map((resource) => ({ lender, resource }))
      }),
    )
    const taken = new Set<string>()
    return found
      .flat()
      .sort((one, other) => (grantOf(one.resource) < grantOf(other.resource) ? -1 : 1))
      .map(({ lender, resource }) => {
        const name = nameApart(resource.displayName, taken)
        taken.add(name)
        const isDirectory = resource.facts?.resource?.kind === DeviceResourceKind.DIRECTORY
        return { name, isDirectory, lender, resource }
      })
  }

  /** Its first part names what is lent, the rest leads on from there. */
  async function find(path: string, call: ToolCall): Promise<Place> {
    // Slashes at both ends don't count: "/Diary/old/" becomes "Diary/old", which finds "Diary" and
    // leaves "old". The slash in the comparison keeps "Diary" from matching "Diary (2)".
    const wanted = path.replace(/^\/+|\/+$/g, '')
    const lent = (await allLent(call)).find(({ name }) => wanted === name || wanted.startsWith(`${name}/`))
    if (!lent) throw new ToolFailure(`Nobody lends ${path} at the moment`)
    return { ...lent, relativePath: wanted.slice(lent.name.length + 1) }
  }

  async function entriesOf({ lender, resource, relativePath }: Place, path: string, signal: AbortSignal) {
    const entries: ListedEntry[] = []
    let after = ''
    // Goes on until there is more than the limit, so that run can tell a full list from a cut one.
    // With full pages it stops after the fourth, at 512 entries.
    while (entries.length <= MAX_ENTRIES) {
      // unlessAborted lets the caller go but doesn't end this loop. Without the check it would
      // keep asking the member's computer.
      signal.throwIfAborted()
      const value = { ...authorityOf(resource), relativePath, after, limit: DIRECTORY_PAGE }
      const result = await ask(lender, { case: 'list', value }, path)
      const page = result.case === 'directory' ? result.value.entries : []
      for (const { name, kind } of page) {
        const isDirectory = kind === LentDirectoryEntryKind.DIRECTORY
        entries.push({ path: `${path.replace(/\/+$/, '')}/${name}`, kind: isDirectory ? 'directory' : 'file' })
      }
      if (page.length < DIRECTORY_PAGE) break
      // The lender sorts by name and continues behind this one, so the last name of a page is all
      // that has to be remembered.
      after = page.at(-1)!.name
    }
    return entries
  }

  async function bytesOf({ lender, resource, relativePath }: Place, path: string, signal: AbortSignal) {
    const pieces: Uint8Array[] = []
    // Only a short piece shows the end, so a file that fills its last piece needs one more read,
    // which comes back empty. Because of `<=` that read is still made at the limit itself.
    for (let offset = 0; offset <= MAX_FILE_BYTES;) {
      signal.throwIfAborted()
      const value = { ...authorityOf(resource), relativePath, offset: BigInt(offset), maxBytes: WORKSPACE_CHUNK_BYTES }
      const result = await ask(lender, { case: 'read', value }, path)
      const { content } = result.case === 'chunk' ? result.value : { content: new Uint8Array() }
      pieces.push(content)
      if (content.length < WORKSPACE_CHUNK_BYTES) return Buffer.concat(pieces)
      offset += content.length
    }
    throw new ToolFailure(`${path} is too large to be read from another computer`)
  }

  const listTool = defineTool({
    key: 'project.lent.list@1',
    name: 'list_lent_files',
    description:
      'Lists the files and folders that members lend to this project from their own computers, or what is in one of ' +
      'those folders. They can only be read.',
    parameters: Type.Object({
      path: Type.Optional(Type.String({ description: 'As this tool names it. Default: everything that is lent.' })),
    }),
    async run({ path = '' }, _, call) {
      // No path, "/" and "//" all mean everything that is lent.
      if (path.replaceAll('/', '') === '') {
        // Members are looked up only for their names. If a lender isn't among them, lent_by stays
        // undefined and tell leaves it out.
        const project = projects.showing(call.conversationId)
        const members = project ? projects.storeOf(project.id).members() : []
        const lent = (await allLent(call)).map(({ name, isDirectory, lender }): ListedEntry => ({
          path: name,
          kind: isDirectory ? 'directory' : 'file',
          lent_by: members.find(({ principalId }) => principalId === lender.principalId)?.name,
        }))
        return { path, entries: lent, result_truncated: false }
      }
      const place = await find(path, call)
      const entries = await unlessAborted(call.signal, entriesOf(place, path, call.signal))
      // 512 entries become 500 and the note that there are more; exactly 500 are shown without it.
      return { path, entries: entries.slice(0, MAX_ENTRIES), result_truncated: entries.length > MAX_ENTRIES }
    },
    tell: ({ entries, result_truncated }) =>
      [
        ...entries.map((entry) => {
          const name = entry.kind === 'directory' ? `${entry.path}/` : entry.path
          return entry.lent_by ? `${name} (lent by ${entry.lent_by})` : name
        }),
        ...(entries.length === 0 ? ['There is nothing here.'] : []),
        ...(result_truncated ? ['[There are more]'] : []),
      ].join('\n'),
  })

  const readTool = defineTool({
    key: 'project.lent.read@1',
    name: 'read_lent_file',
    description:
      'Reads a text, PDF, Word, Excel or PowerPoint file that list_lent_files names. Long ones come in parts.',
    parameters: Type.Object({
      path: Type.String({ minLength: 1 }),
      line_start: Type.Optional(Type.Integer({ minimum: 1 })),
      line_end: Type.Optional(Type.Integer({ minimum: 1 })),
    }),
    async run({ path, line_start, line_end }, _, call) {
      const place = await find(path, call)
      const bytes = await unlessAborted(call.signal, bytesOf(place, path, call.signal))
      return { path, ...partOf(path, await readText(bytes, path, texts, call.signal), line_start, line_end) }
    },
    tell: (result) => tellPart(result.path, result),
  })

  return {
    servesMembers: true,
    // Decided anew whenever the tools are asked for, so they come and go with the lenders. A
    // lender counts even if its catalog turns out to be empty.
    tools: ({ isShared, conversationId }) =>
      isShared && lendersFor(conversationId).length > 0 ? [listTool, readTool] : [],
  }
}

/** Another one of the same name gets a number. */
function nameApart(name: string, taken: ReadonlySet<string>): string {
  // Counts up until the name is free, since a lent thing may itself be called "Diary (2)".
  // "Diary", "Diary" and "Diary (2)" become "Diary", "Diary (2)" and "Diary (2) (2)".
  let apart = name
  for (let number = 2; taken.has(apart); number++) apart = `${name} (${number})`
  return apart
}

type Operation = MessageInitShape<typeof HostedDeviceResourcePeerRequestSchema>['operation']

function askPeer(lender: Lender, operation: Operation) {
  return lender.ask(create(HostedDeviceResourcePeerRequestSchema, { operation }).operation)
}

/**
 * For requests about one path. A lender answers DENIED when the grant is revoked, expired or
 * doesn't match, or when a link is in the way; the agent is told that it is no longer lent. Other
 * refusals may pass, and errors that aren't refusals go on unchanged.
 */
async function ask(lender: Lender, operation: Operation, path: string) {
  try {
    return await askPeer(lender, operation)
  } catch (error) {
    if (!(error instanceof HomeRefusal)) throw error
    const isOver = error.code === Failure.DENIED
    throw new ToolFailure(isOver ? `${path} is not lent any more` : `${path} can’t be read there at the moment`)
  }
}

/**
 * Uses askPeer directly, so that a refusal reaches allLent as HomeRefusal and not as a failure of
 * the tool. After eight pages it returns what it has: with pages of 32 that is 256 things.
 */
async function catalogOf(lender: Lender): Promise<LentDeviceResource[]> {
  const found: LentDeviceResource[] = []
  let after: { value: string } | undefined
  for (let page = 0; page < MAX_CATALOG_PAGES; page++) {
    const result = await askPeer(lender, { case: 'catalog', value: { after } })
    if (result.case !== 'catalog') break
    found.push(...result.value.entries)
    after = result.value.nextAfter
    if (!after) break
  }
  return found
}

const grantOf = ({ facts }: LentDeviceResource): string => facts?.grantId?.value ?? ''

/**
 * Sends back what the catalog said. The lender compares this digest with the one in its stored
 * review and denies the request if they differ.
 */
function authorityOf({ facts }: LentDeviceResource) {
  return { grantId: facts?.grantId, bindingDigest: facts?.resource?.bindingDigest }
}
