/*
 * Lays out the answers about team missions: started, extended by a node or an edge, planned, or
 * read as a summary or a slice. The builders share a pattern of rows for state and size first,
 * then lists of nodes, edges or approvals made by the item functions. Summary and slice fall back
 * to Chinese member names when their structured part is missing. Unusable nodes and edges yield
 * undefined, so they don't become entries.
 */
import { isJsonObject, type JsonObject } from '@quillstead/types/json-object'
import { translate } from '../../../shell/text/translate.ts'
import type { KeyValueRow, ToolResultBlock, ToolResultEntryItem } from '../types/blocks.ts'
import { entryItem, itemsOf } from '../values/entry-items.ts'
import { joinParts } from '../values/formats.ts'
import { isEmptyRecord, listsIn, numberIn, presentIn, rawTextIn, recordIn, textIn } from '../values/members.ts'
import { recordOrEmpty } from '../values/readers.ts'
import {
  booleanTone,
  commonRow,
  entryBlocks,
  lifecycleTone,
  note,
  rowBlocks,
  textBlocks,
} from '../values/tones-and-rows.ts'
import { namedRow, titleOf, wordLabel } from '../values/words.ts'

// A team mission is a graph of nodes, on which members of a team work, with dependencies between them.

export function buildTeamMissionStartedBlocks(record: JsonObject): ToolResultBlock[] {
  // An absent node is read as an empty record, from which missionNodeItem makes no entry; the rows
  // are still built.
  const node = recordOrEmpty(record.node)
  const submission = textIn(record, 'submission_status')
  const task = textIn(record, 'task_status')
  const awaitsFinal = presentIn(record, 'await_final_deliverable')
  // Submission and task have a state each, so both are shown with a tone of their own. The ids of
  // node and run lie in nested records, unlike those of the mission, the conversation and the
  // task.
  return [
    ...rowBlocks(
      namedRow('submission_status', submission, lifecycleTone(submission)),
      namedRow('task_status', task, lifecycleTone(task)),
      missionRow(record),
      namedRow('conversation_id', textIn(record, 'conversation_id')),
      namedRow('task_id', textIn(record, 'task_id')),
      namedRow('node_id', textIn(node, 'node_id')),
      namedRow('run_id', textIn(recordOrEmpty(record.run), 'run_id')),
      ...sizeRows(graphSummary(record)),
      namedRow('await_final', awaitsFinal, booleanTone(awaitsFinal)),
    ),
    ...textBlocks(rawTextIn(record, 'message'), 'muted'),
    ...entryBlocks(titleOf('startNode'), itemsOf([node], missionNodeItem)),
  ]
}

/**
 * Without a node in the answer there are no blocks at all, not even the row for success, because
 * the created node is the whole point of this answer.
 */
export function buildMissionNodeCreatedBlocks(record: JsonObject): ToolResultBlock[] {
  const node = recordOrEmpty(record.node)
  if (isEmptyRecord(node)) return []
  return [
    ...rowBlocks(successRow(record), missionRow(record), ...sizeRows(graphSummary(record))),
    ...entryBlocks(titleOf('createdNode'), itemsOf([node], missionNodeItem)),
  ]
}

/**
 * Follows the same rule as for nodes: no edge, no blocks.
 */
export function buildMissionEdgeCreatedBlocks(record: JsonObject): ToolResultBlock[] {
  const edge = recordOrEmpty(record.edge)
  if (isEmptyRecord(edge)) return []
  return [
    ...rowBlocks(successRow(record), missionRow(record), ...sizeRows(graphSummary(record))),
    ...entryBlocks(titleOf('createdEdge'), itemsOf([edge], missionEdgeItem)),
  ]
}

/**
 * Works without approval requests as well, since the rows don't depend on them. A plan may start
 * its ready nodes by itself, which is shown as a row of its own.
 */
