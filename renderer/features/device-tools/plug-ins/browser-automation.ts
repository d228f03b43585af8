/*
 * Describes the browser plug-in as plain data: one connection through a component on this
 * computer, two tools, and the permissions and texts to show. Having no MCP server and no skills,
 * it is passed over both when MCP tools are named and when the skills of a message are grouped.
 */
import { builtinBrandIconUrl } from '../icons/brand-icons.ts'
import type { PluginDefinition } from './plugin-definition.ts'

/**
 * The connection and the plug-in share this list. The tool presentations below repeat its names by
 * hand, so a new tool needs an entry there as well to be listed by toolsOfPlugin.
 */
const TOOLS = ['device.browser.observe', 'device.browser.act']

/**
 * The default connection has to be the id of one in the list, here "device". Tool texts in the
 * catalogs go before these: the name of "device.browser.act" is looked up under
 * "browserAutomation", "tools", "device_browser_act", "name".
 */
export const browserAutomationPlugin: PluginDefinition = {
  id: 'browser-automation',
  localizationKey: 'browserAutomation',
  displayName: 'Browser Automation',
  description: '查看和操作对话中打开的网页。',
  iconUrl: builtinBrandIconUrl('browser-automation'),
  version: '1.0.0',
  officialSource: { developer: 'The Chromium Authors', name: 'Chromium', url: 'https://www.chromium.org/' },
  integration: { provider: 'Quillstead' },
  providerAccess: 'available',
  defaultConnectionId: 'device',
  connections: [
    {
      kind: 'device_provider',
      id: 'device',
      displayName: '浏览器',
      description: '使用这台电脑上的浏览器，与你共用对话旁的网页。',
      availability: 'available',
      capability: 'full_duplex',
      requirements: ['敏感或高风险操作仍需要遵守 Agent 执行授权和用户确认策略。'],
      provider: {
        providerId: 'browser-use',
        nativeComponentId: 'browser-use',
        tool: 'browser_use',
        displayName: '浏览器',
        enabledTools: TOOLS,
      },
    },
  ],
  hooks: [],
  providedTools: TOOLS,
  toolPresentations: [
    {
      name: 'device.browser.observe',
      displayName: '查看网页',
      description: '读取当前标签页、页面内容、截图和可交互元素。',
    },
    {
      name: 'device.browser.act',
      displayName: '操作网页',
      description: '在授权范围内打开网页、点击、输入、滚动并管理标签页。',
    },
  ],
  features: [
    { id: 'observe', displayName: '查看网页', description: '读取当前标签页、页面内容、截图和可交互元素。' },
    { id: 'act', displayName: '操作网页', description: '打开网页、点击、输入、滚动并管理当前会话的标签页。' },
  ],
  skills: [],
  activationContributions: [
    {
      kind: 'product_capability',
      capabilityId: 'browser',
      placements: ['conversation_composer', 'conversation_quick_access'],
    },
  ],
  permissions: [
    {
      id: 'browser.page_read',
      displayName: '读取网页内容',
      description: '查看已打开网页的内容、截图和标签页状态。',
      required: true,
    },
    {
      id: 'browser.page_act',
      displayName: '操作网页',
      description: '点击、输入、跳转页面和下载文件。',
      required: true,
    },
  ],
}
