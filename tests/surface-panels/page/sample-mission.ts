/*
 * Builds a mission graph of two frames, with their steps, the edges between the steps and one
 * pending approval. Local helpers fill in what frames and steps have in common, and the lists
 * below them give only what differs. The ids tie everything together: a step finds its frame by
 * the start of its id, a frame finds its root by a fixed ending, and edges are derived from the
 * dependencies.
 */
import { ActivityId, ApprovalId } from '../../../renderer/conversation/domain/identifiers.ts'
import type { ActivityStatus } from '../../../renderer/conversation/domain/snapshot.ts'
import {
  dependencyEdge,
  type MissionGraph,
  type MissionGraphFrame,
  type MissionGraphNode,
  type MissionNodeKind,
} from '../../../renderer/conversation/projections/mission-graph.ts'
import { sampleActivity } from './sample-activity.ts'

/** Two tasks of a team, the first of them under way. */
export function sampleMission(isChinese: boolean, { hasOpenNode }: { hasOpenNode: boolean }): MissionGraph {
  const say = (english: string, chinese: string) => (isChinese ? chinese : english)
  // Read once, so that frames, steps and the approval share one moment and differ only where a
  // distance is subtracted.
  const now = Date.now()
  const detail = sampleActivity(isChinese)
  // The root is found by name: frame "prints" expects a step "prints-plan", so each frame needs a
  // step with that ending. Only a running frame can be cancelled, and only a completed one has an
  // end.
  const frame = (id: string, title: string, objective: string, status: ActivityStatus): MissionGraphFrame => ({
    id,
    missionId: id,
    rootNodeId: `${id}-plan`,
    title,
    objective,
    status,
    nodeIds: [],
    createdAt: now - 32 * 60_000,
    updatedAt: now,
    cancellable: status === 'running',
    ...(status === 'completed' && { endedAt: now }),
  })
  // The frame is what stands before the first hyphen, so "prints-cards" belongs to "prints", and a
  // frame id must not hold a hyphen itself. All steps share the same sample detail, but each gets
  // its own id in it, equal to the id of the step.
  const node = (
    id: string,
    kind: MissionNodeKind,
    status: ActivityStatus,
    [title, objective, ownerName]: readonly [string, string, string],
    dependencyIds: readonly string[] = [],
  ): MissionGraphNode => ({
    id,
    frameId: id.split('-')[0]!,
    dependencyIds,
    kind,
    activityKind: 'delegation',
    title,
    objective,
    status,
    ownerName,
    depth: 0,
    createdAt: now,
    updatedAt: now,
    detail: { ...detail, id: ActivityId(id) },
    approvalIds: [],
    expandable: true,
  })
  // Only the third step depends on hasOpenNode: it is running when set and partial otherwise. The
  // frame itself is running in both cases.
  const print = [
    node('prints-plan', 'root', 'completed', [
      say('Plan the day', '安排当天'),
      say('Who does what until 18 April, and what you decide yourself.', '4 月 18 日前谁做什么，哪些由你决定。'),
      'Iris',
    ]),
    node('prints-cards', 'worker', 'completed', [
      say('Cards and poster', '卡片和海报'),
      say('80 cards A6, 12 posters A3, ready for the printer.', '80 张 A6 卡片，12 张 A3 海报，可以付印。'),
      'Tove',
    ]),
    node(
      'prints-post',
      'worker',
      hasOpenNode ? 'running' : 'partial',
      [
        say('Invitation by post', '邮寄请柬'),
        say('64 addresses, sorted by language, printed on labels.', '64 个地址，按语言分好，印成标签。'),
        'Otto',
      ],
      ['prints-plan', 'prints-cards'],
    ),
    node(
      'prints-order',
      'approval',
      'waiting_approval',
      [
        say('Order the prints', '下单印刷'),
        say('Harbour Press, €86.40, delivered on 25 March.', 'Harbour Press，86.40 欧元，3 月 25 日送到。'),
        'Tove',
      ],
      ['prints-plan', 'prints-cards'],
    ),
    node(
      'prints-check',
      'verifier',
      'pending',
      [
        say('Check the envelopes', '检查信封'),
        say('A card and a label for every guest, and none twice.', '每位客人一张卡片一个标签，不重复。'),
        'Iris',
      ],
      ['prints-post', 'prints-order'],
    ),
  ]
  const evening = [
    node('evening-plan', 'root', 'completed', [
      say('Ask who comes', '询问谁来'),
      say('By mail, with a list.', '发邮件，列名单。'),
      'Iris',
    ]),
    node(
      'evening-food',
      'worker',
      'completed',
      [say('Food', '餐食'), say('For forty people.', '四十人份。'), 'Otto'],
      ['evening-plan'],
    ),
    node(
      'evening-music',
      'worker',
      'failed',
      [say('Music', '音乐'), say('Somebody with a guitar.', '找人弹吉他。'), ''],
      ['evening-plan'],
    ),
  ]
  const nodes = [...print, ...evening]
  // An edge leads from the step that is needed to the one that needs it. "prints-check" with its
  // two dependencies gives two edges, and a step without dependencies gives none. The approval
  // refers to "prints-order" by activity id, so renaming that step means changing it there too.
  return {
    conversationId: 'sample',
    title: say('Open studio in April', '四月开放工作室'),
    focusFrameId: 'prints',
    frames: [
      frame(
        'prints',
        say('Invitations and prints', '请柬和印刷品'),
        say('Everyone invited, everything printed by 25 March', '3 月 25 日前全部发出和印好'),
        'running',
      ),
      frame(
        'evening',
        say('The evening before', '前一晚'),
        say('Dinner for those who help', '请帮忙的人吃饭'),
        'completed',
      ),
    ],
    nodes,
    edges: nodes.flatMap(({ id, dependencyIds }) => dependencyIds.map((source) => dependencyEdge(source, id))),
    approvals: [
      {
        id: ApprovalId('order'),
        kind: 'interaction',
        activityId: ActivityId('prints-order'),
        frameId: ActivityId('prints'),
        missionId: 'prints',
        status: 'pending',
        prompt: '',
        requestedByName: 'Tove',
        updatedAt: now,
      },
    ],
  }
}
