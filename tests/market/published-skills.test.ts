/*
 * Checks the published skills from the service to the agent's device. openMarket joins a test
 * service, a signed-in client, the archive downloader and the catalog of a device, so that
 * browsing, reading and installing run through one market object. What is installed lands in the
 * same catalog that is asked afterwards for the skills on offer. The last test takes one script
 * from the resources and runs it by itself on small tables.
 */
import { execFile } from 'node:child_process'
import { writeFile } from 'node:fs/promises'
import path from 'node:path'
import { promisify } from 'node:util'
import { expect, test } from 'vitest'
import { signInByCode, startTestService } from '../../platform/cloud/service.fixture.ts'
import { createPublicSkillMarket } from '../../renderer/features/market/service/public-skill-market.ts'
import { SkillMarketPublicApi } from '../../renderer/features/market/service/skill-market-api.ts'
import { createRuntimeSkillCatalog } from '../../renderer/features/plugins/skills/runtime-skill-catalog.ts'
import type { HttpClient } from '../../renderer/shell/http/http-client.ts'
import { createQuillsteadSkillArchiveDownloader } from '../../shell/skills/skill-archive-downloader.ts'
import { openAgentWithSkills } from './device-skills.ts'

const resourcesRoot = path.join(import.meta.dirname, '../../resources')

/** The page's market over the real service, shell and device. */
async function openMarket(language: string) {
  // Each call starts a device and a service of its own, so nothing that one test installs is seen
  // by another.
  const { agent, access } = await openAgentWithSkills()
  const catalog = createRuntimeSkillCatalog(access)
  const service = await startTestService(undefined, undefined, { resourcesRoot })
  const token = await signInByCode(service)
  const ask = async (route: string, body?: object) => {
    // The `accept-language` header goes with every request of the client, and it decides in which
    // language the skills are named.
    const { status, json } = await service.ask(route, { token, body, headers: { 'accept-language': language } })
    // Any status but 200 becomes a rejection that names the route, so a test fails at the request
    // and not at a later comparison.
    return status === 200 ? json : Promise.reject(new Error(`${route}: ${status}`))
  }
  const client = {
    get: (address: string) => ask(`GET ${address}`),
    post: (address: string, body: object) => ask(`POST ${address}`, body),
  }
  const { downloadSkillArchiveToTemp: download } = createQuillsteadSkillArchiveDownloader({
    net: {
      async fetch(address) {
        // The address is split up because the request is injected into the service without a
        // network: the path becomes the route, and the host travels as a header.
        const url = new URL(address as string | URL)
        const { statusCode, rawPayload } = await service.app.inject({ url: url.pathname, headers: { host: url.host } })
        // The status is passed on with the bytes, so the downloader can tell a refusal from an
        // archive.
        return new Response(new Uint8Array(rawPayload), { status: statusCode })
      },
    },
    tempRoot: agent.workspace,
  })
  const market = createPublicSkillMarket(() => {}, {
    api: new SkillMarketPublicApi(client as unknown as HttpClient),
    download: (request) => download({ ...request }),
    importArchive: catalog.importRuntimeSkillArchive,
  })
  return { market, catalog, agent }
}

test.each(['en-US', 'zh-CN'])('every published skill is found, read, installed and offered: %s', async (language) => {
  const { market, catalog } = await openMarket(language)
  const published = await market.browse({ limit: 50 })
  expect(published).toHaveLength(6)
  const isChinese = ({ displayName }: { displayName: string }) => /\p{Script=Han}/u.test(displayName)
  // One Han character in the name is enough to count as Chinese. So in Chinese each name needs at
  // least one, and in English none may have any.
  expect(published.every((skill) => isChinese(skill) === (language === 'zh-CN'))).toBe(true)

  for (const skill of published) {
    const { files } = await market.inspect(skill)
    expect(files.find((file) => file.path === 'SKILL.md')).toMatchObject({ truncated: false, isBinary: false })
    expect(await market.install({ skill })).toMatchObject({ name: skill.name, displayName: skill.displayName })
  }
  const offered = await catalog.listSelectableRuntimeSkills()
  const told = ({ name, description }: { name: string; description: string }) => `${name}: ${description}`
  // Compares names and descriptions in both directions: a skill missing on the device fails as
  // much as one too many, or one whose description was changed on the way.
  expect(offered.map(told).toSorted()).toEqual(published.map(told).toSorted())
})

test('skills are found by their category and by words of either language', async () => {
  const { market } = await openMarket('en-US')
  const find = async (query: object) => (await market.browse(query)).map(({ name }) => name)
  const categories = await market.listCategories()
  const found = await Promise.all(categories.map(({ slug: category }) => find({ category })))
  // Sorted lists keep duplicates, so this holds only if each skill is in exactly one category. One
  // in two categories would appear twice on the left, and one in none would be missing there.
  expect(found.flat().toSorted()).toEqual((await find({})).toSorted())
  // The case of the letters doesn't matter. The next query is in Chinese although the market was
  // opened in English.
  expect(await find({ keyword: 'LEASE contract' })).toEqual(['read-contract'])
  expect(await find({ keyword: '发票' })).toEqual(['receipts-to-expenses'])
  expect(await find({ limit: 1 })).toHaveLength(1)
  expect(await find({ keyword: 'nothing of the kind' })).toEqual([])
})

test('the script that checks tables finds what is wrong, and adds up numbers of both kinds', async () => {
  const { agent } = await openMarket('en-US')
  const script = path.join(resourcesRoot, 'market-skills/check-table/scripts/check-table.mjs')
  const check = async (text: string) => {
    const table = path.join(agent.workspace, 'table.csv')
    await writeFile(table, text)
    // Run as a process of its own with the Node.js that runs the test. An exit code other than 0
    // rejects, so a table with faults must still end in 0.
    return (await promisify(execFile)(process.execPath, [script, table])).stdout
  }
  const european = await check(
    'Name;Day;Price\r\nAnn;01.03.2026;1.200\r\n"Ben ""B""";;12,50\r\nAnn;01.03.2026;1.200\r\n',
  )
  // The head is row 1, so Ann's two rows are 2 and 4. The dot parts thousands and the comma
  // decimals: 1200 + 12.5 + 1200 = 2412.5.
  expect(european).toContain('The same row again (1): row 4 like row 2')
  expect(european).toContain('Empty (1): row 3')
  expect(european).toContain('sum 2412.5, least 12.5')
  // Only the prices count as numbers; dates such as 01.03.2026 don't.
  expect(european.match(/Numbers:/g)).toHaveLength(1)
  const other = await check('City,Price\nRome,"1,200"\nrome ,$12.50\n"Oslo\nCentre",n/a,x\nBern,1\nBern,2\n')
  // Here the comma parts thousands and a currency sign is allowed: 1200 + 12.5 + 1 + 2 = 1215.5,
  // with n/a left out.
  expect(other).toContain('sum 1215.5')
  expect(other).toContain('Written in different ways (1): Rome / rome')
  // The line break inside the quoted "Oslo Centre" doesn't begin a new row. So it is row 4, with
  // three cells under a head of two.
  expect(other).toContain('Another number of cells than the head (1): row 4')
  expect(other).toContain('No number (1): row 4 n/a')
})
