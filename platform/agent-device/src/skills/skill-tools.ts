/*
 * Offers a model tools that read enabled skills and tools that draft new ones as previews, and
 * writes the lines that tell it which skills there are. Reading starts from requireEnabled, which
 * goes by the key, so the current version is what gets read. Drafting gathers files in a map,
 * packs them and has the previews prepare a draft. The run only leaves that draft in a WeakMap
 * under its result object; commit picks it up by that same object and keeps it. Refusals that the
 * model can act on become a ToolFailure.
 */
import { readdir } from 'node:fs/promises'
import path from 'node:path'
import type { SkillPackage } from '@quillstead/skill-package/skill-archive'
import {
  INSTRUCTIONS_PATH,
  isSkillPath,
  MAX_RESOURCES,
  MAX_SKILL_BYTES,
} from '@quillstead/skill-package/skill-contract'
import { Type } from '@sinclair/typebox'
import { DeviceFailure } from '../failure.ts'
import { isText, readWholeFile } from '../files/text-file.ts'
import { ToolFailure } from '../tool-contract/tool-failure.ts'
import { defineTool, type ToolSource } from '../tool-contract/tool.ts'
import { locate, type Workplace } from '../tool-contract/workplace.ts'
import { loadSkillArchives } from './skill-archives.ts'
import type { SkillFolders } from './skill-folders.ts'
import type { PreparedPreview, SkillPreviews } from './skill-previews.ts'
import type { Skill, SkillStore } from './skill-store.ts'

const MAX_NAMED = 40
/**
 * Counts UTF-16 units of a line, not words, as does the limit for texts below.
 */
const MAX_WORDS = 200
const MAX_TEXT = 60_000

