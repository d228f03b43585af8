/*
 * Follows skills from an archive or an agent's draft to what the page offers for messages.
 * openCatalog gives each test a device of its own, with the catalog and the library over the same
 * access. Two recorders of that device matter: `commands` lists what was sent to it, which shows
 * when nothing was asked, and `change` alters an answer before the page reads it. With altered
 * answers the tests show which contradictions the page refuses.
 */
import { call } from '@quillstead/test-model-provider/turns'
import { expect, test } from 'vitest'
import { createRuntimeSkillCatalog } from '../../renderer/features/plugins/skills/runtime-skill-catalog.ts'
import { createRuntimeSkillLibrary } from '../../renderer/features/plugins/skills/runtime-skill-library.ts'
import { createSkillPreviewClient } from '../../renderer/features/plugins/skills/skill-preview.ts'
import { openAgentWithSkills, skillText } from './device-skills.ts'

const ICON = '<svg xmlns="http://www.w3.org/2000/svg"/>'

async function openCatalog() {
  const device = await openAgentWithSkills()
  const catalog = createRuntimeSkillCatalog(device.access)
  // The library is built on this very catalog, so what one changes the other sees.
  return { ...device, catalog, library: createRuntimeSkillLibrary(catalog) }
}

test('a skill is imported, switched on, looked at, offered to messages and deleted', async () => {
  const { catalog, library, packed, commands } = await openCatalog()
  const files = {
    'SKILL.md': skillText('quotes', 'icon: assets/mark.svg\nshort_description: Compares offers\n'),
    'references/rates.json': '{}',
    'scripts/sum.py': 'print(1)',
    'assets/mark.svg': ICON,
  }
  const archivePath = await packed('quotes', files)
  // The spaces around the name are there on purpose: the answer below has it without them.
  const imported = await library.importArchive({ archivePath, displayName: ' Quotes ' })
  expect(imported).toEqual({ imported: true, name: 'quotes', displayName: 'Quotes', sourceArchive: archivePath })

  const [skill] = (await library.listInstalled()).items
  // Importing doesn't switch a skill on. It is in the library and can be installed, but messages
  // aren't offered it yet.
  expect(skill).toMatchObject({ sourceType: 'local', installed: false, capabilities: { canInstall: true } })
  expect(await catalog.listSelectableRuntimeSkills()).toEqual([])
  // `skill` stays the record from before this change. Using it again below is therefore refused as
  // a conflict, while `installed` is up to date.
  const installed = await library.install(skill!)
  expect((await library.listInstalled()).stats).toEqual({
    totalSkills: 1,
    enabledSkills: 1,
    disabledSkills: 0,
    sourceCounts: { 'rust-local': 1 },
  })
  // Somebody else has changed it since.
  await expect(library.install(skill!)).rejects.toMatchObject({ code: 'RUNTIME_CONFLICT' })

  const [offered] = await catalog.listSelectableRuntimeSkills()
  expect(offered).toMatchObject({ skillRef: 'quotes@1', origin: 'installed', description: 'Compares offers' })
  // The icon named in SKILL.md arrives as a data URL made from the file's bytes.
  expect(offered!.iconUrl).toBe(`data:image/svg+xml;base64,${btoa(ICON)}`)
  // Asked a second time just to show that the presentation isn't fetched again: both listings
  // together sent one such command.
  await catalog.listSelectableRuntimeSkills()
  expect(commands.filter((command) => command.endsWith('inspect_presentation'))).toHaveLength(1)

  const detail = await library.inspect(installed)
  // The files come sorted by path. Texts and references can be read here, while assets and scripts
  // show a placeholder. A script counts as text even so, hence `false` in its last column.
  expect(detail.files.map(({ path, content, isBinary }) => [path, content, isBinary])).toEqual([
    ['SKILL.md', files['SKILL.md'], false],
    ['assets/mark.svg', '[asset; image/svg+xml; content requires an authorized capability]', true],
    ['references/rates.json', '{}', false],
    ['scripts/sum.py', '[script; text/x-python; content requires an authorized capability]', false],
  ])

  // Uninstalling leaves the skill saved on the device. It takes deleteLocal, with the record that
  // uninstalling returned, to remove it from the library.
  const off = await library.uninstall(installed)
  expect(off).toMatchObject({ installed: false, raw: { saved: true } })
  await library.deleteLocal(off)
  expect((await library.listInstalled()).items).toEqual([])
})