export function buildMissionPlanCompletedBlocks(record: JsonObject): ToolResultBlock[] {
  const startsItself = presentIn(record, 'auto_start_ready_nodes')
  return [
    ...rowBlocks(
      successRow(record),
      missionRow(record),
      missionStatusRow(textIn(record, 'mission_status')),
      ...sizeRows(graphSummary(record)),
      namedRow('auto_start', startsItself, booleanTone(startsItself)),
    ),
    ...entryBlocks(titleOf('approvals'), itemsOf(listsIn(record, 'approval_requests'), approvalRequestItem)),
  ]
}

export function buildMissionGraphSummaryBlocks(record: JsonObject): ToolResultBlock[] {
  const graph = graphSummary(record)
  // Without a structured summary, the members with Chinese names are tried, and the remark says
  // what the answer was about.
  if (isEmptyRecord(graph)) return buildMissionTextFallbackBlocks(record, titleOf('missionSummary'))
  const mission = recordOrEmpty(graph.mission)
  // The mission is named by its title if it has one, then by the id inside the graph, and last by
  // the id on the record itself.
  return [
    ...rowBlocks(
      successRow(record),
      namedRow('mission', textIn(mission, 'title', 'mission_id') || textIn(record, 'mission_id')),
      missionStatusRow(textIn(mission, 'status')),
      ...sizeRows(graph),
      namedRow('nodes_omitted', numberIn(graph, 'nodes_omitted')),
    ),
    ...entryBlocks(titleOf('missionNodes'), itemsOf(graph.nodes, missionNodeItem)),
  ]
}

/**
 * Shows a part of the graph. Unlike the summary, it lists edges besides nodes and tells whether
 * more can be read.
 */
export function buildMissionGraphSliceBlocks(record: JsonObject): ToolResultBlock[] {
  const slice = recordIn(record, 'graph_slice')
  if (isEmptyRecord(slice)) return buildMissionTextFallbackBlocks(record, titleOf('missionDetails'))
  const nodes = listsIn(slice, 'nodes')
  const edges = listsIn(slice, 'edges')
  const hasMore = presentIn(slice, 'has_more')
  // Stated counts win over the lengths of the lists: with a node_count of 12 and 3 nodes the row
  // says 12, and without it 3.
  return [
    ...rowBlocks(
      successRow(record),
      namedRow('mission_id', textIn(record, 'mission_id') || textIn(slice, 'mission_id')),
      namedRow('node_count', numberIn(slice, 'node_count') ?? nodes.length),
      namedRow('edge_count', numberIn(slice, 'edge_count') ?? edges.length),
      namedRow('has_more', hasMore, booleanTone(hasMore)),
    ),
    ...entryBlocks(titleOf('missionNodes'), itemsOf(nodes, missionNodeItem)),
    ...entryBlocks(titleOf('missionEdges'), itemsOf(edges, missionEdgeItem)),
  ]
}

/** Some answers name their members in Chinese. */
export function buildMissionTextFallbackBlocks(record: JsonObject, remark: string): ToolResultBlock[] {
  // Read once and used twice, for the text of the row and for its tone.
  const status = textIn(record, '状态')
  // These members are plain text, so even sizes and omitted nodes are read as text and not as
  // numbers.
  const rows = rowBlocks(
    namedRow('result', textIn(record, '结果')),
    namedRow('mission', textIn(record, '任务')),
    commonRow('status', 'status', status, lifecycleTone(status)),
    namedRow('graph', textIn(record, '当前任务图', '当前切片')),
    namedRow('nodes', textIn(record, '节点概况', '节点')),
    namedRow('edges', textIn(record, '依赖')),
    namedRow('nodes_omitted', textIn(record, '省略节点')),
    namedRow('has_more', textIn(record, '更多节点')),
  )
  // The remark only accompanies rows. If none of the Chinese names occurs, the result is empty and
  // not a lonely remark.
  return rows.length > 0 ? [...rows, note(remark)] : []
}

