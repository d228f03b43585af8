/*
 * Describes the plug-in for operating this computer as plain data: one connection through a local
 * component, a tool that observes and one that acts, the macOS permissions they need and the steps
 * to get started. It is used through the list of built-in plug-ins, where the order decides its
 * place.
 */
import { builtinBrandIconUrl } from '../icons/brand-icons.ts'
import type { PluginDefinition } from './plugin-definition.ts'

/**
 * One array serves as both the enabled and the provided tools, so the two can't drift apart. The
 * presentations are matched to it by name only, and nothing here checks that they are complete.
 */
const TOOLS = ['device.computer.observe', 'device.computer.act']

/**
 * The activation is a product capability and not runtime skills, so groupComposerRuntimeSkills
 * never puts this plug-in in place of skills. Each permission names the system page on which it is
 * granted. A tool's catalog path is made from its name, "device.computer.observe" giving
 * "device_computer_observe", so renaming a tool also moves its texts.
 */
export const computerUsePlugin: PluginDefinition = {
  id: 'computer-use',
  localizationKey: 'computerUse',
  displayName: 'Computer Use',
  description: '通过 CuaDriver 让 Agent 观察并操作本机应用、窗口、屏幕和辅助功能元素。',
  iconUrl: builtinBrandIconUrl('computer-use'),
  version: '1.0.0',
  officialSource: { developer: 'Cua', name: 'Cua', url: 'https://github.com/trycua/cua' },
  integration: { provider: 'Quillstead' },
  providerAccess: 'available',
  defaultConnectionId: 'device',
  connections: [
    {
      kind: 'device_provider',
      id: 'device',
      displayName: 'CuaDriver',
      description: '通过可独立升级的 CuaDriver MCP Provider 接入 macOS Computer Use。',
      availability: 'available',
      capability: 'full_duplex',
      requirements: [
        'macOS 首次使用时需要授予辅助功能和屏幕录制权限。',
        '敏感或高风险操作仍需要遵守 Agent 执行授权和用户确认策略。',
      ],
      provider: {
        providerId: 'cua-driver',
        nativeComponentId: 'cua-driver',
        tool: 'computer_use',
        displayName: 'CuaDriver',
        enabledTools: TOOLS,
      },
    },
  ],
  hooks: [],
  providedTools: TOOLS,
  toolPresentations: [
    {
      name: 'device.computer.observe',
      displayName: '查看电脑',
      description: '读取显示器、窗口、应用、截图、OCR 与辅助功能结构。',
    },
    {
      name: 'device.computer.act',
      displayName: '操作电脑',
      description: '在授权范围内点击、输入、滚动、切换窗口和操作本机应用。',
    },
  ],
  features: [
    { id: 'observe', displayName: '查看屏幕和应用', description: '查看窗口、屏幕画面、文字和可操作控件。' },
    { id: 'act', displayName: '操作应用', description: '点击、输入、滚动、切换窗口并操作本机应用。' },
  ],
  skills: [],
  activationContributions: [
    {
      kind: 'product_capability',
      capabilityId: 'computer',
      placements: ['conversation_composer', 'conversation_quick_access'],
    },
  ],
  permissions: [
    {
      id: 'computer.accessibility',
      displayName: '辅助功能',
      description: '用于读取和操作本机应用的可访问控件。',
      required: true,
      settingsTarget: 'accessibility',
    },
    {
      id: 'computer.screen_recording',
      displayName: '屏幕录制',
      description: '用于获取屏幕和窗口画面，以便 Agent 理解当前界面。',
      required: true,
      settingsTarget: 'screen_recording',
    },
  ],
  usage: {
    summary: '启用后，电脑按钮会出现在对话页右上角；首次操作前请完成 macOS 权限授权。',
    steps: [
      '在产品电脑操作入口检查组件状态；CuaDriver 由产品管理并独立更新。',
      '按照系统提示授予辅助功能和屏幕录制权限。',
      '从对话页右上角选择电脑操作，再告诉 Agent 要查看或操作的应用。',
    ],
  },
}
