/*
 * Turns a tool's answer into blocks by four routes, tried in a fixed order: presentation
 * templates, image generation, the event named in the answer, and last the name of the tool. The
 * first two look at the call itself, while the other two look up a builder in constant maps and
 * hand it the same unwrapped record. A null says that there was no record to build from, whereas
 * an empty list says that no builder had anything to show.
 */
import type { JsonObject } from '@quillstead/types/json-object'
import { resolveToolPresentation } from '../presentations.ts'
import type { Family, ToolResultBlock } from '../types/blocks.ts'
import type { ToolCallView } from '../types/calls.ts'
import { parseToolResultPayload } from '../values/json.ts'
import { isEmptyRecord, textIn } from '../values/members.ts'
import { toolNameKey } from '../values/names.ts'
import { dataRecord } from '../values/readers.ts'
import {
  buildAgentProfileDraftBlocks,
  buildAgentProfileTestBlocks,
  buildDesignContextBlocks,
  buildDraftResolutionBlocks,
  buildDraftSkillInstalledBlocks,
} from './agent-profiles.ts'
import { buildAutomationJobBlocks } from './automations.ts'
import { buildImageGenerationBlocks } from './generated-media.ts'
import { buildPresentationTemplateResultBlocks } from './inline.ts'
import {
  buildMissionEdgeCreatedBlocks,
  buildMissionGraphSliceBlocks,
  buildMissionGraphSummaryBlocks,
  buildMissionNodeCreatedBlocks,
  buildMissionPlanCompletedBlocks,
  buildTeamMissionStartedBlocks,
} from './missions.ts'
import {
  buildPresentationBuildBlocks,
  buildPresentationGenerationBlocks,
  buildSlideRegenerationBlocks,
} from './presentation-builds.ts'

/** Tools that tell by an event what they have done, and those of the same kind that don't name it. */
export const runtimeEventResultBlocks: Family = (call, value) => {
  // Templates get the value as it came, before any parsing, and a null from them lets the other
  // routes have their turn.
  const templates = buildPresentationTemplateResultBlocks(call, value)
  if (templates) return templates
  // An image tool ends here whatever its builder gives, so an event name in its answer isn't
  // looked at.
  if (makesImages(call)) return buildImageGenerationBlocks(parseToolResultPayload(value))

  const payload = parseToolResultPayload(value)
  // Where dataRecord finds nothing to unwrap, the payload itself is read, so event and facts may
  // stand at the top.
  const record = dataRecord(payload) ?? payload
  if (isEmptyRecord(record)) return null
  // The event goes first because it tells what has happened, not just what was called. An unknown
  // event and a builder that finds nothing both give an empty list, and either one leads on to the
  // lookup by tool name.
  const blocks = buildWorkbenchEventBlocks(eventIn(record), record)
  return blocks.length > 0 ? blocks : buildWorkbenchToolBlocks(call, record)
}

/**
 * Event names must match a key exactly, as they don't pass through toolNameKey the way tool names
 * do. A name without an entry gives an empty list, not null.
 */
export function buildWorkbenchEventBlocks(eventName: string, record: JsonObject): ToolResultBlock[] {
  return EVENTS.get(eventName)?.(record, eventName) ?? []
}

export function buildWorkbenchToolBlocks(call: ToolCallView, record: JsonObject): ToolResultBlock[] {
  const [name = '', alias = ''] = [call.name, call.presentationAlias].map(toolNameKey)
  // The call's own name is tried before its alias, and mission tools are found by the own name
  // only. With an unlisted name and an alias whose key is 'presentation_build', the build blocks
  // are shown; with the alias key 'team_mission_graph_slice' the result is empty.
  const build = [name, alias].map((key) => PRESENTATION_TOOLS.get(key)).find(Boolean) ?? MISSION_TOOLS.get(name)
  // The record's event name is still handed on, though it led to no blocks before, since some
  // builders take it as an argument.
  return build?.(record, eventIn(record)) ?? []
}

/**
 * The record comes first so that builders which need no event name can stand in the maps as they
 * are.
 */
type Builder = (record: JsonObject, eventName: string) => ToolResultBlock[]