/** How the agent uses skills, and writes some. Only the user can take those over. */
export function createSkillTools(skills: SkillStore, folders: SkillFolders, previews: SkillPreviews): ToolSource {
  /** Written down with the success of the call. */
  const prepared = new WeakMap<object, PreparedPreview>()

  function requireEnabled(skillRef: string): Skill {
    // Models may leave the version out, or remember an earlier one.
    const skill = skills.byKey(skillRef.replace(/@\d+$/, ''))
    // An unknown skill and one that is switched off get the same answer.
    if (!skill?.isEnabled) throw new ToolFailure(`There is no skill ${skillRef}, or the user has switched it off`)
    return skill
  }

  const viewTool = defineTool({
    key: 'skills.view@1',
    name: 'skills_view',
    description: 'Reads what a skill tells you to do. Do so before you work on something that it is for.',
    parameters: Type.Object({ skill_ref: Type.String() }, { additionalProperties: false }),
    async run({ skill_ref: skillRef }) {
      // Goes on with the ref of the current version, which may differ from the skill_ref that the
      // model gave.
      const { title, ref, resources } = requireEnabled(skillRef)
      const content = shortened((await folders.read(ref, INSTRUCTIONS_PATH)).toString())
      // The instructions are already in content, so their file isn't named again.
      const files = resources.map(({ path: file }) => file).filter((file) => file !== INSTRUCTIONS_PATH)
      return { name: title, content, files, folder: folders.folderOf(ref) }
    },
  })

  const readTool = defineTool({
    key: 'skills.resource.read@1',
    name: 'skills_resource_read',
    description: 'Reads a text file of a skill, or lists its files when you name none.',
    parameters: Type.Object(
      { skill_ref: Type.String(), path: Type.Optional(Type.String()) },
      { additionalProperties: false },
    ),
    async run({ skill_ref: skillRef, path: file }): Promise<object> {
      const { ref, resources } = requireEnabled(skillRef)
      if (file === undefined) return { resources: resources.map((resource) => ({ path: resource.path })) }
      // The path has to equal a listed one before the folder is touched, so an invented path ends
      // here.
      if (!resources.some((resource) => resource.path === file)) throw new ToolFailure(`The skill has no file ${file}`)
      const bytes = await folders.read(ref, file)
      if (!isText(bytes)) throw new ToolFailure(`${file} is no text. It lies in ${folders.folderOf(ref)}`)
      return { path: file, text: shortened(bytes.toString()) }
    },
  })

  const files = Type.Array(Type.Object({ path: Type.String(), content: Type.String() }))

  const createTool = defineTool({
    key: 'skill.package.preview.create@1',
    name: 'create_skill_package_preview',
    description:
      'Drafts a skill, for the user to install. SKILL.md needs name and description in YAML front matter; scripts go ' +
      'into scripts/.',
    parameters: Type.Object(
      {
        files,
        folder: Type.Optional(Type.String({ description: 'Of the workspace, taken whole' })),
        changes: Type.Optional(Type.String({ description: 'The skill_ref that you change' })),
      },
      { additionalProperties: false },
    ),
    async run({ files: written, folder, changes }, workplace) {
      const target = changes === undefined ? null : requireEnabled(changes)
      const paths = target?.resources.map((resource) => resource.path) ?? []
      // Three layers, where a later one replaces files of the same path: the skill to be changed,
      // then the folder, then what the model has written. With changes and one written file, the
      // other files of the skill carry over.
      const content = new Map(target ? await folders.readAll(target.ref, paths) : [])
      if (folder !== undefined) for (const [file, bytes] of await filesIn(folder, workplace)) content.set(file, bytes)
      // Copying gives the bytes an ArrayBuffer of their own; a small Buffer may be a slice of a
      // pool that Node shares.
      for (const { path: file, content: text } of written) content.set(file, new Uint8Array(Buffer.from(text)))
      return resultOf(await prepare(await packageOf(content), { target }))
    },
    // Looks the draft up by identity, so this has to be the very object that run returned, not a
    // copy of it.
    commit: (result) => void previews.keep(prepared.get(result)!),
  })

  const updateTool = defineTool({
    key: 'skill.package.preview.update@1',
    name: 'update_skill_package_preview',
    description: 'Changes files of your draft.',
    parameters: Type.Object(
      {
        preview_id: Type.String(),
        files: Type.Optional(files),
        removed: Type.Optional(Type.Array(Type.String())),
      },
      { additionalProperties: false },
    ),
    async run({ preview_id: id, files: written = [], removed = [] }) {
      const preview = await told(() => previews.require(id))
      // A new map, so that the edits below don't reach the one that the previews handed out.
      const content = new Map((await previews.files(preview)).files)
      // Removals come before writes, so a path in both lists ends up with the written content. A
      // path that isn't there, or is named twice, fails the whole call before anything is
      // prepared.
      for (const file of removed) {
        if (!content.delete(file)) throw new ToolFailure(`The skill has no file ${file}`)
      }
      for (const { path: file, content: text } of written) content.set(file, new Uint8Array(Buffer.from(text)))
      return resultOf(await prepare(await packageOf(content), { preview }))
    },
    commit: (result) => void previews.keep(prepared.get(result)!),
  })

  const prepare = (...request: Parameters<SkillPreviews['prepare']>) => told(() => previews.prepare(...request))

  // An invalid draft is a result too, not a failure: the model reads the problems and can update
  // the same preview.
  function resultOf(draft: PreparedPreview) {
    const { id, key, revision, problems, resources } = draft
    const result = {
      preview_id: id,
      identity_key: key,
      status: problems.length === 0 ? 'ready' : 'invalid',
      revision,
      validation_passed: problems.length === 0,
      resources: resources.map(({ path: file, size }) => ({ path: file, size })),
      problems,
    }
    prepared.set(result, draft)
    return result
  }

  return {
    // A narrow run gets just the tools that have something to work on: reading needs an enabled
    // skill, updating needs a preview. With neither, a narrow main agent is left with createTool,
    // and a narrow sub-agent with none. Skills that come with the application don't count, as
    // enabled() leaves them out.
    tools({ isSubAgent, isNarrow }) {
      const mayRead = !isNarrow || skills.enabled(1).length > 0
      const draftTools = isNarrow && !previews.hasAny() ? [createTool] : [createTool, updateTool]
      return [...(mayRead ? [viewTool, readTool] : []), ...(isSubAgent ? [] : draftTools)]
    },

    instructions() {
      const lines = skills.enabled(MAX_NAMED).map(({ ref, title, whenToUse }) => `- ${ref}: ${brief(title, whenToUse)}`)
      return lines.length === 0 ? '' : [INTRODUCTION, ...lines].join('\n')
    },
  }
}

