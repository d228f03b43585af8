/*
 * Builds the blocks for two team tools: a team's profile with its members, and the state of a
 * mission with its nodes. `teamMissionBlocks` picks the builder by tool key and gives null for
 * other tools or when no record can be read from the value. Both builders accept loosely shaped
 * answers, so many members are looked up under several names or in a second record. The item
 * functions turn a member or node into an entry, and give undefined for one that has nothing to be
 * called by.
 */
import { isJsonObject, type JsonObject } from '@quillstead/types/json-object'
import { listOrEmpty } from '@quillstead/types/untested-values'
import { translate } from '../../../shell/text/translate.ts'
import { toolKey } from '../presentations.ts'
import type { Family, KeyValueRow, ToolResultBlock, ToolResultEntryItem } from '../types/blocks.ts'
import { entryItem, itemsOf } from '../values/entry-items.ts'
import { formatScore, joinParts, joinTextList, listedTexts } from '../values/formats.ts'
import { amountIn, listsIn, presentIn, rawTextIn, recordIn, wordsIn } from '../values/members.ts'
import { firstNumber } from '../values/numbers.ts'
import { dataRecord, firstTrimmedText, recordOrEmpty } from '../values/readers.ts'
import { booleanTone, commonRow, entryBlocks, keyValueRow, progressTone, rowBlocks } from '../values/tones-and-rows.ts'
import { documentBlocks, namedRow, titleOf, wordLabel } from '../values/words.ts'

const MAX_ABILITIES = 6
const DEFAULT_MAX_SCORE = 5

/** Who is in a team, or how its mission goes. */
export const teamMissionBlocks: Family = (call, value) => {
  const record = dataRecord(value)
  const tool = toolKey(call)
  if (!record) return null
  if (tool === 'team_mission_team_profile') return buildTeamProfileBlocks(record)
  return tool === 'team_mission_status' ? buildTeamMissionStatusBlocks(record) : null
}

export function buildTeamProfileBlocks(record: JsonObject): ToolResultBlock[] {
  // The team may stand under `snapshot` or be the answer itself. Members such as `mission_id` and
  // `success` are still read from the outer record, so both records are needed below.
  const team = isJsonObject(record.snapshot) ? record.snapshot : record
  const profile = recordIn(team, 'team_profile')
  const policy = recordIn(team, 'assignment_policy')
  const people = listsIn(team, 'member_profiles').filter(isJsonObject)
  const version = scalarIn(team, 'version', 'snapshot_version')
  // `scalarIn` gives an empty text for a missing version, and the `&&` then keeps a lone "v" from
  // being shown.
  const snapshot = joinParts(version && `v${version}`, wordsIn(team, 'status'), wordsIn(team, 'snapshot_id'))
  return [
    ...rowBlocks(
      commonRow('status', 'status', profileStatus(record, team), booleanTone(record.success)),
      namedRow('source', wordLabel('teamSources', wordsIn(record, 'source') || wordsIn(team, 'source'))),
      namedRow('snapshot', snapshot),
      namedRow('team_id', wordsIn(team, 'team_id') || wordsIn(record, 'team_id')),
      namedRow('mission_id', wordsIn(record, 'mission_id')),
      namedRow('member_count', people.length || undefined),
    ),
    ...documentBlocks(
      titleOf('teamPositioning'),
      rawTextIn(profile, 'positioning', 'profile_description', 'description', 'summary'),
    ),
    ...rowBlocks(...teamRadarRows(profile)),
    ...entryBlocks(titleOf('teamMembers'), itemsOf(people, teamMemberItem)),
    ...rowBlocks(
      namedRow(
        'policy_version',
        scalarIn(policy, 'version', 'policy_version') || scalarIn(team, 'assignment_policy_version'),
      ),
      namedRow(
        'max_concurrent_nodes',
        amountIn(policy, 'max_concurrent_nodes') ?? amountIn(team, 'max_concurrent_nodes'),
      ),
    ),
  ]
}

