/*
 * Describes the Figma plug-in as plain data, with three ways to connect: a reader in the desktop
 * app, a canvas writer, and a remote server that is still to come. Its server names let
 * findPluginMcpTool recognize a namespaced tool and give it the texts below. Its skills let
 * groupComposerRuntimeSkills show the plug-in in place of the single skills of a message. The
 * three lists of tools are combined to say what each connection enables and what the plug-in
 * provides as a whole.
 */
import { builtinBrandIconUrl } from '../icons/brand-icons.ts'
import type { PluginDefinition } from './plugin-definition.ts'

/**
 * Both the desktop reader and the remote server enable these, so a change here reaches both. Names
 * have to be in lower case, since findPluginMcpTool lowers the name it is asked for and then
 * compares it exactly with those of the presentations.
 */
const READER_TOOLS = [
  'get_design_context',
  'get_metadata',
  'get_screenshot',
  'get_variable_defs',
  'get_code_connect_map',
  'get_code_connect_suggestions',
  'get_figjam',
]
/**
 * Enabled by the canvas writer alone, which is the default connection. That includes the tools
 * that only read, such as "read_design", so they aren't there with the desktop reader.
 */
const WRITER_TOOLS = [
  'read_design',
  'create_design',
  'update_design',
  'edit_design',
  'inspect_design',
  'capture_design',
  'canvas_writer_status',
]
/**
 * Only the remote connection enables these, and it is marked as coming soon. They are provided and
 * presented all the same, so their names can already be shown. With the seven reader tools the
 * remote connection has ten, and the plug-in provides 7 + 7 + 3 = 17.
 */
const REMOTE_TOOLS = ['use_figma', 'create_new_file', 'generate_figma_design']

/**
 * Server names must stay distinct once punctuation is folded: here "quillstead_figma_desktop",
 * "quillstead_figma_canvas_writer" and "quillstead_figma". They are compared whole, so the last
 * one doesn't catch the other two. Tools are looked up among all presentations of the plug-in,
 * whichever of its servers is named. The skills are written without a version and stand for the
 * plug-in only if a message asks for all three, so a fourth one here would leave messages with the
 * present three ungrouped.
 */
