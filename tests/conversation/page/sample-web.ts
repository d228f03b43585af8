/*
 * Builds the entries of a conversation that has stopped at an approval: a request, two finished
 * page reads, an answer, a third read that is pending, and the approval for it. Apart from the
 * request, the entries share one run with the status waiting_approval. Their seconds rise from
 * -100 to -10, in the order of the list.
 */
import type { ConversationEntry } from '../../../renderer/conversation/domain/entry.ts'
import { ApprovalId, RunId } from '../../../renderer/conversation/domain/identifiers.ts'
import { previewEntry } from '../../../renderer/conversation/workbench/state/preview/timeline-entries.ts'

/**
 * The tool call, the approval's text, its operation and its leave all take the address from here,
 * so that they agree. Its query carries details such as the street, and its host has to match the
 * name under lasting in the approval.
 */
const PRICES =
  'https://prices.nordic-slate.example/quote?pattern=diminishing&area=148&house=1931&street=Harbour+Street+12&colour=natural-grey'

/** An answer with a picture of the web, and then an address that the agent has written itself. */
export function sampleWeb(isChinese: boolean): ConversationEntry[] {
  const say = (english: string, chinese: string) => (isChinese ? chinese : english)
  const run = { runId: RunId('slate'), runStatus: 'waiting_approval' } as const
  // A pending read also gets the runtimeStatus awaiting; for a completed one the spread of false
  // leaves that key out.
  const read = (id: string, seconds: number, url: string, status: ConversationEntry['status']) =>
    previewEntry(id, 'tool', seconds, {
      ...run,
      status,
      tool: {
        toolCallId: id,
        name: 'web.fetch@1',
        arguments: { url },
        ...(status === 'pending' && { runtimeStatus: 'awaiting' }),
      },
    })
  return [
    previewEntry('request', 'message', -100, {
      participantName: 'Mara Lindqvist',
      participantKind: 'user',
      text: say(
        'Which slate pattern suits a house from 1931, and what does it cost? Begin at slate-guide.example.',
        '1931 年的房子适合哪种石板铺法，费用多少？先看 slate-guide.example。',
      ),
    }),
    read('guide', -90, 'https://slate-guide.example/', 'completed'),
    read('patterns', -85, 'https://slate-guide.example/patterns', 'completed'),
    previewEntry('answer', 'message', -60, { ...run, text: say(ANSWER, ANSWER_ZH) }),
    read('prices', -20, PRICES, 'pending'),
    previewEntry('approval', 'approval', -10, {
      ...run,
      status: 'pending',
      text: PRICES,
      approvalId: ApprovalId('open'),
      approvalStatus: 'pending',
      approvalKind: 'approval',
      approvalTitle: 'Open this page?',
      approvalResponseMode: 'decision',
      approvalChoices: ['once', 'session', 'deny'],
      approvalOperation: { tool: 'web_fetch', detail: JSON.stringify({ url: PRICES }), detailMode: 'code' },
      approvalLeave: {
        question: 'openPage',
        address: PRICES,
        lasting: { for: 'site', names: ['prices.nordic-slate.example'] },
      },
    }),
  ]
}

/**
 * Both texts stand below the function that uses them. That works because sampleWeb reads them when
 * it is called; a call while this module is still loading would throw. The two languages keep the
 * same parts: bold opening, picture from the web, table with right-aligned days, and closing
 * sentence.
 */
const ANSWER = `**Diminishing courses suit it best.** The slates are long at the eaves and short at the ridge, as on most houses of that time in your street.

![The three patterns, seen from the street](https://pictures.slate-guide.example/patterns.png)

| Pattern | Slates per m² | Days for 148 m² |
|---|---|--:|
| Diminishing courses | 24 to 38 | 11 |
| Even courses | 27 | 8 |
| Honeycomb | 31 | 9 |

Now the prices. The guide names none, so I ask a shop.`

const ANSWER_ZH = `**渐缩铺法最合适。** 檐口的石板长，屋脊的石板短，和你那条街上同时期的大多数房子一样。

![从街上看三种铺法](https://pictures.slate-guide.example/patterns.png)

| 铺法 | 每平方米石板数 | 148 平方米所需天数 |
|---|---|--:|
| 渐缩 | 24 至 38 | 11 |
| 等宽 | 27 | 8 |
| 蜂窝 | 31 | 9 |

接下来查价格。指南里没有，所以我去问一家商店。`