export function buildTeamMissionStatusBlocks(record: JsonObject): ToolResultBlock[] {
  // Without a graph the answer is an empty list, not null: the tool is known, there is just
  // nothing to show. A stated `node_count` wins over the length of the node list, even when it is
  // 0, because of the `??`.
  const graph = presentIn(record, 'graph_summary')
  if (!isJsonObject(graph)) return []
  const mission = recordOrEmpty(graph.mission)
  const nodes = listOrEmpty(graph.nodes).filter(isJsonObject)
  const status = wordsIn(mission, 'status')
  return [
    ...rowBlocks(
      namedRow('mission', wordsIn(mission, 'title', 'id') || wordsIn(record, 'mission_id')),
      namedRow('objective', wordsIn(mission, 'objective')),
      commonRow('status', 'status', status, progressTone(status)),
      namedRow('node_count', amountIn(graph, 'node_count') ?? nodes.length),
      namedRow('edge_count', amountIn(graph, 'edge_count')),
    ),
    ...entryBlocks(titleOf('missionNodes'), itemsOf(nodes, statusNodeItem)),
  ]
}

/** What the team is good at. */
export function teamRadarRows(profile: JsonObject): KeyValueRow[] {
  // The cut to six comes before scores are checked, so an ability without a score still uses up
  // one of the six places.
  const scores = listsIn(profile, 'radar_scores').filter(isJsonObject).slice(0, MAX_ABILITIES)
  return scores.flatMap((one, index) => {
    const score = firstNumber(one.score, one.value, one.confidence)
    if (score === undefined) return []
    const label = wordsIn(one, 'label', 'axis_label', 'axis_id')
    // A maximum of 0 counts as missing here, unlike with `??`. A score of 4 without a maximum is
    // therefore shown out of 5.
    const max = amountIn(one, 'max', 'max_score') || DEFAULT_MAX_SCORE
    // Numbers follow the place in the list, not the rows shown: if the first ability has no score,
    // a nameless second one is still number 2, with the key `radar_1`.
    const shown = label || translate('desktop.toolResults.items.ability', { number: index + 1 })
    return keyValueRow(`radar_${index}`, shown, `${formatScore(score)}/${formatScore(max)}`) ?? []
  })
}

export function teamMemberItem(element: unknown, index: number): ToolResultEntryItem | undefined {
  const member = recordOrEmpty(element)
  // A member without a name is shown by its id, and one without either is left out. The body takes
  // the first text that is not empty: the member's own description, then tasks it is best for,
  // then its strengths.
  const title = wordsIn(member, 'display_name', 'name', 'member_id')
  if (!title) return undefined
  const parallel = amountIn(member, 'max_concurrent_nodes')
  return entryItem({
    key: wordsIn(member, 'member_id', 'agent_profile_id') || title || `member-${index}`,
    title,
    subtitle: wordLabel('teamRoles', wordsIn(member, 'role', 'role_label')),
    body:
      wordsIn(member, 'profile_description', 'description', 'summary') ||
      joinTextList(listsIn(member, 'best_for_tasks'), 2) ||
      joinTextList(listsIn(member, 'strengths'), 2),
    meta: [
      ...listedTexts(listsIn(member, 'capability_tags'), 4, firstTrimmedText),
      ...listedTexts(listsIn(member, 'default_toolsets'), 3, firstTrimmedText),
      parallel ? translate('desktop.toolResults.items.parallel', { count: parallel }) : '',
    ],
  })
}

function statusNodeItem(element: unknown): ToolResultEntryItem | undefined {
  const node = recordOrEmpty(element)
  const id = wordsIn(node, 'id')
  // The id stands in for a missing title, and the title for a missing id in the key. A node with
  // neither gives no entry.
  const title = wordsIn(node, 'title') || id
  const phase = wordsIn(node, 'phase')
  if (!title) return undefined
  return entryItem({
    key: id || title,
    title,
    subtitle: joinParts(wordLabel('teamRoles', wordsIn(node, 'role')), wordsIn(node, 'kind'), wordsIn(node, 'status')),
    body: phase && translate('desktop.toolResults.items.phase', { phase }),
  })
}

/**
 * An explicit `success` outweighs any status text: false reads as unavailable, and true as
 * available even if the status is "draft". Only without either is the status shown, the team's
 * before the outer record's.
 */
function profileStatus({ success, status }: JsonObject, team: JsonObject): string {
  if (success === false) return translate('desktop.toolResults.items.unavailable')
  const said = success === true ? '' : firstTrimmedText(team.status, status)
  return said || translate('desktop.toolResults.items.available')
}

/** Versions may be numbers. */
function scalarIn(record: JsonObject, ...names: string[]): string {
  // All names are tried for words before any is tried for an amount. An amount of 0 becomes "0",
  // which is truthy and so survives the `||` of the callers.
  return wordsIn(record, ...names) || String(amountIn(record, ...names) ?? '')
}
