/*
 * Builds a fixed conversation as timeline entries, in English or Chinese, without any agent behind
 * it. It has two requests by the user, each with its own run: the first is completed, the second
 * still under way. The caller chooses how it ends, either with a file and a reply being written or
 * with an approval that waits for an answer. Small helpers fill in what entries of one kind have
 * in common, and previewEntry makes the entries themselves.
 */
import type { ConversationEntry } from '../../../renderer/conversation/domain/entry.ts'
import { ApprovalId, ArtifactId, RunId } from '../../../renderer/conversation/domain/identifiers.ts'
import { previewEntry } from '../../../renderer/conversation/workbench/state/preview/timeline-entries.ts'

type Say = (english: string, chinese: string) => string

/** The conversation about three roofing quotes, while the agent writes a reply. */
export function drawnConversation(isChinese: boolean, { withApproval = false } = {}): ConversationEntry[] {
  // Takes both languages at every place, so that neither can be forgotten when a text changes.
  const say: Say = (english, chinese) => (isChinese ? chinese : english)
  const user = { participantName: 'Mara Lindqvist', participantKind: 'user' } as const
  const first = { runId: RunId('compare'), runStatus: 'completed' } as const
  // The status has to fit the end chosen below: a run that waits for approval can't be shown as
  // running.
  const second = { runId: RunId('reply'), runStatus: withApproval ? 'waiting_approval' : 'running' } as const
  const quote = (name: string, size: number) =>
    ({ name: `${say('Quote', '报价')} ${name}.pdf`, size, kind: 'file', mediaType: 'application/pdf' }) as const
  // Named once, because the tool call that writes the table and the artifact under the answer have
  // to show the same file.
  const table = say('Roof quotes compared.xlsx', '屋顶报价对比.xlsx')
  const letter = say('Reply to Nordlund.md', '回复 Nordlund.md')
  // The path serves both as the visible detail and as the argument of the call.
  const read = (id: string, seconds: number, path: string, run: typeof first | typeof second) =>
    tool(id, seconds, run, { name: 'read_file', detail: path, arguments: { path } })

  // The numbers rise with the order of the entries, from -400 to -45, and the ends below go on
  // from there with -30 and -20, or with -10. A new entry needs a number between those of its
  // neighbours. The gap from -350 to -60 parts the two requests.
  const entries = [
    previewEntry('request', 'message', -400, {
      ...user,
      text: say(
        'Compare the three roofing quotes in this folder. Which one is the best value?',
        '对比这个文件夹里的三份屋顶报价。哪一份最划算？',
      ),
      attachments: [quote('Nordlund', 219136), quote('Hale & Sons', 192512), quote('Brandt', 236544)],
    }),
    tool('plan', -395, first, {
      name: 'plan_update',
      arguments: {
        steps: [
          { content: say('Read the three quotes', '阅读三份报价'), status: 'completed' },
          { content: say('Compare them line by line', '逐项对比'), status: 'completed' },
          { content: say('Look up the slate guarantee', '查石板瓦的质保'), status: 'completed' },
          { content: say('Draft the reply to Nordlund', '起草给 Nordlund 的回复'), status: 'in_progress' },
          { content: say('Send it after your approval', '经你同意后发送'), status: 'pending' },
        ],
      },
    }),
    read('quote-1', -390, say('Quote Nordlund.pdf', '报价 Nordlund.pdf'), first),
    read('quote-2', -385, say('Quote Hale & Sons.pdf', '报价 Hale & Sons.pdf'), first),
    read('quote-3', -380, say('Quote Brandt.pdf', '报价 Brandt.pdf'), first),
    tool('search', -370, first, { name: 'web_search', detail: say('slate guarantee', '石板瓦质保') }),
    tool('table', -360, first, { name: 'write_file', detail: table, arguments: { path: table } }),
    previewEntry('answer', 'message', -350, {
      ...first,
      text: say(ANSWER, ANSWER_ZH),
      artifacts: [
        artifact('table', table, 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet'),
        artifact('questions', say('Questions for the roofers.md', '要问屋顶公司的问题.md'), 'text/markdown'),
      ],
    }),
    previewEntry('second-request', 'message', -60, {
      ...user,
      text: say(
        'Good. Write to Nordlund: we accept if they can start before 20 April, and ask what the chimney pot would cost.',
        '好。写信给 Nordlund：如果能在 4 月 20 日前开工，我们就接受，并问一下烟囱帽要多少钱。',
      ),
    }),
    previewEntry('reasoning', 'reasoning', -55, {
      ...second,
      text: say(
        'The quote ends on 31 March, so the reply has to go out this week.',
        '报价 3 月 31 日到期，这周就要回信。',
      ),
    }),
    read('terms', -50, say('Quote Nordlund.pdf · page 2, terms', '报价 Nordlund.pdf · 第 2 页，条款'), second),
    tool('mail', -45, second, {
      name: 'search_mail',
      detail: say('from Nordlund, last 30 days', 'Nordlund，近 30 天'),
    }),
  ]
  // Belongs to the second run. Both the entry and its approval are pending, and the choices offer
  // to allow it once, for the session, or not at all.
  const approval = previewEntry('approval', 'approval', -10, {
    ...second,
    status: 'pending',
    text: say('The reply is ready. May I send it from your mail account?', '回复已写好。可以从你的邮箱发出吗？'),
    approvalId: ApprovalId('send'),
    approvalStatus: 'pending',
    approvalKind: 'approval',
    approvalTitle: say('Send this e-mail to Nordlund?', '把这封邮件发给 Nordlund？'),
    approvalResponseMode: 'decision',
    approvalChoices: ['once', 'session', 'deny'],
    approvalOperation: {
      tool: 'run_command',
      detail: 'mail send --to office@nordlund.example --file "Reply to Nordlund.md"',
      detailMode: 'code',
    },
  })
  // Two things under way at once. The status is put over what the helper returns, since tool sets
  // none itself, and the text of the reply breaks off in the middle of a sentence, as it does
  // while words still arrive.
  const underWay = [
    { ...tool('letter', -30, second, { name: 'write_file', detail: letter }), status: 'streaming' as const },
    previewEntry('reply', 'message', -20, {
      ...second,
      status: 'streaming',
      text: say(
        'The quote is valid until 31 March and asks for a 20% deposit, so I mention both. Here is the reply in their',
        '报价有效期到 3 月 31 日，并要求 20% 定金，所以两点我都提到了。下面是按他们的',
      ),
    }),
  ]
  // One end or the other, never both: withApproval leaves out the file and reply being written.
  return [...entries, ...(withApproval ? [approval] : underWay)]
}

/**
 * The sums have to stay right when an amount changes: 15,940 + 1,480 + 1,000 = 18,420 in the first
 * column, and 18,600 + 2,100 + 1,200 = 21,900 in the last. The 1,150 in the opening sentence is
 * 18,420 - 17,270.
 */
const ANSWER = `**Nordlund is the best value**, although it isn’t the cheapest. Hale & Sons is €1,150 lower but leaves out the scaffolding and the flashing, which you would pay for later.

| incl. VAT | Nordlund | Hale & Sons | Brandt |
|---|--:|--:|--:|
| Slate, underlay, labour | €15,940 | €17,270 | €18,600 |
| Scaffolding | €1,480 | not included | €2,100 |
| New flashing at the chimney | €1,000 | not included | €1,200 |
| **Total** | **€18,420** | **€17,270** | **€21,900** |

None of the three covers the cracked chimney pot in photo 4.`

/**
 * Carries the same amounts as the English answer, so a change to one table belongs in both.
 */
const ANSWER_ZH = `**Nordlund 最划算**，虽然不是最便宜的。Hale & Sons 低 1,150 欧元，但不含脚手架和泛水板，这些之后还得另付。

| 含税 | Nordlund | Hale & Sons | Brandt |
|---|--:|--:|--:|
| 石板瓦、衬垫、人工 | €15,940 | €17,270 | €18,600 |
| 脚手架 | €1,480 | 不含 | €2,100 |
| 烟囱新泛水板 | €1,000 | 不含 | €1,200 |
| **合计** | **€18,420** | **€17,270** | **€21,900** |

三家都没有包含照片 4 里开裂的烟囱帽。`

/**
 * The entry's id doubles as the id of the tool call, so it has to be unique within the
 * conversation. The run's fields are spread into the entry, which ties the call to that run:
 * 'plan' gets the run 'compare' and its completed status.
 */
function tool(
  id: string,
  seconds: number,
  run: Partial<ConversationEntry>,
  call: NonNullable<ConversationEntry['tool']>,
): ConversationEntry {
  return previewEntry(id, 'tool', seconds, { ...run, tool: { toolCallId: id, ...call } })
}

/**
 * The result is always marked as available, so no artifact made here can show a missing file.
 */
function artifact(id: string, name: string, mediaType: string): ConversationEntry['artifacts'][number] {
  return { id: ArtifactId(id), name, mediaType, availability: 'available' }
}