/**
 * Needs a title or at least an id, which then serves as the title. Kind, objective and assignee
 * are taken from the node itself first and from its metadata second, so a node that keeps them in
 * either place reads the same.
 */
export function missionNodeItem(element: unknown, index: number): ToolResultEntryItem | undefined {
  const node = recordOrEmpty(element)
  const metadata = recordOrEmpty(node.metadata)
  const id = textIn(node, 'node_id', 'id')
  const title = textIn(node, 'title') || id
  if (!title) return undefined
  const kind = textIn(node, 'kind') || textIn(metadata, 'node_kind')
  // The index is used for the key only when a node has a title but no id.
  return entryItem({
    key: id || `node-${index}`,
    title,
    subtitle: joinParts(wordLabel('nodeKinds', kind), textIn(node, 'status')),
    body: textIn(node, 'objective') || textIn(metadata, 'task_objective'),
    meta: [
      id,
      textIn(node, 'assignee_member_id') || textIn(metadata, 'assignee_member_id'),
      textIn(node, 'assignee_profile_id'),
      textIn(metadata, 'work_type'),
    ],
  })
}

/**
 * An edge is titled by its two ends, so n1 and n2 give "n1 -> n2". If an end is missing, the id
 * serves as the title, and without an id the edge is dropped.
 */
export function missionEdgeItem(element: unknown): ToolResultEntryItem | undefined {
  const edge = recordOrEmpty(element)
  const id = textIn(edge, 'edge_id', 'id')
  const from = textIn(edge, 'from_node_id', 'source')
  const to = textIn(edge, 'to_node_id', 'target')
  const title = from && to ? `${from} -> ${to}` : id
  // The key may rely on both ends when there is no id, because a title without an id can only have
  // come from them.
  return title
    ? entryItem({ key: id || `${from}-${to}`, title, subtitle: textIn(edge, 'kind'), meta: [id] })
    : undefined
}

/**
 * Tests the element itself instead of reading it as an empty record: the title below ends in a
 * numbered phrase, so something that is no record would otherwise turn into an entry.
 */
export function approvalRequestItem(element: unknown, index: number): ToolResultEntryItem | undefined {
  if (!isJsonObject(element)) return undefined
  // The scope is the last resort for an id, yet for the title it comes before the id. With only
  // request_id "r1", key and title are both "r1"; an empty record at index 2 gets the key
  // approval-2 and the number 3.
  const id = textIn(element, 'id', 'request_id', 'scope')
  return entryItem({
    key: id || `approval-${index}`,
    title:
      textIn(element, 'title', 'scope') || id || translate('desktop.toolResults.items.approval', { number: index + 1 }),
    subtitle: textIn(element, 'status', 'state', 'kind'),
    body: textIn(element, 'message', 'reason', 'description'),
    meta: [textIn(element, 'node_id'), textIn(element, 'assignee_member_id')],
  })
}

function graphSummary(record: JsonObject): JsonObject {
  return recordIn(record, 'graph_summary')
}

function successRow({ success }: JsonObject): KeyValueRow | undefined {
  return commonRow('status', 'status', success, booleanTone(success))
}

function missionRow(record: JsonObject): KeyValueRow | undefined {
  return namedRow('mission_id', textIn(record, 'mission_id'))
}

/**
 * Uses the label for the status of a task, the same one as in the blocks for a started mission.
 */
function missionStatusRow(status: string): KeyValueRow | undefined {
  return namedRow('task_status', status, lifecycleTone(status))
}

/**
 * Sizes that are not stated may leave undefined in the list, which rowBlocks accepts, so callers
 * spread it without a check.
 */
function sizeRows(graph: JsonObject): Array<KeyValueRow | undefined> {
  return [namedRow('node_count', numberIn(graph, 'node_count')), namedRow('edge_count', numberIn(graph, 'edge_count'))]
}
