/*
 * Narrows a finished layout to the part worth drawing, in three dependent steps: frames first,
 * then the nodes in those frames, then the edges that touch those nodes. The dragged frame or node
 * passes wherever it is.
 */
import type { Box, MissionLayout, Point } from './frame-layout.ts'

/** What of the canvas is on the screen. */
export interface MissionViewport {
  readonly pan: Point
  readonly zoom: number
  readonly width: number
  readonly height: number
}

const FRAME_MARGIN = 280
const NODE_MARGIN = 160

/** What has to be drawn: whatever is near the view, and what is being dragged. */
export function cullLayout(
  layout: MissionLayout,
  viewport: MissionViewport,
  draggedId = '',
): Pick<MissionLayout, 'frames' | 'nodes' | 'edges'> {
  // Nothing can be measured against a view without a size, so the very same layout object comes
  // back uncut.
  if (viewport.width === 0 || viewport.height === 0) return layout
  const frames = layout.frames.filter((box) => box.frame.id === draggedId || isNear(box, viewport, FRAME_MARGIN))
  const frameIds = new Set(frames.map(({ frame }) => frame.id))
  const nodes = layout.nodes.filter(
    (box) => box.node.id === draggedId || (frameIds.has(box.frameId) && isNear(box, viewport, NODE_MARGIN)),
  )
  const nodeIds = new Set(nodes.map(({ node }) => node.id))
  const edges = layout.edges.filter(({ source, target }) => nodeIds.has(source) || nodeIds.has(target))
  return { frames, nodes, edges }
}

function isNear(box: Box, { pan, zoom, width, height }: MissionViewport, margin: number): boolean {
  // Canvas to screen, so the margins count in screen pixels at whatever zoom: with pan 20 and zoom
  // 0.5, x 20 lands at 30.
  const x = box.x * zoom + pan.x
  const y = box.y * zoom + pan.y
  return x < width + margin && x + box.width * zoom > -margin && y < height + margin && y + box.height * zoom > -margin
}