/**
 * These four turn the arguments round for builders that want the event name first. They must stay
 * above the maps, which read them as soon as the module loads; the functions further up read the
 * maps only when called.
 */
const draft: Builder = (record, eventName) => buildAgentProfileDraftBlocks(eventName, record)
const resolution: Builder = (record, eventName) => buildDraftResolutionBlocks(eventName, record)
const jobs: Builder = (record, eventName) => buildAutomationJobBlocks(eventName, record)
const generation: Builder = (record, eventName) => buildPresentationGenerationBlocks(eventName, record)

/**
 * Several events may share a builder, which then tells them apart by the event name it receives.
 */
const EVENTS: ReadonlyMap<string, Builder> = new Map([
  ['agent_profile_design_context', buildDesignContextBlocks],
  ['agent_profile_draft_requested', draft],
  ['agent_profile_design_draft_requested', draft],
  ['agent_profile_draft_saved', draft],
  ['agent_profile_design_draft_saved', draft],
  ['agent_profile_draft_skill_installed', buildDraftSkillInstalledBlocks],
  ['agent_profile_draft_skill_install_resolution_required', resolution],
  ['agent_profile_test_resolution_required', resolution],
  ['agent_profile_test_completed', buildAgentProfileTestBlocks],
  ['automation_job_created', jobs],
  ['automation_job_updated', jobs],
  ['automation_job_removed', jobs],
  ['automation_job_listed', jobs],
  ['presentation_generation_completed', generation],
  ['presentation_generation_failed', generation],
  ['presentation_generation_cancelled', generation],
  ['presentation_build_completed', buildPresentationBuildBlocks],
  ['presentation_slide_regenerated', buildSlideRegenerationBlocks],
  ['team_mission_started', buildTeamMissionStartedBlocks],
  ['team_mission_node_created', buildMissionNodeCreatedBlocks],
  ['team_mission_edge_created', buildMissionEdgeCreatedBlocks],
  ['team_mission_plan_completed', buildMissionPlanCompletedBlocks],
])

/** These are known by either of their names. */
const PRESENTATION_TOOLS: ReadonlyMap<string, Builder> = new Map([
  ['artifact.presentation.build@1', buildPresentationBuildBlocks],
  ['artifact.presentation.build@2', buildPresentationBuildBlocks],
  ['artifact.presentation.build@3', buildPresentationBuildBlocks],
  ['artifact.presentation.update@1', buildPresentationBuildBlocks],
  ['artifact.presentation.update@2', buildPresentationBuildBlocks],
  ['presentation_build', buildPresentationBuildBlocks],
  ['presentation_update', buildPresentationBuildBlocks],
  ['quillstead_presentation_build', buildPresentationBuildBlocks],
  ['quillstead_presentation_generate', generation],
  ['quillstead_presentation_regenerate_slide', buildSlideRegenerationBlocks],
])

/**
 * Apart from the presentation tools because an alias doesn't count here. The graph summary and the
 * graph slice have no entry among the events, so this map is their only way to a builder.
 */
const MISSION_TOOLS: ReadonlyMap<string, Builder> = new Map([
  ['team_mission_node_create', buildMissionNodeCreatedBlocks],
  ['team_mission_edge_create', buildMissionEdgeCreatedBlocks],
  ['team_mission_plan_complete', buildMissionPlanCompletedBlocks],
  ['team_mission_graph_summary', buildMissionGraphSummaryBlocks],
  ['team_mission_graph_slice', buildMissionGraphSliceBlocks],
])

/**
 * Looks only at the top level of the record it is given, so callers unwrap the answer first.
 */
function eventIn(record: JsonObject): string {
  return textIn(record, 'quillstead_event')
}

/**
 * Compares the wireName of the resolved presentation, not the call's name, so every name that
 * resolves to that presentation counts. A tool without a presentation gives undefined there and
 * thus false.
 */
function makesImages({ name, presentationAlias }: ToolCallView): boolean {
  return (
    resolveToolPresentation(toolNameKey(name), toolNameKey(presentationAlias))?.wireName === 'image_generation_tool'
  )
}