const INTRODUCTION = 'The user has given you these skills. Read one by skills_view before you work on what it is for:'

/** What a skill that a message asks for says, for the model. */
export function tellRequestedSkill(skills: Pick<SkillStore, 'instructionsOf'>, skillRef: string): string {
  // Asks for the exact version in the reference, unlike the tools, which take the current one.
  const instructions = skills.instructionsOf(skillRef)
  // Compares with null, so that a skill with empty instructions still counts as found.
  return instructions === null
    ? `The user has asked for the skill ${skillRef}, which isn’t there any more. Say so, and go on without it.`
    : `The user wants you to follow the skill ${skillRef} for this message:\n${shortened(instructions)}`
}

function shortened(text: string): string {
  if (text.length <= MAX_TEXT) return text
  // The cut may split a surrogate pair; toWellFormed replaces the lone half, which would not be
  // valid Unicode.
  return `${text.slice(0, MAX_TEXT).toWellFormed()}\n[… The rest is in the file, in the folder that skills_view names.]`
}

function brief(title: string, whenToUse: string): string {
  // Line breaks become spaces, so that a skill stays one item of the list.
  const words = `${title}. ${whenToUse}`.replaceAll(/\s+/g, ' ')
  // Cuts to 199 and adds the ellipsis, which makes 200 again.
  return words.length <= MAX_WORDS ? words : `${words.slice(0, MAX_WORDS - 1).toWellFormed()}…`
}

async function packageOf(files: Map<string, Uint8Array<ArrayBuffer>>): Promise<SkillPackage> {
  // The error class comes with the loaded module, so loading has to come before the try that
  // checks for it.
  const { SkillPackageError, toSkillPackage } = await loadSkillArchives()
  try {
    return toSkillPackage(files)
  } catch (error) {
    throw error instanceof SkillPackageError ? new ToolFailure(error.message) : error
  }
}

/** The model can do something about what is refused. */
async function told<Result>(work: () => Promise<Result> | Result): Promise<Result> {
  try {
    // Without await a rejected promise would leave this function before the catch could see it.
    return await work()
  } catch (error) {
    throw error instanceof DeviceFailure ? new ToolFailure(error.message) : error
  }
}

/** Without links, which might lead out of it, and without what is hidden, such as Git's own files. */
async function filesIn(name: string, workplace: Workplace): Promise<Map<string, Uint8Array<ArrayBuffer>>> {
  const { isInside, real, shown } = await locate(name, workplace)
  if (!isInside) throw new ToolFailure(`${shown} lies outside the workspace`)
  const found = new Map<string, Uint8Array<ArrayBuffer>>()
  // Counts over the whole tree, since the nested calls of enter share it, as they share found.
  let bytes = 0
  async function enter(folder: string): Promise<void> {
    for (const entry of await readdir(path.join(real, folder), { withFileTypes: true })) {
      // Joined with slashes on any platform, because these paths become the paths in the skill,
      // such as scripts/sum.py.
      const file = path.posix.join(folder, entry.name)
      // Skipped silently, and a folder skipped here is not entered either.
      if (entry.name.startsWith('.') || !isSkillPath(file)) continue
      if (entry.isDirectory()) await enter(file)
      // Entries are described without following links, so a link is neither a folder nor a file
      // and drops out here.
      if (!entry.isFile()) continue
      const content = (await readWholeFile({ real: path.join(real, file), shown: file })).bytes
      bytes += content.length
      // Checked before the file is added: exactly MAX_RESOURCES files pass, and the next one
      // fails.
      if (found.size === MAX_RESOURCES || bytes > MAX_SKILL_BYTES) throw new ToolFailure(`${shown} holds too much`)
      found.set(file, new Uint8Array(content))
    }
  }
  await enter('')
  return found
}
