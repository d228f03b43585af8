import { createHash } from 'node:crypto'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { readSkillArchive } from '@quillstead/skill-package/skill-archive'
import { expect, onTestFinished, test } from 'vitest'
import { createPluginSkillArchiveManager } from './plugin-skill-archives.ts'

test('the skills of a plug-in are packed as the agent takes them', async () => {
  const archiveRoot = mkdtempSync(path.join(tmpdir(), 'plugin-skills-'))
  onTestFinished(() => rmSync(archiveRoot, { recursive: true }))
  const packagedSkillsRoot = path.join(import.meta.dirname, '../../../resources/quillstead-plugin-skills')
  const { prepareArchives } = createPluginSkillArchiveManager({ packagedSkillsRoot, archiveRoot })

  const prepared = await prepareArchives({ pluginId: 'figma', version: '2.0.1' })
  expect(prepared).toMatchObject({ pluginId: 'figma', version: '2.0.1' })
  expect(prepared.archives.map(({ name }) => name).toSorted()).toEqual([
    'quillstead-design-review',
    'quillstead-figma-authoring',
    'quillstead-product-design',
  ])
  for (const { name, archivePath, sha256 } of prepared.archives) {
    const archive = readFileSync(archivePath)
    expect(createHash('sha256').update(archive).digest('hex')).toBe(sha256)
    expect(readSkillArchive(archive).frontMatter).toMatchObject({ name, when_to_use: expect.any(String) })
  }
  expect(await prepareArchives({ pluginId: 'figma', version: '2.0.1' })).toEqual(prepared)
  expect(await prepareArchives({ pluginId: 'gmail', version: '1.1.0' })).toMatchObject({ archives: [] })
  await expect(prepareArchives({ pluginId: '../figma', version: '1' })).rejects.toMatchObject({
    code: 'INVALID_PAYLOAD',
  })
})
