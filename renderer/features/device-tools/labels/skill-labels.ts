import type { ToolCatalogEntry } from './label-types.ts'

/** Skills, and packs of tools that come by name. */
export const skillLabelEntries: readonly ToolCatalogEntry[] = [
  { keys: ['agentmail'], iconKind: 'mail', tone: 'amber', keywords: ['agentmail', 'email'] },
  { keys: ['1password'], iconKind: 'key', tone: 'emerald', keywords: ['1password', 'password'] },
  { keys: ['arxiv'], iconKind: 'search', tone: 'blue', keywords: ['arxiv', 'paper'] },
  {
    keys: ['browser-automation', 'browser-automation-c'],
    iconKind: 'browser',
    tone: 'blue',
    keywords: ['browser', 'automation'],
  },
  { keys: ['google-workspace'], iconKind: 'package', tone: 'amber', keywords: ['google', 'workspace'] },
  { keys: ['canvas'], iconKind: 'web', tone: 'blue', keywords: ['canvas', 'lms'] },
  { keys: ['sentry'], iconKind: 'search', tone: 'blue', keywords: ['sentry'] },
  {
    keys: ['product-management-workflow'],
    iconKind: 'package',
    tone: 'amber',
    keywords: ['product', 'management', 'workflow'],
  },
  { keys: ['bioinformatics'], iconKind: 'database', tone: 'emerald', keywords: ['bioinformatics', 'genomics'] },
  { keys: ['blender-mcp'], iconKind: 'plugin', tone: 'cyan', keywords: ['blender'] },
  { keys: ['blackbox'], iconKind: 'code', tone: 'slate', keywords: ['blackbox', 'code'] },
  { keys: ['ascii-video'], iconKind: 'video', tone: 'violet', keywords: ['ascii', 'video'] },
  { keys: ['vanto-comic'], iconKind: 'image', tone: 'violet', keywords: ['comic'] },
  { keys: ['vanto-infographic'], iconKind: 'image', tone: 'violet', keywords: ['infographic'] },
  {
    keys: ['audio', 'audiocraft-audio-gener'],
    iconKind: 'audio',
    tone: 'violet',
    keywords: ['audio', 'music', 'sound'],
  },
]
