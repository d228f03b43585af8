import { createHash } from 'node:crypto'
import { existsSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { parsePresentationTemplateRef, type PresentationTemplateRef } from '@quillstead/types/presentation-template-ref'

/** Turns what messages, drafts and decks name into files. */
export interface TemplateFiles {
  /** The newest version of each that can be chosen, ours first. */
  list(): KnownTemplate[]
  /** Any version that there has been. Nothing for one that nobody has made here. */
  fileOf(reference: PresentationTemplateRef): KnownTemplate | undefined
}

export interface KnownTemplate {
  reference: PresentationTemplateRef
  name: string
  /** The .pptx. */
  file: string
}

/** The templates that come with the application. */
export const OUR_TEMPLATES = [
  { id: '42e76323-97bd-4080-9a7f-a689c1952c34', file: 'ink.pptx', names: { 'en-US': 'Ink', 'zh-CN': '墨' } },
  { id: '65c40416-5ec5-4e16-9673-16d60e5cca84', file: 'forest.pptx', names: { 'en-US': 'Forest', 'zh-CN': '森林' } },
  { id: 'a6680531-6310-4dca-9130-4b271ef2dcce', file: 'clay.pptx', names: { 'en-US': 'Clay', 'zh-CN': '陶土' } },
  { id: '7e8f0569-301c-4b70-b931-56ee3772f998', file: 'plain.pptx', names: { 'en-US': 'Plain', 'zh-CN': '素白' } },
  { id: 'f3add682-ff0a-4ceb-be43-f85c65c9fa9b', file: 'night.pptx', names: { 'en-US': 'Night', 'zh-CN': '夜' } },
] as const

/** Of all of ours together. Another look is the next one, and replaces the earlier in new slides. */
const OUR_VERSION = 1

/** `folder` holds ours; `ofUser` are those that the user has made. */
export function createTemplateFiles(folder: string, ofUser: TemplateFiles): TemplateFiles {
  const digests = new Map<string, string>()

  function ours({ id, file: name, names }: (typeof OUR_TEMPLATES)[number]): KnownTemplate {
    const file = path.join(folder, name)
    const sha256 = digests.get(id) ?? createHash('sha256').update(readFileSync(file)).digest('hex')
    digests.set(id, sha256)
    return { reference: { template_id: id, version: OUR_VERSION, sha256 }, name: names['en-US'], file }
  }

  return {
    list: () => [...OUR_TEMPLATES.map(ours), ...ofUser.list()],

    fileOf(reference) {
      const known = OUR_TEMPLATES.find(({ id }) => id === reference.template_id)
      return known ? ours(known) : ofUser.fileOf(reference)
    },
  }
}

/** What comes with the application for presentations: beside the built program, or among the sources. */
export function shippedPresentations(program: string): string {
  const beside = path.join(path.dirname(program), 'presentations')
  const isBuilt = existsSync(path.join(beside, OUR_TEMPLATES[0].file))
  return isBuilt ? beside : path.resolve(import.meta.dirname, '../../../../resources/presentations')
}

/** How decks and drafts name the template that new slides come from. */
export function templateName({ template_id, version, sha256 }: PresentationTemplateRef): string {
  return `${template_id}@${version}@${sha256}`
}

/** Nothing for a text that names none. */
export function templateNamed(name: string): PresentationTemplateRef | undefined {
  const [template_id, version, sha256] = name.split('@')
  try {
    return parsePresentationTemplateRef({ template_id, version: Number(version), sha256 })
  } catch {
    return undefined
  }
}
