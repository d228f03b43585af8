/*
 * Checks the mission graph without a browser, from layering nodes and placing frames to culling,
 * and the round trip of the user's arrangement through storage. Small builders fill in plain
 * nodes, frames and graphs, so a test names just the fields it is about. The expected numbers
 * follow from the card sizes, gaps and margins of the layout code and change along with them.
 */
import { expect, test } from 'vitest'
import { ActivityId } from '../../conversation/domain/identifiers.ts'
import {
  dependencyEdge,
  type MissionGraph,
  type MissionGraphFrame,
  type MissionGraphNode,
} from '../../conversation/projections/mission-graph.ts'
import { cullLayout } from './culling.ts'
import { type Arrangement, layoutFrames, nodePositionKey } from './frame-layout.ts'
import { layoutNodes } from './node-layout.ts'
import { dropGone, isExpanded, readMissionView, writeMissionView } from './stored-view.ts'

const aNode = (id: string, changes: Partial<MissionGraphNode> = {}): MissionGraphNode => ({
  id,
  frameId: 'f',
  dependencyIds: [],
  kind: 'worker',
  activityKind: 'delegation',
  title: id,
  objective: '',
  status: 'pending',
  ownerName: '',
  depth: 0,
  createdAt: 0,
  updatedAt: 0,
  detail: { id: ActivityId(id) } as MissionGraphNode['detail'],
  approvalIds: [],
  expandable: true,
  ...changes,
})
/**
 * The cast lets a frame stand with its two ids alone, the only fields needed here.
 */
const aFrame = (id: string) => ({ id, rootNodeId: id }) as MissionGraphFrame
const aGraph = (frames: string[], nodes: MissionGraphNode[], edges: MissionGraph['edges'] = []): MissionGraph => ({
  conversationId: 'c',
  title: '',
  frames: frames.map(aFrame),
  nodes,
  edges,
  approvals: [],
})
const NOTHING: Arrangement = {
  expandedIds: new Set(),
  collapsedFrameIds: new Set(),
  framePositions: new Map(),
  nodePositions: new Map(),
}

test('nodes stand in layers below what they wait for', () => {
  const three = layoutNodes(
    ['a', 'b', 'c'].map((id) => aNode(id)),
    [],
    new Set(),
  )
  // Three folded cards and two gaps make 3 * 184 + 2 * 14 = 580, and a margin of 22 on both sides
  // makes 624. The height is 164 + 44.
  expect(three).toMatchObject({ width: 624, height: 208 })
  expect(three.nodes.map(({ localX }) => localX)).toEqual([22, 220, 418])

  const kinds = (['synthesis', 'approval', 'verifier', 'worker', 'root'] as const).map((kind) => aNode(kind, { kind }))
  // A worker like the one in `kinds` but created later, so it comes second among the workers
  // although it is passed in first.
  const late = aNode('late', { createdAt: 1 })
  expect(layoutNodes([late, ...kinds], [], new Set()).nodes.map(({ node }) => node.id)).toEqual([
    'root',
    'worker',
    'late',
    'verifier',
    'approval',
    'synthesis',
  ])

  const below = layoutNodes(
    [aNode('end', { dependencyIds: ['start', 'gone', 'end'] }), aNode('start')],
    [],
    new Set(['start']),
  )
  // Neither the unknown id nor the node's own id counts, which leaves `end` one layer below
  // `start`. Its y is 22 + 540 + 42 = 604, and it is centered under the unfolded card at 22 + (390
  // - 184) / 2 = 125.
  expect(below.nodes).toMatchObject([
    { node: { id: 'start' }, localX: 22, localY: 22, width: 390 },
    { node: { id: 'end' }, localX: 125, localY: 604, width: 184 },
  ])
})

test('nodes that wait for each other are placed all the same', () => {
  const circle = [aNode('a', { dependencyIds: ['b'] }), aNode('b', { dependencyIds: ['a'] })]
  // Measuring starts at `a`, goes on to `b`, and meets `a` again, which counts as 0 there. So `b`
  // gets depth 1 and `a` depth 2, and `a` stands one layer lower, at 22 + 164 + 42.
  expect(layoutNodes(circle, [], new Set()).nodes.map(({ node, localY }) => [node.id, localY])).toEqual([
    ['b', 22],
    ['a', 228],
  ])
})