export const figmaPlugin: PluginDefinition = {
  id: 'figma',
  localizationKey: 'figma',
  displayName: 'Figma',
  description: 'Read the designs that are open in Figma.',
  iconUrl: builtinBrandIconUrl('figma'),
  version: '2.0.1',
  officialSource: {
    developer: 'Figma',
    name: 'Figma MCP',
    url: 'https://developers.figma.com/docs/figma-mcp-server/',
  },
  integration: { provider: 'Quillstead' },
  providerAccess: 'available',
  defaultConnectionId: 'canvas_writer',
  connections: [
    {
      kind: 'mcp',
      id: 'desktop',
      displayName: 'Figma Desktop Reader',
      description: 'Connect to the MCP server running in the local Figma desktop app.',
      availability: 'available',
      capability: 'read_only',
      requirements: [
        'Open a Figma Design or FigJam file in the Figma desktop app.',
        'Switch to Dev Mode and enable the desktop MCP server.',
      ],
      mcp: {
        serverName: 'quillstead-figma-desktop',
        displayName: 'Figma Desktop MCP',
        url: 'http://127.0.0.1:3845/mcp',
        auth: 'none',
        enabledTools: READER_TOOLS,
      },
    },
    {
      kind: 'mcp',
      id: 'canvas_writer',
      displayName: 'Quillstead Canvas Writer',
      description:
        'Read and iteratively edit native designs in the current Figma file through the Quillstead Companion.',
      availability: 'available',
      capability: 'full_duplex',
      requirements: [
        'Install the bundled Quillstead Canvas Writer development plugin in Figma.',
        'Import and run Quillstead Canvas Writer from Figma Design mode, not Dev Mode.',
        'Open the target Figma file and keep Quillstead Canvas Writer running while the Agent works.',
      ],
      mcp: {
        serverName: 'quillstead-figma-canvas-writer',
        displayName: 'Quillstead Canvas Writer MCP',
        url: 'http://127.0.0.1:3846/mcp',
        auth: 'none',
        enabledTools: WRITER_TOOLS,
      },
    },
    {
      kind: 'mcp',
      id: 'remote',
      displayName: 'Figma Remote',
      description: 'Connect through Figma OAuth without keeping the desktop app open.',
      availability: 'coming_soon',
      capability: 'full_duplex',
      requirements: [],
      mcp: {
        serverName: 'quillstead-figma',
        displayName: 'Figma Remote MCP',
        url: 'https://mcp.figma.com/mcp',
        auth: 'oauth',
        enabledTools: [...READER_TOOLS, ...REMOTE_TOOLS],
      },
    },
  ],
  hooks: [],
  providedTools: [...READER_TOOLS, ...WRITER_TOOLS, ...REMOTE_TOOLS],
  toolPresentations: [
    {
      name: 'get_design_context',
      displayName: '读取 Figma 设计上下文',
      description: '读取所选 Figma 节点的设计结构与实现上下文。',
    },
    {
      name: 'get_metadata',
      displayName: '读取 Figma 元数据',
      description: '读取 Figma 文件、页面或节点的结构化元数据。',
    },
    {
      name: 'get_screenshot',
      displayName: '获取 Figma 截图',
      description: '获取所选 Figma 设计或 FigJam 内容的截图。',
    },
    {
      name: 'get_variable_defs',
      displayName: '读取 Figma 变量',
      description: '读取所选设计使用的 Figma 变量与设计令牌。',
    },
    {
      name: 'get_code_connect_map',
      displayName: '读取 Figma Code Connect 映射',
      description: '读取 Figma 组件与代码组件之间的 Code Connect 映射。',
    },
    {
      name: 'get_code_connect_suggestions',
      displayName: '获取 Figma Code Connect 建议',
      description: '获取可用于建立 Code Connect 映射的组件建议。',
    },
    { name: 'get_figjam', displayName: '读取 FigJam 内容', description: '读取 FigJam 画布中的结构化内容。' },
    {
      name: 'read_design',
      displayName: '读取 Figma 设计稿',
      description: '列出页面，或读取任意指定页面、选区及节点的完整原生属性、文本、布局、组件、样式与变量绑定。',
    },
    {
      name: 'create_design',
      displayName: '在 Figma 中生成设计稿',
      description: '将语义化 Quillstead Design IR 编译为原生 Frame、Auto Layout、组件与设计变量。',
    },
    {
      name: 'update_design',
      displayName: '更新 Figma 设计稿',
      description: '基于稳定文档标识原子更新由 Quillstead 管理的原生设计节点。',
    },
    {
      name: 'edit_design',
      displayName: '原生编辑 Figma 节点',
      description: '通过版本化 Design Patch 修改任意指定页面中的节点属性、文本、实例属性和节点层级。',
    },
    {
      name: 'inspect_design',
      displayName: '检查 Figma 设计结构',
      description: '检查生成后的页面结构、尺寸、布局与组件关系。',
    },
    {
      name: 'capture_design',
      displayName: '获取 Figma 设计预览',
      description: '导出设计预览供 Agent 进行视觉检查和迭代修正。',
    },
    {
      name: 'canvas_writer_status',
      displayName: '检查 Canvas Writer 连接',
      description: '检查 Quillstead Canvas Writer Companion 的实时连接状态。',
    },
    {
      name: 'use_figma',
      displayName: '操作 Figma',
      description: '通过未来的 Figma Remote Provider 生成或编辑原生设计节点。',
    },
    {
      name: 'create_new_file',
      displayName: '新建 Figma 文件',
      description: '通过未来的 Figma Remote Provider 创建新的设计文件。',
    },
    {
      name: 'generate_figma_design',
      displayName: '生成 Figma 设计稿',
      description: '通过未来的 Figma Remote Provider 生成可编辑设计稿。',
    },
  ],
  features: [
    { id: 'read', displayName: '读取设计稿', description: '查看 Figma 文件、页面、选区、变量和组件信息。' },
    { id: 'author', displayName: '生成与编辑设计', description: '创建原生设计节点，并持续修改文本、布局和样式。' },
    { id: 'inspect', displayName: '检查设计结果', description: '获取设计预览并检查页面结构、尺寸和组件关系。' },
  ],
  skills: ['quillstead-product-design', 'quillstead-figma-authoring', 'quillstead-design-review'],
  activationContributions: [{ kind: 'runtime_skills', placements: ['conversation_composer'] }],
}
