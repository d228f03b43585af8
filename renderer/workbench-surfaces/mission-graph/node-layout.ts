/*
 * Computes where the cards of one frame stand, relative to that frame's area. Each node first gets
 * a depth from its dependencies, nodes of equal depth form a layer, and the layers are stacked
 * from the top, each centered on the widest one. Nothing is kept between calls, and positions the
 * user has changed are not known here.
 */
import type { MissionGraphEdge, MissionGraphNode } from '../../conversation/projections/mission-graph.ts'

/** A node in the area of its frame. */
export interface PlacedNode {
  readonly node: MissionGraphNode
  readonly localX: number
  readonly localY: number
  readonly width: number
  readonly height: number
  readonly expanded: boolean
}

export interface NodeArea {
  readonly width: number
  readonly height: number
  readonly nodes: readonly PlacedNode[]
}

const FOLDED = { width: 184, height: 164 }
const UNFOLDED = { width: 390, height: 540 }
const GAP_IN_LAYER = 14
const GAP_BETWEEN_LAYERS = 42
export const AREA_MARGIN = 22

/**
 * The order from left to right within a layer.
 */
const KIND_ORDER = { root: 0, worker: 1, verifier: 2, approval: 3, synthesis: 4 }

/** Places nodes in layers, each below all that it waits for. */
export function layoutNodes(
  nodes: readonly MissionGraphNode[],
  edges: readonly MissionGraphEdge[],
  expandedIds: ReadonlySet<string>,
): NodeArea {
  if (nodes.length === 0) return { width: 0, height: 0, nodes: [] }
  const depthOf = measureDepths(nodes, edges)
  // Groups come in the order in which their depths first turn up, so they have to be sorted.
  // Depths may skip numbers, as in a circle, without leaving an empty row.
  const layers = [...Map.groupBy(nodes, ({ id }) => depthOf.get(id)!)]
    .sort(([one], [other]) => one - other)
    .map(([, layer]) => layer.toSorted(compareInLayer).map((node) => ({ node, ...sizeOf(node, expandedIds) })))
  const widths = layers.map(
    (layer) => layer.reduce((sum, { width }) => sum + width, 0) + GAP_IN_LAYER * (layer.length - 1),
  )
  const widest = Math.max(1, ...widths)

  let y = AREA_MARGIN
  const placed = layers.flatMap((layer, index) => {
    // Centers the layer: 184 wide under a widest of 390, it begins at 22 + 103 = 125.
    let x = AREA_MARGIN + (widest - widths[index]!) / 2
    const row = layer.map((card): PlacedNode => {
      const here = { ...card, localX: x, localY: y }
      x += card.width + GAP_IN_LAYER
      return here
    })
    // The tallest card sets the distance, so one unfolded card pushes down the whole next layer.
    y += Math.max(...layer.map(({ height }) => height)) + GAP_BETWEEN_LAYERS
    return row
  })
  // The last layer has added a gap with nothing below it, which is taken off again: a single
  // folded card gives 22 + 164 + 22 = 208.
  return {
    width: Math.ceil(widest + 2 * AREA_MARGIN),
    height: Math.ceil(y - GAP_BETWEEN_LAYERS + AREA_MARGIN),
    nodes: placed,
  }
}

/** How many others a node has to wait for, one after the other. Of those that wait for each other the first gives way. */
function measureDepths(
  nodes: readonly MissionGraphNode[],
  edges: readonly MissionGraphEdge[],
): ReadonlyMap<string, number> {
  const before = new Map(nodes.map(({ id, dependencyIds }) => [id, new Set(dependencyIds)]))
  // Dependencies come from both the nodes and the edges, and the set keeps one of each. Edges to
  // nodes of other frames find no entry and are passed over.
  for (const { source, target } of edges) before.get(target)?.add(source)
  const depths = new Map<string, number>()
  const onTheWay = new Set<string>()

  function measure(id: string): number {
    const known = depths.get(id)
    if (known !== undefined) return known
    // Without this a circle would recurse forever. The node met again counts as 0, so the result
    // for a circle depends on which of its nodes is measured first.
    if (onTheWay.has(id)) return 0
    onTheWay.add(id)
    let depth = 0
    for (const source of before.get(id)!) {
      // Ids from outside this area must be skipped, as they have no set to look up.
      if (source !== id && before.has(source)) depth = Math.max(depth, measure(source) + 1)
    }
    onTheWay.delete(id)
    depths.set(id, depth)
    return depth
  }

  for (const { id } of nodes) measure(id)
  return depths
}

function compareInLayer(one: MissionGraphNode, other: MissionGraphNode): number {
  // The id decides last, so equal nodes don't swap places when the input order changes.
  return (
    KIND_ORDER[one.kind] - KIND_ORDER[other.kind] || one.createdAt - other.createdAt || one.id.localeCompare(other.id)
  )
}

function sizeOf({ id }: MissionGraphNode, expandedIds: ReadonlySet<string>) {
  const expanded = expandedIds.has(id)
  return { expanded, ...(expanded ? UNFOLDED : FOLDED) }
}