test('tasks stand side by side, where the user hasn’t moved them', () => {
  const graph = aGraph(['f', 'empty', 'folded'], [aNode('a'), aNode('b', { frameId: 'folded' })])
  const layout = layoutFrames(graph, {
    ...NOTHING,
    collapsedFrameIds: new Set(['folded']),
    framePositions: new Map([['empty', { x: 5, y: 900 }]]),
    nodePositions: new Map([[nodePositionKey('f', 'a'), { x: 300, y: 30 }]]),
  })
  // The moved card widens its frame to 300 + 184 + 22 = 506, but the next place still counts from
  // the unmoved width of 228. The empty frame was moved away and keeps its slot all the same, so
  // the third begins at 20 + 228 + 58 + 520 + 58 = 884.
  expect(layout.frames).toMatchObject([
    { x: 20, y: 20, width: 506, height: 304 },
    { x: 5, y: 900, width: 520, height: 220 },
    { x: 884, y: 20, width: 228, height: 88, collapsed: true, nodeCount: 1 },
  ])
  // Canvas places add the frame's corner and, downwards, its header: 20 + 300 and 20 + 88 + 30.
  // The card in the collapsed frame is left out.
  expect(layout.nodes.map(({ node, x, y }) => [node.id, x, y])).toEqual([['a', 320, 138]])
  expect([layout.width, layout.height]).toEqual([1132, 1140])
})

test('an edge tells how far its two ends are', () => {
  const classOf = (source: MissionGraphNode['status'], target: MissionGraphNode['status']) => {
    const nodes = [aNode('s', { status: source }), aNode('t', { status: target, dependencyIds: ['s'] })]
    return layoutFrames(aGraph(['f'], nodes, [dependencyEdge('s', 't')]), NOTHING).edges[0]!
  }
  expect(classOf('completed', 'running').className).toBe('is-active')
  expect(classOf('completed', 'completed').className).toBe('is-done')
  expect(classOf('failed', 'pending').className).toBe('is-blocked')
  // Only the source can block an edge, so a failed target leaves it idle. The path starts 4 below
  // the source, at 298, and ends 3 above the target, at 333. The bend, 35 higher, falls on the
  // start, so the straight part has no length.
  expect(classOf('pending', 'failed')).toMatchObject({
    className: 'is-idle',
    path: 'M134 298V298C134 315.5 134 315.5 134 333',
  })
})

test('only what is near the view is drawn', () => {
  const nodes = Array.from({ length: 40 }, (_, index) => aNode(`n${index}`, { frameId: `f${index}` }))
  const layout = layoutFrames(
    aGraph(
      nodes.map(({ frameId }) => frameId),
      nodes,
    ),
    NOTHING,
  )
  const viewport = { pan: { x: 20, y: 20 }, zoom: 0.5, width: 500, height: 400 }
  const ids = (drawn: Pick<typeof layout, 'nodes'>) => drawn.nodes.map(({ node }) => node.id)
  // Frames are 286 apart, which is 143 on the screen, so node n stands at 41 + 143 * n. The limit
  // is 500 + 160 = 660: `n4` at 613 is in, `n5` at 756 is out.
  expect(ids(cullLayout(layout, viewport))).toEqual(['n0', 'n1', 'n2', 'n3', 'n4'])
  expect(cullLayout(layout, viewport, 'f20').frames.at(-1)?.frame.id).toBe('f20')
  expect(cullLayout(layout, { ...viewport, width: 0 })).toBe(layout)
})

test('what the user has arranged is kept, and forgotten with its nodes', () => {
  const view = readMissionView({ navigation: [], zoom: 1.5, selectedId: 'gone' })
  const running = aNode('a', { status: 'running' })
  expect(isExpanded(running, view)).toBe(true)
  // One entry for a node that stays and one for a node that is missing from the graph given to
  // `dropGone`.
  view.expansions.set('a', { expanded: false, status: 'running' }).set('gone', { expanded: true, status: 'running' })
  view.nodePositions.set(nodePositionKey('f', 'a'), { x: 1, y: 2 }).set(nodePositionKey('f', 'gone'), { x: 1, y: 2 })
  view.collapsedFrameIds.add('gone')
  dropGone(view, aGraph(['f'], [running]))

  const stored = writeMissionView(view, { fileViewMode: 'list' })
  expect(stored.payload).toMatchObject({ fileViewMode: 'list' })
  // Going through JSON proves that the maps and sets were turned into plain objects and arrays,
  // which JSON can hold.
  const again = readMissionView(JSON.parse(JSON.stringify({ navigation: [], ...stored })))
  expect(again).toEqual({
    zoom: 1.5,
    pan: { x: 20, y: 20 },
    selectedId: '',
    expansions: new Map([['a', { expanded: false, status: 'running' }]]),
    collapsedFrameIds: new Set(),
    framePositions: new Map(),
    nodePositions: new Map([['f\0a', { x: 1, y: 2 }]]),
  })
  expect(isExpanded(running, again)).toBe(false)
  // False for another reason than above: the override was made for `running` and no longer counts,
  // and `partial` is folded by default.
  expect(isExpanded({ ...running, status: 'partial' }, again)).toBe(false)
  const odd = { missionGraph: { pan: 'x', nodePositions: { a: { x: 'y' } }, nodeExpansionOverrides: { a: null } } }
  expect(readMissionView({ navigation: [], zoom: Number.NaN, payload: odd })).toMatchObject({ zoom: 1, pan: { x: 20 } })
})
