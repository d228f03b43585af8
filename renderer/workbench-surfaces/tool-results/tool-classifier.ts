/*
 * Decides from a tool's name, and in places from the kind given with it, whether a call is shown
 * inline, whether its result starts expanded and what it is called. Names are brought into one
 * form by normalizeToolName and then looked up in the lists below, whose entries must be written
 * in that form. Questions to the user are read by interaction-data.ts and only handed on here.
 */
import { translate, translateValue } from '../../shell/text/translate.ts'
import {
  areInteractionArgsComplete,
  extractInteractionSubToolFromId,
  getInteractionCardProps,
  getInteractionToolData,
  INTERACTION_SUB_TOOLS,
  isInteractionSubTool,
} from './interaction-data.ts'

// How a call is shown follows from its tool's name, for tools of earlier releases too.

const INTERACTION_TOOLS = ['user_interaction_tool', 'interaction_request', ...INTERACTION_SUB_TOOLS]
const ALWAYS_INLINE = ['todo_list_tool', 'tool_pool', ...INTERACTION_TOOLS]
const WORKSPACE_TOOL = /^workspace_(read|write|edit|bash|grep|glob|ls)_tool$/
const PROTOTYPE_TOOLS = ['prototype_tool', 'file_content_tool', 'code_file_tool', 'code_edit_tool']
const EXPANDED_TOOLS = ['image_analyze', 'image_recognition_tool', 'vision_analyze', 'media_inspect']
const INLINE_RESULT_TOOLS = [
  ...EXPANDED_TOOLS,
  'tool_catalog_search',
  'tool_catalog_activate',
  'experience__search__v1',
  'experience__propose__v2',
  'feedcoop_search_tool',
  'jina_web_parser_tool',
  'rovo_read_webpage',
  'rovo_read_webpage_tool',
  'rovo_search',
  'rovo_search_tool',
  'search',
  'search_tool',
  'serper_search_tool',
  'get_current_time',
  'user_memory_remember',
  'web_fetch',
  'web_parser_tool',
  'web_search',
  'conversation_attachment_read',
  'conversation_attachment_read_structured',
  'conversation_attachment_inspect',
  'conversation_attachment_search',
  'workspace_file_list',
  'workspace_file_read',
]

/** "Web-Search@3" is "web_search". */
export function normalizeToolName(name: string): string {
  // Trimming comes first, or a trailing blank would hide the version from the pattern. '
  // Web-Search@3 ' becomes 'web-search@3', then 'web-search', then 'web_search'.
  const plain = name
    .trim()
    .toLowerCase()
    .replace(/@\d+$/, '')
    .replace(/[.\-\s]+/g, '_')
  return plain === 'system_time_current' ? 'get_current_time' : plain
}

export function isVersionedToolName(name: string): boolean {
  return /@\d+$/.test(name.trim())
}

/**
 * A middle part is required: artifact_note_create matches, artifact_create doesn't.
 */
export function isArtifactAuthoringTool(name: string): boolean {
  return /^artifact_.*_(create|update|build)$/.test(normalizeToolName(name))
}

export const toolClassifier = {
  isTodoListTool: (name: string): boolean => name === 'todo_list_tool',
  isToolPoolTool: (name: string): boolean => name === 'tool_pool',
  isInteractionTool,
  isInteractionSubTool,
  extractInteractionSubToolFromId,
  shouldShowInlineDisplay,
  isInlineToolResultTool,
  shouldDefaultExpandInlineResult: (name: string): boolean => isOneOf(EXPANDED_TOOLS, normalizeToolName(name)),
  isPrototypeTool,
  getToolDisplayName,
  areInteractionArgsComplete,
  getInteractionToolData,
  getInteractionCardProps,
}

/** The kind is what the timeline knows of the call, if anything. */
function isInteractionTool(name: string, kind?: string): boolean {
  return name !== '' && (kind === 'interaction' || isOneOf(INTERACTION_TOOLS, normalizeToolName(name)))
}

function shouldShowInlineDisplay(name: string, kind?: string): boolean {
  // Comes before the kind is looked at, so even the kind 'workspace' can't bring an authoring tool
  // inline.
  if (!name || isArtifactAuthoringTool(name)) return false
  const plain = normalizeToolName(name)
  // The version is gone from plain, so isInlineToolResultTool goes by its list alone here: 'odd@2'
  // gives false, though that function gives true when it gets 'odd@2' itself.
  return (
    isOneOf(ALWAYS_INLINE, plain) ||
    isInlineToolResultTool(plain) ||
    isTaskAgent(plain, kind) ||
    isInteractionTool(plain, kind) ||
    isPrototypeTool(plain, kind) ||
    kind === 'workspace' ||
    WORKSPACE_TOOL.test(plain)
  )
}

function isInlineToolResultTool(name: string): boolean {
  if (!name || isArtifactAuthoringTool(name)) return false
  return isVersionedToolName(name) || isOneOf(INLINE_RESULT_TOOLS, normalizeToolName(name))
}

function isPrototypeTool(name: string, kind?: string): boolean {
  const plain = normalizeToolName(name)
  // The pattern matches anywhere in the name, so my_code_edit_v2 counts too; file_content_tool is
  // known by the list alone.
  const isNamedSo = isOneOf(PROTOTYPE_TOOLS, plain) || /prototype|code_file|code_edit/.test(plain)
  return name !== '' && (kind === 'prototype' || isNamedSo)
}

function isTaskAgent(name: string, kind?: string): boolean {
  // Has to stay ahead of the next line, where both the suffix and the kind could accept this name.
  if (name === 'xiaohongshu_search_task_agent') return false
  return kind === 'task_agent' || name === 'market_insight_agent' || name.endsWith('_task_agent')
}

function getToolDisplayName(name: string): string {
  // Used when there is no label: a versioned name gets a general text, another is shown as it was
  // written, not normalized.
  const unknown = isVersionedToolName(name) ? translate('desktop.toolNames.fallbacks.call') : name
  return translateValue('desktop.toolNames.calls', normalizeToolName(name), undefined, unknown)
}

function isOneOf(names: readonly string[], name: string): boolean {
  return names.includes(name)
}
