import type {
  MissionGraph,
  MissionGraphEdge,
  MissionGraphFrame,
  MissionGraphNode,
} from '../../conversation/projections/mission-graph.ts'
import { AREA_MARGIN, layoutNodes, type PlacedNode } from './node-layout.ts'

export interface Point {
  readonly x: number
  readonly y: number
}

export interface Box extends Point {
  readonly width: number
  readonly height: number
}

/** The whole canvas. All places count from its corner. */
export interface MissionLayout {
  readonly width: number
  readonly height: number
  readonly frames: readonly FrameBox[]
  readonly nodes: readonly NodeBox[]
  readonly edges: readonly EdgePath[]
}

export interface FrameBox extends Box {
  readonly frame: MissionGraphFrame
  readonly collapsed: boolean
  readonly nodeCount: number
}

export interface NodeBox extends Box, PlacedNode {
  readonly frameId: string
}

export interface EdgePath {
  readonly id: string
  readonly source: string
  readonly target: string
  readonly className: 'is-active' | 'is-done' | 'is-blocked' | 'is-idle'
  readonly path: string
}

/** What the user has arranged. */
export interface Arrangement {
  readonly expandedIds: ReadonlySet<string>
  readonly collapsedFrameIds: ReadonlySet<string>
  readonly framePositions: ReadonlyMap<string, Point>
  /** In the area of their frame, by `nodePositionKey`. */
  readonly nodePositions: ReadonlyMap<string, Point>
}

export function nodePositionKey(frameId: string, nodeId: string): string {
  return `${frameId}\0${nodeId}`
}

export const CANVAS_MARGIN = 20
const GAP_BETWEEN_FRAMES = 58
/** All that a collapsed frame shows. */
const HEADER_HEIGHT = 88
const EMPTY_FRAME = { width: 520, height: 220 }

/** Places the frames side by side, and in them their nodes, except for what the user has moved. */
export function layoutFrames(graph: MissionGraph, arrangement: Arrangement): MissionLayout {
  const nodesOf = Map.groupBy(graph.nodes, ({ frameId }) => frameId)
  const frames: FrameBox[] = []
  const nodes: NodeBox[] = []
  let nextX = CANVAS_MARGIN
  for (const frame of graph.frames) {
    const members = nodesOf.get(frame.id) ?? []
    const area = layoutNodes(members, graph.edges, arrangement.expandedIds)
    const placed = area.nodes.map((card) => {
      const moved = arrangement.nodePositions.get(nodePositionKey(frame.id, card.node.id))
      return moved ? { ...card, localX: moved.x, localY: moved.y } : card
    })
    const { x, y } = arrangement.framePositions.get(frame.id) ?? { x: nextX, y: CANVAS_MARGIN }
    const collapsed = arrangement.collapsedFrameIds.has(frame.id)
    const width = area.width || EMPTY_FRAME.width
    frames.push({
      frame,
      x,
      y,
      // It grows with what has been moved beyond its edge.
      width: Math.max(width, ...placed.map((card) => card.localX + card.width + AREA_MARGIN)),
      height: collapsed
        ? HEADER_HEIGHT
        : Math.max(
            area.height ? HEADER_HEIGHT + area.height : EMPTY_FRAME.height,
            ...placed.map((card) => HEADER_HEIGHT + card.localY + card.height + AREA_MARGIN),
          ),
      collapsed,
      nodeCount: members.length,
    })
    if (!collapsed) {
      for (const card of placed) {
        nodes.push({ ...card, frameId: frame.id, x: x + card.localX, y: y + HEADER_HEIGHT + card.localY })
      }
    }
    nextX += width + GAP_BETWEEN_FRAMES
  }
  return {
    frames,
    nodes,
    edges: drawEdges(graph.edges, nodes),
    width: Math.max(0, ...frames.map((frame) => frame.x + frame.width)) + CANVAS_MARGIN,
    height: Math.max(0, ...frames.map((frame) => frame.y + frame.height)) + CANVAS_MARGIN,
  }
}

/** Between the ends of edges at the same node. */
const PORT_GAP = 16
/** Between a card and the ends of its edges. */
const SOURCE_GAP = 4
const TARGET_GAP = 3
/** An edge runs straight down from its source, and bends just above its target. */
const BEND = 35

function drawEdges(edges: readonly MissionGraphEdge[], boxes: readonly NodeBox[]): EdgePath[] {
  const boxOf = new Map(boxes.map((box) => [box.node.id, box]))
  const drawn = edges.flatMap((edge) => {
    const [from, to] = [boxOf.get(edge.source), boxOf.get(edge.target)]
    return from && to ? [{ edge, from, to }] : []
  })
  const startX = spreadPorts(drawn.map(({ edge, from, to }) => ({ edge, at: from, other: to })))
  const endX = spreadPorts(drawn.map(({ edge, from, to }) => ({ edge, at: to, other: from })))
  return drawn.map(({ edge: { id, source, target }, from, to }) => {
    const start = { x: startX.get(id)!, y: from.y + from.height + SOURCE_GAP }
    const end = { x: endX.get(id)!, y: to.y - TARGET_GAP }
    return { id, source, target, className: edgeClass(from.node, to.node), path: pathBetween(start, end) }
  })
}

/** Edges that begin or end at the same node stand side by side there, in the order of their other ends. */
function spreadPorts(ends: { edge: MissionGraphEdge; at: NodeBox; other: NodeBox }[]): ReadonlyMap<string, number> {
  const places = new Map<string, number>()
  for (const [{ x, width }, group] of Map.groupBy(ends, ({ at }) => at)) {
    group.sort((a, b) => a.other.x - b.other.x)
    group.forEach(({ edge }, index) => places.set(edge.id, x + width / 2 + (index - (group.length - 1) / 2) * PORT_GAP))
  }
  return places
}

function pathBetween(start: Point, end: Point): string {
  const bendY = Math.max(start.y, end.y - BEND)
  // A card that was moved above what it waits for is reached in a wide curve.
  const middle = end.y > start.y ? [(bendY + end.y) / 2, (bendY + end.y) / 2] : [start.y + BEND, end.y - BEND]
  return `M${start.x} ${start.y}V${bendY}C${start.x} ${middle[0]} ${end.x} ${middle[1]} ${end.x} ${end.y}`
}

function edgeClass(source: MissionGraphNode, target: MissionGraphNode): EdgePath['className'] {
  const statuses = [source.status, target.status]
  if (statuses.includes('running')) return 'is-active'
  if (statuses.every((status) => status === 'completed')) return 'is-done'
  return ['blocked', 'failed', 'interrupted'].includes(source.status) ? 'is-blocked' : 'is-idle'
}
