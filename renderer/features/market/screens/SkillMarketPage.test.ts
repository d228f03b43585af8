/*
 * Mounts the whole market page over scripted services and uses it as a user would, by pressing
 * visible buttons and reading visible names. `open` builds the runtime, lets a test replace parts
 * of it and removes the page when the test ends. Texts are compared in English, so the test that
 * switches to Chinese has to switch back.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { setInterfaceLocale } from '../../../shell/text/i18n.ts'
import { scriptToolServers, snapshotOf, toolServer } from '../mcp/tool-servers.fixture.ts'
import type { SkillMarketRuntime } from '../owner/market-runtime.ts'
import { sampleEntry, scriptExtensionService } from '../service/extension-service.fixture.ts'
import { localSkill, publicSkill } from '../skills/skills.fixture.ts'
import SkillMarketPage from './SkillMarketPage.vue'

beforeAll(async () => {
  await setInterfaceLocale('en-US')
  // Nothing here is ever in sight.
  vi.stubGlobal(
    'IntersectionObserver',
    class {
      observe() {}
      disconnect() {}
    },
  )
})

/**
 * A given part replaces the whole member of that name. Whoever passes `localMarket`, for instance,
 * has to bring both of its methods.
 */
async function open(parts: object = {}) {
  const servers = [snapshotOf(toolServer('Harbour-Press'), { tools: [] }), snapshotOf(toolServer('Town-Library'))]
  const browse = vi.fn(async () => [publicSkill('contracts')])
  const runtime = {
    capabilityMarket: { ...scriptToolServers(servers), listPlugins: async () => [] },
    localMarket: {
      listInstalled: async () => ({ items: [localSkill('tides')] }),
      inspect: async (skill: object) => ({ ...skill, files: [] }),
    },
    publicMarket: { listCategories: async () => [], browse },
    client: { notify() {}, trackEvent() {}, trackFailure() {}, openExternalUrl: async () => {} },
    ...parts,
  } as unknown as SkillMarketRuntime
  const page = mount(SkillMarketPage, { props: { runtime }, attachTo: document.body })
  // A page left in the document could be found by the next test, as one of them searches the whole
  // document.
  onTestFinished(() => page.unmount())
  await flushPromises()
  // Looks the buttons up anew at each call, since what is shown changes with every press.
  const buttons = () => page.findAll('button').filter((button) => button.isVisible())
  return {
    page,
    browse,
    names: () => page.findAll('.application-entry__open').flatMap((name) => (name.isVisible() ? name.text() : [])),
    buttons: () => buttons().map((button) => button.text()),
    // The text has to match exactly, and the first visible button that has it is pressed. If there
    // is none, the test fails here.
    async press(text: string) {
      await buttons()
        .find((button) => button.text() === text)!
        .trigger('click')
      await flushPromises()
    },
  }
}

test('what is on this computer has three views, and each begins afresh', async () => {
  const { page, browse, names, buttons, press } = await open()
  expect(names()).toEqual(['contracts'])
  await press('Plugins')
  expect(buttons()).not.toContain('Import local skill')

  await press('Skills')
  await press('My skills')
  expect(names()).toEqual(['tides'])
  const search = page.find('input[type="search"]')
  await search.setValue('contract')
  // While a text is being composed, Enter belongs to the input method. It must not start a search,
  // so the own skills stay in sight.
  await search.trigger('keydown', { key: 'Enter', isComposing: true })
  expect(names()).toEqual(['tides'])
  // A real Enter searches the public skills, which leads out of the view of one's own.
  await search.trigger('keydown', { key: 'Enter' })
  await flushPromises()
  expect(browse).toHaveBeenLastCalledWith(expect.objectContaining({ keyword: 'contract' }))
  expect(names()).toEqual(['contracts'])
  // One's own skills stay within reach.
  await press('My skills')
  await press('tides')
  expect(buttons()).not.toContain('Import local skill')
  await press('Back to Skill Market')

  await press('MCP Services')
  // The word typed among the skills must not carry over to the tool servers.
  expect(page.find<HTMLInputElement>('input[type="search"]').element.value).toBe('')
  expect(names()).toEqual(['Harbour-Press', 'Town-Library'])
  await press('+ Custom connection')
  // Searched in the document and not in the page, so a dialog that is rendered outside the page's
  // own element is found as well.
  expect(document.querySelector('[role="dialog"]')!.textContent).toContain('Custom MCP connection')
})

test('tool servers stand among the applications of a marketplace, except in a scene', async () => {
  const service = scriptExtensionService([sampleEntry(1, { name: 'Plain Ledger', category_slug: 'money' })])
  service.categories = [{ slug: 'money', name: 'Money', description: '' }]
  // With an extension market in the runtime, the page opens on applications and no longer on
  // public skills.
  const { page, names, press } = await open({ extensionMarket: service.client })
  expect(names()).toEqual(['Plain Ledger', 'Harbour-Press', 'Town-Library'])
  // Tool servers belong to no category, so choosing one leaves just its entries.
  await press('Money')
  expect(names()).toEqual(['Plain Ledger'])
  await press('All scenes')
  await press('Harbour-Press')
  // The detail takes the place of the list: one heading is left, and no names of entries.
  expect(page.findAll('h1').map((heading) => heading.text())).toEqual(['Harbour-Press'])
  expect(names()).toEqual([])
  await press('Back to Skill Market')
  expect(page.find('h1').text()).toBe('Applications')
})

test('skills that come with the application are told in the user’s language', async () => {
  await setInterfaceLocale('zh-CN')
  // Runs even if the test fails, so the language doesn't leak into later tests.
  onTestFinished(async () => {
    await setInterfaceLocale('en-US')
  })
  const guide = localSkill('presentation-authoring', {
    displayName: 'Presentations',
    description: 'Makes presentations',
    sourceType: 'builtin',
  })
  // Has no built-in source, so its description has to appear exactly as written.
  const own = localSkill('tides', { description: 'Knows all about tides' })
  const { page, press } = await open({
    localMarket: {
      listInstalled: async () => ({ items: [guide, own] }),
      inspect: async (skill: object) => ({ ...skill, files: [] }),
    },
  })
  await press('我的技能')
  expect(page.text()).toContain('创建和编辑可继续修改的 PowerPoint 或 PPTX')
  expect(page.text()).toContain('Knows all about tides')
  await press('演示文稿')
  // Covers the detail page as well: neither the English name nor the English description may
  // remain, whatever their capitals.
  expect(page.text()).not.toMatch(/presentations/i)
})
