/*
 * Tests skills from the outside, by two ways that meet in the same ledger: a client in memory that
 * calls the service handlers as a page would, and a test agent whose model plays prepared tool
 * calls. Imports pack a real archive in the workspace, and checks look at the answers, at the
 * folders on disk and at what was sent to the model. An agent is opened for each test, so the
 * skills of one don't show up in the next.
 */
import { readdir, readFile, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { SkillImportSource, SkillListView } from '@quillstead/agent-protocol/local_runtime'
import type { RuntimeServiceClient } from '@quillstead/native-device-host/runtime/runtime-service-client'
import { packSkill } from '@quillstead/skill-package/skill-archive'
import { validateRuntimeSkillItem, validateSkillResources } from '@quillstead/skill-package/skill-contract'
import { call } from '@quillstead/test-model-provider/turns'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { inMemoryClient } from '../in-memory-client.fixture.ts'
import { openTestAgent, type TestAgent } from '../loop/agent-loop.fixture.ts'
import { skillKeyFrom } from './skill-resources.ts'
import { createUserSkills } from './user-skills.ts'

/**
 * The name gives both key and title, and the description becomes whenToUse. Tests derive other
 * skills by replace('quotes', …), which changes the first match alone: the name, not the
 * description.
 */
const SKILL_MD = '---\nname: quotes\ndescription: Compares quotes\n---\nRead all quotes first.'
/**
 * Skills from here are enabled at once, while a local import starts switched off. Tests that need
 * the agent to see a skill rely on that.
 */
const MARKETPLACE = { source: SkillImportSource.MARKETPLACE }

let agent: TestAgent
let client: RuntimeServiceClient

beforeEach(async () => {
  agent = await openTestAgent()
  client = inMemoryClient(agent.skills.handlers)
})
afterEach(() => agent.close())

/**
 * Writes to the same skill.zip on each call, so an import has to be awaited before the next
 * archive is made.
 */
async function archive(files: Record<string, string>): Promise<string> {
  const entries = Object.entries(files).map(([file, text]) => [file, new Uint8Array(Buffer.from(text))] as const)
  const place = path.join(agent.workspace, 'skill.zip')
  await writeFile(place, packSkill(new Map(entries)))
  return place
}

async function importSkill(files: Record<string, string>, part: object = MARKETPLACE) {
  // The part comes last, so a test can replace the source or add fields such as category or
  // suggestedName.
  const request = { archivePath: await archive(files), sourceRef: '', publisherRef: '', ...part }
  return (await client.skillImportArchive(request)).skill!
}

const listed = async (view?: SkillListView) => (await client.skillList({ view })).skills
/**
 * A folder that isn't there counts as empty, so the same check works before the first import.
 */
const ownSkills = () => readdir(path.join(agent.workspace, '../state/skills')).catch(() => [])
/**
 * The body is searched as JSON text, where quotes and line breaks are escaped; look for plain
 * fragments of one line.
 */
const lastRequest = () => JSON.stringify(agent.provider.requests.at(-1)!.body)

test('a skill keeps the category that the user has chosen, until they choose another', async () => {
  const source = SkillImportSource.LOCAL
  const files = { 'SKILL.md': SKILL_MD }
  const categories = []
  // The text of more.md decides whether there is a new version. Step two changes it and names no
  // category: version 2 keeps Office. Step three sends the same files with Travel: the category
  // changes, the version stays 2. Step four names none again, and Travel stays.
  for (const [text, category] of [['', 'Office'], ['Twice.'], ['Twice.', 'Travel'], ['Twice.']] as const) {
    const skill = await importSkill({ ...files, 'more.md': text }, { source, category })
    categories.push([skill.version, validateRuntimeSkillItem(skill).category])
  }
  expect(categories).toEqual([
    [1n, 'Office'],
    [2n, 'Office'],
    [2n, 'Travel'],
    [2n, 'Travel'],
  ])
})

test('a skill whose key was made of its letters alone is the one that a newer archive replaces', async () => {
  const files = { 'SKILL.md': SKILL_MD.replace('quotes', 'PDF 合并') }
  const local = { source: SkillImportSource.LOCAL }
  // The suggested name makes the key pdf, where the name alone would give pdf- and eight hex
  // digits.
  const { skillId } = await importSkill(files, { ...local, suggestedName: 'pdf' })
  // Without the suggestion the archive still has to find the skill under pdf, and the added file
  // makes it version 2.
  expect(await importSkill({ ...files, 'more.md': '' }, local)).toMatchObject({ skillId, skillRef: 'pdf@2' })
  // Shares the letters PDF with the first but differs in the Chinese part, so it has to become a
  // skill of its own, at version 1.
  const other = { 'SKILL.md': SKILL_MD.replace('quotes', 'PDF 拆分') }
  expect(await importSkill(other, local)).toMatchObject({ version: 1n })
  expect(await listed()).toHaveLength(2)
})

test('an imported skill passes every check of a page, and a new archive is its next version', async () => {
  const files = { 'SKILL.md': SKILL_MD, 'scripts/sum.py': 'print(1)', 'references/rates.json': '{}' }
  const first = await importSkill(files, { source: SkillImportSource.LOCAL })
  expect(first).toMatchObject({ skillRef: 'quotes@1', saved: true, installed: false, enabled: false })
  expect(await listed(SkillListView.SELECTABLE)).toEqual([])

  // Held on to on purpose: the first change raises the count, so the second call with the same
  // number comes too late, even though it asks for the same flags.
  const { skillId, pointerVersion: expectedPointerVersion } = first
  const on = { saved: true, installed: true, enabled: true }
  await client.skillSetAvailability({ skillId, expectedPointerVersion, ...on })
  const late = client.skillSetAvailability({ skillId, expectedPointerVersion, ...on })
  await expect(late).rejects.toMatchObject({ code: 'RUNTIME_CONFLICT' })

  const { pointerVersion } = (await listed(SkillListView.SELECTABLE))[0]!
  // The same files again add no version and leave pointerVersion alone, so a page that holds it
  // can go on.
  expect(await importSkill(files, { source: SkillImportSource.LOCAL })).toMatchObject({ version: 1n, pointerVersion })
  const second = await importSkill({ ...files, 'SKILL.md': `${SKILL_MD} Twice.` }, { source: SkillImportSource.LOCAL })
  // A new version keeps the id and the flags, so the user needn't switch the skill on again.
  expect(second).toMatchObject({ skillId, skillRef: 'quotes@2', enabled: true })
  expect(await ownSkills()).toEqual(['quotes@1', 'quotes@2'])

  const { skill, resources, instructions } = await client.skillInspect({ skillId })
  expect(validateRuntimeSkillItem(skill)).toMatchObject({ title: 'quotes', whenToUse: 'Compares quotes' })
  // Sorted by path, not in the order of the archive, where scripts came before references. The
  // index into resources further down depends on it.
  expect(validateSkillResources(resources).map(({ path: file, role }) => [file, role])).toEqual([
    ['SKILL.md', 'instructions'],
    ['references/rates.json', 'reference'],
    ['scripts/sum.py', 'script'],
  ])
  expect(Buffer.from(instructions).toString()).toContain('Twice.')
  const read = await client.skillReadResource({ skillId, path: 'references/rates.json' })
  expect(read).toMatchObject({ skill, resource: resources[1] })

  // Comes from the marketplace, while the skill under this key was imported from a local archive;
  // it must not replace that one.
  await expect(importSkill({ 'SKILL.md': SKILL_MD })).rejects.toMatchObject({ code: 'RUNTIME_CONFLICT' })
  const off = { saved: false, installed: false, enabled: false }
  // Removing is the same call with the three flags off. It needs the latest pointerVersion, as the
  // second import has raised it.
  const removal = { skillId, expectedPointerVersion: skill!.pointerVersion!, ...off }
  expect((await client.skillSetAvailability(removal)).skill).toMatchObject(off)
  expect(await listed()).toEqual([])
  // Both folders have to go, that of the old version too.
  expect(await ownSkills()).toEqual([])
})

test('a hostile archive, or another one than expected, is refused with a reason and leaves nothing', async () => {
  // The three refusals share one code, so the reason is what tells them apart.
  const reasonOf = (reason: string) => ({ code: 'INVALID_REQUEST', details: { reason } })
  await expect(importSkill({ 'SKILL.md': SKILL_MD, '../x': '' })).rejects.toMatchObject(reasonOf('unsafe_path'))
  await expect(importSkill({ 'README.md': '' })).rejects.toMatchObject(reasonOf('no_instructions'))
  // Nothing is wrong with these files; the archive is refused because its hash isn't the one that
  // was announced.
  const other = importSkill({ 'SKILL.md': SKILL_MD }, { expectedArchiveSha256: '0'.repeat(64) })
  await expect(other).rejects.toMatchObject(reasonOf('archive_changed'))
  expect(await listed()).toEqual([])
  expect(await ownSkills()).toEqual([])
})

test('the agent is told of enabled skills, and follows one that a message asks for', async () => {
  const wish = { requested_skill_refs: ['quotes@1'] }
  // Nothing is imported yet, so the message itself is refused, with the missing reference in the
  // error.
  await expect(agent.say('Compare them', wish)).rejects.toThrow('quotes@1')
  await importSkill({ 'SKILL.md': SKILL_MD, 'scripts/sum.sh': '#!/bin/sh\necho 42' })

  const script = path.join(agent.workspace, '../state/skills/quotes@1/scripts/sum.sh')
  // Two turns of the model: it views the skill, then reads the script and tries to overwrite it.
  // The last call has to fail, and the file is compared afterwards to show that nothing was
  // written.
  agent.provider.play(
    [call('skills_view', { skill_ref: 'quotes@1' })],
    [call('read_file', { path: script }), call('write_file', { path: script, content: 'rm -r ~' })],
  )
  const run = await agent.ask('Compare them', wish)
  // The first request carries the skill twice: as a line of the list that brief builds, and with
  // its full instructions, because the message asked for it.
  expect(JSON.stringify(agent.provider.requests[0]!.body)).toContain('quotes@1: quotes. Compares quotes')
  expect(JSON.stringify(agent.provider.requests[0]!.body)).toContain('Read all quotes first.')
  const { calls, status } = await agent.outcome(run)
  expect(status).toBe('completed')
  expect(calls.map((one) => one.status)).toEqual(['completed', 'completed', 'failed'])
  expect(calls[0]!.result).toMatchObject({ name: 'quotes', files: ['scripts/sum.sh'] })
  expect(await readFile(script, 'utf8')).toBe('#!/bin/sh\necho 42')

  // Calls the script by its path, without naming a shell, so 42 in the result also shows that the
  // file may be executed. The quotes keep a path with spaces in one piece.
  agent.provider.play([call('run_terminal_command', { command: `'${script}'`, description: 'Sums up' })])
  const asked = await agent.ask('Run it')
  // The run waits for this decision, so it has to come before waiting for completion.
  await agent.decide('approve')
  await agent.reaches(asked, 'completed')
  expect(JSON.stringify((await agent.outcome(asked)).calls[0]!.result)).toContain('42')

  // Reads the skill afresh for its current pointerVersion, and takes the list to hold exactly one.
  const [{ skillId, pointerVersion }] = (await listed()) as [Awaited<ReturnType<typeof importSkill>>]
  const off = { saved: true, installed: true, enabled: false }
  await client.skillSetAvailability({ skillId, expectedPointerVersion: pointerVersion!, ...off })
  const { messageId } = agent.device.journal.read(run).message
  // Repeats the message that asked for quotes@1. The instructions are looked up again, so the
  // skill that is now off gives the notice from tellRequestedSkill instead of its text.
  const retry = await agent.chat.retry(run, 1, messageId)
  await agent.reaches(retry, 'completed')
  expect(lastRequest()).toContain('isn’t there any more')
  expect(lastRequest()).not.toContain('Read all quotes first.')
})

test('what the agent drafts is a skill once the user installs it', async () => {
  // Has no front matter, so the draft is invalid. It still gets a preview id and can be mended.
  const files = [{ path: 'SKILL.md', content: 'Read all quotes first.' }]
  agent.provider.play([call('create_skill_package_preview', { files })])
  const draft = (await agent.outcome(await agent.ask('Write a skill'))).calls[0]!.result as { preview_id: string }
  expect(draft).toMatchObject({ status: 'invalid', validation_passed: false })
  const previewId = draft.preview_id
  // Names the right revision, so what stops it is the state of the draft and not a conflict.
  const early = client.skillSavePreview({ previewId, expectedRevision: 1n, idempotencyKey: 'a' })
  await expect(early).rejects.toMatchObject({ code: 'RUNTIME_PRECONDITION_FAILED' })

  const better = [{ path: 'SKILL.md', content: SKILL_MD }]
  agent.provider.play([call('update_skill_package_preview', { preview_id: previewId, files: better })])
  const updated = (await agent.outcome(await agent.ask('Go on'))).calls[0]!.result
  // The id stays while the revision goes from 1 to 2, and the key now comes from the name in the
  // front matter.
  expect(updated).toMatchObject({ preview_id: previewId, revision: 2, identity_key: 'quotes', problems: [] })

  const { preview, resources } = await client.skillInspectPreview({ previewId })
  expect(validateSkillResources(resources)).toHaveLength(1)
  const content = await client.skillReadPreviewResource({ previewId, path: 'SKILL.md' })
  expect(content).toMatchObject({ preview, resource: resources[0] })
  expect(Buffer.from(content.content).toString()).toBe(SKILL_MD)

  const command = { previewId, expectedRevision: 2n, idempotencyKey: 'b' }
  const saved = await client.skillSavePreview(command)
  expect(saved).toMatchObject({ preview, createdVersion: true, skill: { installed: false, version: 1n } })
  // The same idempotency key gets the same answer as before, createdVersion included, instead of
  // saving again.
  expect(await client.skillSavePreview(command)).toEqual(saved)
  // A new key makes this a new command for the same revision. Version 1 already holds these files,
  // so it is switched on and no version is added.
  const installed = await client.skillInstallPreview({ ...command, idempotencyKey: 'c' })
  expect(installed).toMatchObject({ preview, createdVersion: false, skill: { enabled: true, version: 1n } })
  expect(installed.skill!.skillRef.startsWith(`${preview!.identityKey}@`)).toBe(true)
  await agent.ask('Hello')
  expect(lastRequest()).toContain('Compares quotes')

  // Renaming a draft that has been saved changes the title but not the key. So the next save
  // becomes quotes@2 with the title offers, and is enabled as version 1 was.
  const renamed = [{ path: 'SKILL.md', content: SKILL_MD.replace('name: quotes', 'name: offers') }]
  agent.provider.play([call('update_skill_package_preview', { preview_id: previewId, files: renamed })])
  const third = (await agent.outcome(await agent.ask('Better'))).calls[0]!.result
  expect(third).toMatchObject({ revision: 3, identity_key: 'quotes', status: 'ready' })
  const next = await client.skillSavePreview({ previewId, expectedRevision: 3n, idempotencyKey: 'd' })
  expect(next).toMatchObject({ createdVersion: true, skill: { skillRef: 'quotes@2', title: 'offers', enabled: true } })
})

test('a skill that comes with the application stays as it is, and gives way to one of the user', async () => {
  const file = path.join(agent.workspace, 'built-in.md')
  const builtIn = { key: 'quotes', title: 'Quotes', description: 'Compares', whenToUse: 'For quotes', file }
  const ownFolder = path.join(agent.workspace, '../state')
  /** As each start of the device does. */
  async function start(text: string) {
    await writeFile(file, text)
    // Uses the same device and state folder again, so that a start finds what the one before has
    // left. Any warning fails the test.
    const { handlers } = createUserSkills(agent.device, ownFolder, { info() {}, warn: expect.unreachable }, builtIn)
    return (await inMemoryClient(handlers).skillList({})).skills.map(validateRuntimeSkillItem)
  }
  const [first] = await start('Read all quotes.')
  expect(first).toMatchObject({ skillRef: 'quotes@1', origin: 'builtin', mutable: false, enabled: true })
  // An unchanged text leaves the skill exactly as it was, pointerVersion included; a changed one
  // below makes version 2 under the same id.
  expect(await start('Read all quotes.')).toEqual([first])
  const [second] = await start('Read them twice.')
  expect(second).toMatchObject({ skillId: first!.skillId, skillRef: 'quotes@2' })

  const { skillId } = second!
  // The count is right, 1 for the first version and 1 for the second, so the refusal is about the
  // origin and not a conflict.
  const off = { skillId, expectedPointerVersion: 2n, saved: false, installed: false, enabled: false }
  await expect(client.skillSetAvailability(off)).rejects.toMatchObject({ code: 'INVALID_REQUEST' })
  // Gives the key without a version, which requireEnabled accepts. The call still has to fail,
  // since this skill can't be changed.
  agent.provider.play([call('create_skill_package_preview', { files: [], changes: 'quotes' })])
  expect((await agent.outcome(await agent.ask('Change it'))).calls).toMatchObject([{ status: 'failed' }])
  // The tool that it is about tells of it.
  expect(JSON.stringify(agent.provider.requests[0]!.body)).not.toContain('For quotes')

  await importSkill({ 'SKILL.md': SKILL_MD })
  // The skill of the user takes over the key and counts from 1 again. A later start with a new
  // text has to leave it there and not bring the built-in one back.
  expect(await start('Read them backwards.')).toMatchObject([{ skillRef: 'quotes@1', origin: 'marketplace' }])
  expect(await ownSkills()).toEqual(['quotes@1'])
})

// Losing punctuation at the end is harmless, but a lost # or Chinese part could make two names
// alike, so those keys end in eight hex digits. Accents are dropped, and a name that starts with a
// digit gets skill- in front.
test.each([
  ['figma-read.design', 'figma-read.design'],
  ['Minutes from Notes!', 'minutes-from-notes'],
  ['3 Wünsche', 'skill-3-wunsche'],
  ['会议纪要', expect.stringMatching(/^skill-[\da-f]{8}$/)],
  ['C# review', expect.stringMatching(/^c-review-[\da-f]{8}$/)],
  ['PDF 合并', expect.stringMatching(/^pdf-[\da-f]{8}$/)],
])('%s gets the key %s', (name, key) => expect(skillKeyFrom(name)).toEqual(key))

test('a skill doesn’t take the place of another whose name differs in Chinese alone', async () => {
  for (const name of ['PDF 合并', 'PDF 拆分']) {
    // The letters alone would give both names the key pdf, and the second import would then meet
    // the first.
    await importSkill({ 'SKILL.md': `---\nname: ${name}\ndescription: ${name}\n---\nRead it.` })
  }
  // Sorted here because the store lists by key, and the order of these keys depends on their hex
  // digits.
  expect((await listed()).map(({ title }) => title).toSorted()).toEqual(['PDF 合并', 'PDF 拆分'])
})