test('an answer that contradicts itself or what the page knows is refused', async () => {
  const { catalog, library, packed, change } = await openCatalog()
  const files = { 'SKILL.md': skillText('quotes'), 'notes.md': 'Notes' }
  // Imported as from the marketplace, the skill is offered without a separate install, which the
  // listing further down relies on.
  await catalog.importRuntimeSkillArchive({ archivePath: await packed('quotes', files), source: 'marketplace' })
  const [skill] = (await library.listInstalled()).items
  // toMatchObject compares the whole message, so `word` has to be its complete ending.
  const refuses = (word: string) => ({ message: `Agent Runtime Protobuf violates Skill ${word}` })

  const inspecting = 'agent_runtime_skill_inspect'
  // Leaves the answer whole but for the title of the skill, so it seems to speak of another one.
  const otherSkill = (reply: Record<string, unknown>) => ({
    ...reply,
    skill: { ...(reply.skill as object), title: 'Another' },
  })
  change('agent_runtime_skill_read_resource', otherSkill)
  await expect(library.inspect(skill!)).rejects.toMatchObject(refuses('item.capture'))
  // Three bytes aren't the length that was announced for the instructions.
  change(inspecting, (reply) => ({ ...reply, instructions: new Uint8Array(3) }))
  await expect(library.inspect(skill!)).rejects.toMatchObject(refuses('content size'))
  // Without the first resource the instructions have no file that they belong to.
  change(inspecting, (reply) => ({ ...reply, resources: (reply.resources as unknown[]).slice(1) }))
  await expect(library.inspect(skill!)).rejects.toMatchObject(refuses('inspection.instructions'))

  // Without its own texts a skill is offered all the same.
  change('agent_runtime_skill_inspect_presentation', otherSkill)
  expect(await catalog.listSelectableRuntimeSkills()).toMatchObject([{ title: 'quotes' }])

  // The skill is still in the list of the device, but now denies being installed, which
  // contradicts the rest of its record.
  change('agent_runtime_skill_list', ({ skills }) => {
    const [first] = skills as [object]
    return { skills: [{ ...first, installed: false }] }
  })
  await expect(library.listInstalled()).rejects.toMatchObject(refuses('availability'))
  // Uninstalling relies on the pointerVersion of the record, and one without it is refused.
  const builtin = { ...skill!, raw: { ...skill!.raw, pointerVersion: undefined } }
  await expect(library.uninstall(builtin)).rejects.toMatchObject(refuses('counter'))
})

test('the draft of a skill is looked at and taken over, unless the agent changes it meanwhile', async () => {
  const { agent, access, commands, change } = await openCatalog()
  const previews = createSkillPreviewClient(access)
  const files = [
    { path: 'SKILL.md', content: skillText('quotes') },
    { path: 'scripts/sum.py', content: 'print(1)' },
  ]
  // The model is scripted: its turn calls the tool that writes the draft, and the id is read from
  // the result of that call.
  agent.provider.play([call('create_skill_package_preview', { files })])
  const { preview_id: previewId } = (await agent.outcome(await agent.ask('Write a skill'))).calls[0]!.result as {
    preview_id: string
  }
  // The inspection is the page's picture of the draft at revision 1. Later reads are handed it, so
  // they can notice that the draft has moved on.
  const inspection = await previews.inspectSkillPreview(previewId)
  expect(inspection.preview).toMatchObject({ identityKey: 'quotes', revision: '1', status: 'ready' })
  const read = await previews.readSkillPreviewResource({ inspection, path: 'scripts/sum.py' })
  expect(new TextDecoder().decode(read.content)).toBe('print(1)')
  // The unknown path is refused from the inspection alone. The count stays as it was, so the
  // device wasn't asked.
  const asked = commands.length
  await expect(previews.readSkillPreviewResource({ inspection, path: 'other.py' })).rejects.toThrow('no such file')
  expect(commands).toHaveLength(asked)

  const request = { previewId, expectedRevision: '1', idempotencyKey: 'first' }
  const saved = await previews.saveSkillPreview(request)
  expect(saved).toMatchObject({ createdVersion: true, skill: { name: 'quotes', installed: false } })
  // Saving has already created the version, so installing creates none and switches on the one
  // that is there. Saving also left the draft at revision 1, or the expected revision would no
  // longer fit.
  const installed = await previews.installSkillPreview({ ...request, idempotencyKey: 'second' })
  expect(installed).toMatchObject({ createdVersion: false, skill: { installed: true, enabled: true } })

  // The added line makes the content differ, and the update moves the draft past the inspection
  // made above.
  const better = [{ path: 'SKILL.md', content: skillText('quotes', 'icon: none\n') }]
  agent.provider.play([call('update_skill_package_preview', { preview_id: previewId, files: better })])
  await agent.outcome(await agent.ask('Go on'))
  // SKILL.md still exists, but the old inspection no longer describes the draft, so even this read
  // is refused.
  const late = previews.readSkillPreviewResource({ inspection, path: 'SKILL.md' })
  await expect(late).rejects.toThrow('Skill Package Preview checkout changed')

  // Altered answers: which field, its value, and what the refusal names.
  const altered: [string, unknown, string][] = [
    ['previewId', crypto.randomUUID(), 'identity'],
    ['targetSkillId', crypto.randomUUID(), 'lineage'],
    ['status', 1, 'validation state'],
    ['status', 4, 'status'],
    ['updatedAtUnixMs', 5n, 'timestamp ordering'],
    ['validationReportRef', 'none', 'object'],
  ]
  // Each round spoils one field of an otherwise good answer, so the refusal can have no other
  // cause. An update time of 5 ms, for example, lies long before the draft was created.
  for (const [field, value, word] of altered) {
    change('agent_runtime_skill_preview_inspect', ({ preview, ...rest }) => ({
      ...rest,
      preview: { ...(preview as object), [field]: value },
    }))
    const refused = previews.inspectSkillPreview(previewId)
    // The field is given as the message, so a failure tells which round it was.
    await expect(refused, field).rejects.toThrow(`violates Skill Package Preview ${word}`)
  }
})
