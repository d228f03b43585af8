/*
 * Describes the Gmail plug-in as plain data: one read-only connection through the user's account,
 * the tools for finding and reading mail, and their texts. With no MCP server, no skills and no
 * activation, it takes no part in naming MCP tools or in grouping skills, and toolsOfPlugin is
 * what reads its tools.
 */
import { builtinBrandIconUrl } from '../icons/brand-icons.ts'
import type { PluginDefinition } from './plugin-definition.ts'

const TOOLS = [
  'sources.list@1',
  'sources.search@1',
  'sources.read@1',
  'sources.result@1',
  'sources.attachments.list@1',
  'sources.attachments.import@1',
]

/**
 * The versions are independent values: 1.1.0 for the plug-in, 1.0.0 for the provider, and one for
 * each capability. The plug-in counts as available although its only connection is still coming
 * soon.
 */
export const gmailPlugin: PluginDefinition = {
  id: 'gmail',
  localizationKey: 'gmail',
  displayName: 'Gmail',
  description: '连接 Google 邮箱，在授权范围内查找和阅读邮件。',
  iconUrl: builtinBrandIconUrl('gmail'),
  version: '1.1.0',
  officialSource: {
    developer: 'Google',
    name: 'Gmail API',
    url: 'https://developers.google.com/workspace/gmail/api/guides',
  },
  integration: { provider: 'Quillstead' },
  providerAccess: 'available',
  defaultConnectionId: 'account',
  connections: [
    {
      kind: 'integration',
      id: 'account',
      displayName: 'Google 账号',
      description: '通过 Google 授权，将邮箱访问权限授予指定 Agent。',
      availability: 'coming_soon',
      capability: 'read_only',
      requirements: ['连接 Google 账号，并选择允许使用此邮箱的 Agent。'],
      authorization: { kind: 'browser_oauth', identity: 'user', supportsLogout: true },
      integration: {
        providerKey: 'gmail',
        providerVersion: '1.0.0',
        capabilities: [
          { key: 'gmail.messages.list', version: '1.0.0' },
          { key: 'gmail.messages.get', version: '1.0.0' },
          { key: 'gmail.messages.attachments.get', version: '1.1.0' },
        ],
        toolRefs: TOOLS,
        grantKind: 'personal_source',
      },
    },
  ],
  hooks: [],
  providedTools: TOOLS,
  toolPresentations: [
    { name: 'sources.list@1', displayName: '查看已连接应用', description: '查看当前 Agent 获得授权的邮箱。' },
    { name: 'sources.search@1', displayName: '查找邮件', description: '按关键词和条件查找邮件。' },
    { name: 'sources.read@1', displayName: '阅读邮件', description: '读取邮件正文和附件信息。' },
    { name: 'sources.result@1', displayName: '获取邮件结果', description: '获取已提交邮件查询的真实结果。' },
    { name: 'sources.attachments.list@1', displayName: '查看邮件附件', description: '查看已授权邮件中可读取的附件。' },
    {
      name: 'sources.attachments.import@1',
      displayName: '读取邮件附件',
      description: '将选中的附件保存为当前对话可使用的文件。',
    },
  ],
  features: [
    { id: 'search', displayName: '查找邮件', description: '按发件人、主题、日期和关键词查询。' },
    {
      id: 'read',
      displayName: '阅读邮件',
      description: '读取正文和附件信息；此连接不授予发送或修改邮件的权限。',
    },
  ],
  skills: [],
  activationContributions: [],
}
