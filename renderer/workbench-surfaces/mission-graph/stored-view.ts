/*
 * Moves the user's arrangement between the stored surface state and the maps and sets that the
 * canvas works with. Reading checks each value and falls back to a default or drops the entry, so
 * damaged storage still gives a usable view. Writing turns the collections back into plain JSON
 * values. While the view is in use, it is changed in place, and `dropGone` has to follow the graph
 * to keep it from collecting leftovers.
 */
import { membersOrNone } from '@quillstead/types/json-object'
import type { MissionGraph, MissionGraphNode } from '../../conversation/projections/mission-graph.ts'
import type { ActivityStatus } from '../../conversation/domain/snapshot.ts'
import type { SurfaceViewState } from '../surfaces/surface-types.ts'
import { nodePositionKey, type Point } from './frame-layout.ts'

/** What the user has chosen and arranged in the graph. */
export interface MissionView {
  zoom: number
  /**
   * In screen pixels: where the corner of the canvas lies, whatever the zoom.
   */
  pan: Point
  /** A node, or nothing. */
  selectedId: string
  /** Holds until the node comes to another status. */
  expansions: Map<string, { expanded: boolean; status: ActivityStatus }>
  collapsedFrameIds: Set<string>
  /**
   * By frame id, counted from the corner of the canvas.
   */
  framePositions: Map<string, Point>
  /**
   * By `nodePositionKey`, counted from the area of the frame, so nodes move along when their frame
   * is dragged.
   */
  nodePositions: Map<string, Point>
}

export const START: Point = { x: 20, y: 20 }

export function readMissionView({ zoom, selectedId, payload }: SurfaceViewState): MissionView {
  const stored = membersOrNone(payload?.['missionGraph'])
  const { x, y } = membersOrNone(stored['pan'])
  // An override without a status is dropped, since there would be nothing to tell how long it
  // holds. Anything but a stored `true` counts as folded.
  const expansions = Object.entries(membersOrNone(stored['nodeExpansionOverrides'])).flatMap(([id, override]) => {
    const { status, expanded } = membersOrNone(override)
    return typeof status === 'string' && status
      ? [[id, { status: status as ActivityStatus, expanded: expanded === true }] as const]
      : []
  })
  const collapsed = stored['collapsedFrameIds']
  return {
    zoom: Number.isFinite(zoom) && zoom > 0 ? zoom : 1,
    pan: { x: numberOr(x, START.x), y: numberOr(y, START.y) },
    selectedId: selectedId ?? '',
    expansions: new Map(expansions),
    collapsedFrameIds: new Set(Array.isArray(collapsed) ? collapsed.filter((id) => typeof id === 'string') : []),
    framePositions: readPositions(stored['framePositions']),
    nodePositions: readPositions(stored['nodePositions']),
  }
}

/** What other panels have stored stays. */
export function writeMissionView(view: MissionView, payload: SurfaceViewState['payload']): Partial<SurfaceViewState> {
  const { zoom, pan, selectedId, expansions, collapsedFrameIds, framePositions, nodePositions } = view
  const missionGraph = {
    pan,
    nodeExpansionOverrides: Object.fromEntries(expansions),
    collapsedFrameIds: [...collapsedFrameIds],
    framePositions: Object.fromEntries(framePositions),
    nodePositions: Object.fromEntries(nodePositions),
  }
  // The spread comes first, so the new `missionGraph` replaces the old one and the other keys
  // survive.
  return { zoom, selectedId, payload: { ...payload, missionGraph } }
}

/** Those at work show what they do, until the user says otherwise. */
export function isExpanded({ id, status, expandable }: MissionGraphNode, { expansions }: MissionView): boolean {
  if (!expandable) return false
  const chosen = expansions.get(id)
  // A choice made for another status is ignored: a node folded while running follows the default
  // again once it completes.
  return chosen?.status === status ? chosen.expanded : status === 'running'
}

/** Forgets what was arranged for frames and nodes that are gone. */
export function dropGone(view: MissionView, { frames, nodes }: Pick<MissionGraph, 'frames' | 'nodes'>): void {
  const frameIds = new Set(frames.map(({ id }) => id))
  const nodeOf = new Map(nodes.map((node) => [node.id, node]))
  // Node places hang on frame and node together, so a node that turns up in another frame loses
  // its old place.
  const places = new Set(nodes.map(({ frameId, id }) => nodePositionKey(frameId, id)))
  // Deleting the current entry while iterating is allowed for sets and maps, so no copy is needed.
  for (const id of view.collapsedFrameIds) if (!frameIds.has(id)) view.collapsedFrameIds.delete(id)
  for (const id of view.framePositions.keys()) if (!frameIds.has(id)) view.framePositions.delete(id)
  for (const key of view.nodePositions.keys()) if (!places.has(key)) view.nodePositions.delete(key)
  for (const [id, { status }] of view.expansions) {
    const node = nodeOf.get(id)
    // Removing outdated choices matters beyond tidiness: otherwise one made during a first run
    // would come back to life when the node runs again.
    if (!node?.expandable || node.status !== status) view.expansions.delete(id)
  }
  if (!nodeOf.has(view.selectedId)) view.selectedId = ''
}

function readPositions(value: unknown): Map<string, Point> {
  const positions = Object.entries(membersOrNone(value)).flatMap(([id, position]) => {
    const { x, y } = membersOrNone(position)
    // `Number.isFinite` doesn't convert, so a string such as "5" is refused, and one bad
    // coordinate drops the whole position.
    return Number.isFinite(x) && Number.isFinite(y) ? [[id, { x: Number(x), y: Number(y) }] as const] : []
  })
  return new Map(positions)
}

function numberOr(value: unknown, fallback: number): number {
  return typeof value === 'number' && Number.isFinite(value) ? value : fallback
}
