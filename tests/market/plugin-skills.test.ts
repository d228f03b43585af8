/*
 * Takes the skills of one plug-in through the archive manager, the sync and the catalog of a
 * device with an agent. Switching on brings them into the catalog, doing so again changes nothing,
 * and switching off takes them out of the offer. Each step builds on the one before, so their
 * order matters.
 */
import path from 'node:path'
import { expect, test } from 'vitest'
import { createPluginSkillArchiveManager } from '../../platform/native-device-host/components/plugin-skill-archives.ts'
import { builtinPluginDefinitions } from '../../renderer/features/device-tools/index.ts'
import { createPluginSkillSync } from '../../renderer/features/plugins/plugin-skills.ts'
import { createRuntimeSkillCatalog } from '../../renderer/features/plugins/skills/runtime-skill-catalog.ts'
import { openAgentWithSkills } from './device-skills.ts'

test('the agent has the skills of a plug-in as long as that is on', async () => {
  const { agent, access } = await openAgentWithSkills()
  const catalog = createRuntimeSkillCatalog(access)
  const { prepareArchives } = createPluginSkillArchiveManager({
    packagedSkillsRoot: path.join(import.meta.dirname, '../../resources/quillstead-plugin-skills'),
    archiveRoot: path.join(agent.workspace, 'archives'),
  })
  const sync = createPluginSkillSync({ catalog, prepareArchives })
  // The names and the version come from the plug-in's definition, so a skill added there is
  // covered here too.
  const { id: pluginId, version, skills: skillNames } = builtinPluginDefinitions.find(({ id }) => id === 'figma')!
  const request = { pluginId, version, skillNames }

  expect(await sync({ ...request, enabled: true })).toMatchObject({ changed: true, skills: skillNames.toSorted() })
  const offered = await catalog.listSelectableRuntimeSkills()
  // Other skills may be offered as well, but each of these has to be there in version 1.
  expect(offered.map(({ name, origin, skillRef }) => [name, origin, skillRef])).toEqual(
    expect.arrayContaining(skillNames.map((name) => [name, 'plugin', `${name}@1`])),
  )
  // Each page does it anew.
  expect(await sync({ ...request, enabled: true })).toMatchObject({ changed: false })
  expect(await sync({ ...request, enabled: false })).toMatchObject({ changed: true })
  const left = await catalog.listSelectableRuntimeSkills()
  expect(left.filter(({ origin }) => origin === 'plugin')).toEqual([])
})
