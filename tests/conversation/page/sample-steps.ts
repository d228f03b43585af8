/*
 * Turns short descriptions of tool calls into the entries of a conversation. For most parts,
 * `sampleSteps` picks a function that lists calls, and wraps each call as a tool entry between one
 * request and one answer. The slides and the notices need several messages or runs of their own,
 * so they have separate builders that return complete conversations. All builders receive `say`,
 * which already knows the language. The results imitate the different shapes in which tools
 * answer, so their field names and nesting are the point of these samples.
 */
import type { ConversationEntry } from '../../../renderer/conversation/domain/entry.ts'
import { ActivityId, RunId } from '../../../renderer/conversation/domain/identifiers.ts'
import type { JsonValue } from '../../../renderer/conversation/domain/snapshot.ts'
import { previewEntry } from '../../../renderer/conversation/workbench/state/preview/timeline-entries.ts'
import { figmaPlugin } from '../../../renderer/features/device-tools/plug-ins/figma.ts'
import { sampleSlides } from './sample-slides.ts'

type Say = (english: string, chinese: string) => string
/**
 * A tuple keeps the lists below short. The first three places are needed for each call, and the
 * fourth holds only what differs from the usual.
 */
type Call = readonly [name: string, args: Record<string, JsonValue>, result: JsonValue, more?: CallFields]
/**
 * Fields here go to the tool of an entry, except `entry`, whose content goes to the entry around
 * it. A call can so mark its step as failed or cancelled and change its duration in one place.
 */
type CallFields = Partial<NonNullable<ConversationEntry['tool']>> & { entry?: Partial<ConversationEntry> }

/**
 * An answer with steps that have come to something: "1" searches, reads, asks and plans, "2" runs commands and writes
 * files, "3" sorts, draws and hands over, "slides" makes a presentation, "more" shows what else tools answer with, and
 * "notices" what happens besides.
 */
export function sampleSteps(isChinese: boolean, part: string): ConversationEntry[] {
  // Binds the language once, so that the builders below don't have to pass it on.
  const say: Say = (english, chinese) => (isChinese ? chinese : english)
  const user = { participantName: 'Mara Lindqvist', participantKind: 'user' } as const
  const request = say(
    'Get the open studio on 18 April ready: page, invitation and guest list.',
    '准备 4 月 18 日的开放工作室：页面、请柬和宾客名单。',
  )
  // These two leave before the shared request and answer are built, because they bring their own
  // messages.
  if (part === 'notices') return sampleNotices(say, user)
  if (part === 'slides') return samplePresentation(say, user)
  const run = { runId: RunId('studio'), runStatus: 'completed' } as const
  // An unknown part falls back to `others`, which is also how "more" gets there, since it isn't
  // listed here.
  const calls = { '1': found, '2': written, '3': sorted }[part] ?? others
  // The number of a step is added to -300, so steps stand at -300, -299 and so on, between the
  // request at -400 and the answer at -100. Both spreads must follow the defaults they replace:
  // `entry` comes after `run`, and `more` after the duration of 0.94, which a fetch with 1.4
  // overrides. A call without a fourth place gets an empty object, so that taking it apart doesn't
  // fail.
  return [
    previewEntry('request', 'message', -400, { ...user, text: request }),
    ...calls(say).map(([name, args, result, { entry, ...more } = {}], index) =>
      previewEntry(`step-${index}`, 'tool', index - 300, {
        ...run,
        ...entry,
        tool: { toolCallId: `step-${index}`, name, arguments: args, result, duration: 0.94, ...more },
      }),
    ),
    previewEntry('answer', 'message', -100, {
      ...run,
      text: say(
        'Iris is reading both texts. Then the page can go online.',
        'Iris 正在校对两份文字，之后页面就可以上线。',
      ),
    }),
  ]
}

/** The slides are made for one message and changed for the next. */
function samplePresentation(say: Say, user: Partial<ConversationEntry>): ConversationEntry[] {
  // Making the slides also stores their drawings, which is what lets the images in the previews
  // below be read later.
  const slides = sampleSlides(say)
  // Builds one edit of the same draft. Its status follows from the findings: none means completed,
  // one or more means that a revision is needed. `page_ids` and `pages` name all slides each time,
  // while `previews` holds only the changed ones. `changed` contains positions in the list of
  // slides, not page ids, and a position outside the list would fail.
  const step = (id: string, at: number, changed: readonly number[], findings: JsonValue[], runId: string) =>
    previewEntry(id, 'tool', at, {
      runId: RunId(runId),
      runStatus: 'completed',
      tool: {
        toolCallId: id,
        name: 'artifact.presentation.author@1',
        arguments: { operation: 'edit', parameters: { draft_id: 'draft' } },
        duration: 3.2,
        result: {
          version: 'presentation-authoring-tool-result/1',
          status: findings.length > 0 ? 'needs_revision' : 'completed',
          operation: 'edit',
          draft: { draft_id: 'draft', page_ids: slides.map(({ id: pageId }) => pageId) },
          value: { title: say('One year on', '一年回顾'), pages: slides.map(({ title }) => ({ title })) },
          diagnostics: findings,
          previews: changed.map((index) => ({ page_id: slides[index]!.id, image: { ...slides[index]!.image } })),
        },
      },
    })
  // Two requests in order, each followed by an edit in a run of its own. The first edit previews
  // all five slides without findings, and the message after it shares its run `made`. The second
  // edit leaves out position 3 and has two findings, so its status asks for a revision. Their page
  // ids, 258 and 260, belong to positions 2 and 4, which are both among the changed slides. The
  // conversation ends on that edit, with no message after it.
  return [
    previewEntry('first', 'message', -500, {
      ...user,
      text: say(
        'Make slides of my notes for the partners. Ten minutes, and they should decide about the oven.',
        '把我的笔记做成给合伙人看的幻灯片。十分钟，让他们就烤箱作出决定。',
      ),
    }),
    step('make', -490, [0, 1, 2, 3, 4], [], 'made'),
    previewEntry('made', 'message', -480, {
      runId: RunId('made'),
      runStatus: 'completed',
      text: say('Five slides, one thought each.', '五页，每页一个要点。'),
    }),
    previewEntry('second', 'message', -400, {
      ...user,
      text: say(
        'Say the numbers first, and put the two ways to grow side by side.',
        '先说数字，把两种发展方式并排放。',
      ),
    }),
    step(
      'change',
      -390,
      [0, 1, 2, 4],
      [
        {
          page_id: '258',
          code: 'small',
          message: say('The figures beside the bars are too small to read.', '柱形旁的数字太小，看不清。'),
        },
        {
          page_id: '260',
          code: 'overflow',
          message: say(
            'The last point needs a second line. There is room for 34 letters.',
            '最后一点需要第二行，只能放 34 个字母。',
          ),
        },
      ],
      'changed',
    ),
  ]
}

/**
 * The calls build on each other: the fetched address is that of the first search result, and the
 * value of the reply, `page`, is the value of the first option, by which its label can be found.
 * The second search result has a date and the first has none. The plan has empty arguments, so its
 * steps can be read only from the result, and they cover a completed, a running and a pending one.
 */
const found = (say: Say): Call[] => [
  [
    'web_search',
    { query: 'art walk harbour district studios' },
    {
      results: [
        {
          title: say('Take part with your studio', '带着你的工作室参加'),
          url: 'https://art-walk.example/studios',
          snippet: say(
            'Studios in the harbour district join free of charge. Registration closes on 28 March.',
            '港区的工作室免费参加。报名截止 3 月 28 日。',
          ),
        },
        {
          title: say('The Art Walk returns on 18 and 19 April', '艺术漫步 4 月 18、19 日回归'),
          url: 'https://harbour-post.example',
          date: say('2 March', '3 月 2 日'),
          snippet: say('Last spring 38 studios opened their doors.', '去年春天有 38 间工作室开放。'),
        },
      ],
    },
  ],
  [
    'web_fetch',
    { url: 'https://art-walk.example/studios' },
    {
      title: say('Take part with your studio', '带着你的工作室参加'),
      url: 'https://art-walk.example/studios',
      content: say(
        'We need one photo at least 1,600 pixels wide, a short text in Swedish and English, and your opening hours.',
        '我们需要一张至少 1,600 像素宽的照片、瑞典语和英语的简短文字，以及你的开放时间。',
      ),
    },
    { duration: 1.4 },
  ],
  [
    'interaction_request',
    {
      kind: 'single_select',
      title: say('Where should guests sign up?', '客人在哪里报名？'),
      options: [
        {
          value: 'page',
          label: say('On the page itself', '直接在页面上'),
          description: say('answers arrive in your mail', '答复会发到你的邮箱'),
        },
        { value: 'mail', label: say('By e-mail', '通过邮件') },
      ],
    },
    { value: 'page' },
  ],
  [
    'plan_update',
    {},
    {
      steps: [
        { content: say('Find out what the Art Walk needs', '了解艺术漫步的要求'), status: 'completed' },
        { content: say('Make the page and the invitation', '制作页面和请柬'), status: 'in_progress' },
        { content: say('Have the texts proofread', '请人校对文字'), status: 'pending' },
      ],
    },
    { duration: 0.03 },
  ],
]

/**
 * The content that `written` saves as a file. It is the same in both languages, like the commands
 * and outputs around it.
 */
const PAGE = `<!doctype html><html lang="en">
<title>Open studio on 18 April</title>
<link rel="stylesheet" href="studio.css">
<h1>Open studio</h1>
<p>Saturday 18 April, 11–17. Rope Walk 4, second floor.</p>`

/** In the device's own words. */
const NOT_IN_FILE = 'This passage is not in the file. Read it again.'

/**
 * Takes no `say`, and can still be called with one like its siblings. Two attempts fail, and each
 * is followed by one that works. A failure is stated in three places that must agree: in the
 * result, as `error` on the tool, and as the status of the entry. The failed edit carries its
 * reason twice, in the result and as `detail`. In the diff, the header counts have to fit the
 * lines: 4 before, with one removed, and 5 after, with two added.
 */
const written = (): Call[] => [
  [
    'run_terminal_command',
    { command: 'python3 tools/photos.py scans/atelier --width 1600' },
    { stdout: '', stderr: 'photos.py: folder not found: scans/atelier', exit_code: 2 },
    { duration: 0.12, error: true, entry: { status: 'failed' } },
  ],
  [
    'run_terminal_command',
    { command: 'python3 tools/photos.py "scans/Studio 2025" --width 1600' },
    { stdout: 'studio-01.jpg   1600 × 1067   312 KB\n2 pictures saved in site/img', exit_code: 0 },
    { duration: 4.2 },
  ],
  [
    'edit_file',
    { path: 'site/index.html', old_text: 'Visits on request', new_text: 'Visits by appointment' },
    { error: NOT_IN_FILE },
    { detail: NOT_IN_FILE, duration: 0.01, error: true, entry: { status: 'failed' } },
  ],
  [
    'edit_file',
    { path: 'site/index.html' },
    {
      diff: `--- a/site/index.html
+++ b/site/index.html
@@ -41,4 +41,5 @@
 <section id="next">
   <h2>Next</h2>
-  <p>Visits by appointment.</p>
+  <p>Open studio on Saturday 18 April, 11–17.</p>
+  <p><a href="open-studio.html">Sign up and find the way</a></p>
 </section>`,
    },
  ],
  ['write_file', { path: 'site/open-studio.html', content: PAGE }, { bytes_written: 240 }],
]

/**
 * The output of the first call is JSON inside a string, with a text, a number, an object, a list,
 * a boolean and a null, so each kind of value occurs once. The image call returns two drawings
 * that differ only in the colour of the wall. They are encoded because a bare `#` would cut the
 * data URL short. The delegated task is still running although the run itself is completed, which
 * fits the closing answer, where Iris is still reading.
 */
const sorted = (say: Say): Call[] => [
  [
    'read_terminal',
    {},
    {
      stdout: JSON.stringify({
        summary: say('Two lists merged, every guest once', '合并了两份名单，每位客人只出现一次'),
        guests: 64,
        languages: { Swedish: 46, English: 18 },
        no_email: ['Café Linnea', 'Henrik Brandt'],
        newsletter_allowed: true,
        last_invited: null,
      }),
    },
  ],
  [
    'image_generation_tool',
    {},
    {
      prompt: say('Invitation, front', '请柬正面'),
      images: ['#2b5096', '#0a6353'].map((wall) => `data:image/svg+xml,${encodeURIComponent(doorIn(wall))}`),
    },
    { duration: 18 },
  ],
  [
    'delegation.delegate@3',
    { name: 'Iris', objective: say('Proofread the page and the invitation.', '校对页面和请柬。') },
    { activity_id: 'iris', status: 'running' },
  ],
]

/**
 * The wall fills the whole 640 by 440, and the door is a rectangle of 120 by 250 that reaches from
 * 380 to 500 across and from 80 to 330 down.
 */
function doorIn(wall: string): string {
  return `<svg xmlns="http://www.w3.org/2000/svg" width="640" height="440"><path fill="${wall}" d="M0 0h640v440H0z"/>
<path fill="#f5b83d" d="M380 80h120v250H380z"/></svg>`
}

/**
 * Collects answers of unlike shape: `data` as a JSON string in the first call and as an object in
 * the review, lists under `items`, and a bare string from the delegation. The prices come as 10,
 * 30, 20, so they aren't sorted. The review has the status completed while its decision asks for a
 * revision, so the two fields have to be told apart. In the delegation, the counts of the cluster
 * must match its tasks: one of two is completed, and the position of a task also picks its name.
 */
const others = (say: Say): Call[] => [
  [
    'decision.evaluate@1',
    {
      questions: {
        roof: { type: 'choice', instructions: say('Which roof?', '选哪个屋顶？'), criteria: { price: 'low' } },
      },
      state: say('An old house', '一座老房子'),
    },
    {
      data: JSON.stringify({
        result: {
          answers: {
            roof: { type: 'choice', choice: 'slate', confidence: 0.5, probabilities: { tile: 0.125, slate: 0.5 } },
          },
        },
      }),
    },
  ],
  [
    'orvandel.market.search@3',
    { keyword: say('Silver dollar', '银元') },
    { items: [10, 30, 20].map((price_yuan, index) => ({ cid: index, name: `No. ${index + 1}`, price_yuan })) },
  ],
  [
    'orvandel.coin.recognize@3',
    {},
    { items: [{ cid: 1, name: say('Silver dollar, 1914', '民国三年银元'), conf: 0.93 }] },
  ],
  ['sandbox.environment.prepare@1', {}, { status: 'installing', progress: [] }],
  ['tts', { text: 'Welcome' }, { url: 'https://cloud.test/welcome.ogg' }],
  [
    'artifact.presentation.author@1',
    { operation: 'review', parameters: {} },
    {
      data: {
        version: 'presentation-authoring-tool-result/1',
        status: 'completed',
        decision: 'needs_revision',
        issues: [{ message: say('The title is cut off', '标题被截断') }],
      },
    },
  ],
  ['mcp__figma__get_metadata', {}, { name: 'Studio', frames: 3 }, { entry: { status: 'cancelled' } }],
  [
    'delegate_task',
    {},
    'ok',
    {
      entry: {
        subagentCluster: {
          activityId: ActivityId('team'),
          completedCount: 1,
          totalCount: 2,
          tasks: (['completed', 'running'] as const).map((status, taskIndex) => ({
            activityId: ActivityId(`task-${taskIndex}`),
            name: ['Iris', 'Otto'][taskIndex]!,
            goal: say('Proofread the page', '校对页面'),
            status,
            progress: 50,
            taskIndex,
            taskCount: 2,
            updatedAt: 0,
          })),
        },
      },
    },
  ],
]

/**
 * Each entry shows a state other than a normal finished answer: a long request with skills and a
 * tool attached, a failed run, a message that was not sent, and two runs that wait for different
 * reasons.
 */
function sampleNotices(say: Say, user: Partial<ConversationEntry>): ConversationEntry[] {
  const safeMessage = say(
    'The model provider refuses the key. Enter it again in the settings.',
    '模型供应商拒绝了密钥。',
  )
  // The common part of two failures. The failed run takes it whole and adds its record ids, while
  // the run that waits for a retry spreads it first and then replaces the code and the message.
  const failure = { code: 'unauthenticated', category: 'general', safeMessage, retryable: false }
  // Shared by the message `started` and the notice `failed`, so that both belong to the same
  // failed run.
  const run = { runId: RunId('first'), runStatus: 'failed', runAttempt: 1 } as const
  // The unsent message and the two waiting runs have run ids of their own, so none of them is
  // counted to the failed run. The entries are listed in rising order from -90 to -45. The time of
  // the next attempt is built from local parts, so a clock in any time zone shows 14:32:05; the
  // month counts from zero, which makes 5 June.
  return [
    previewEntry('long', 'message', -90, {
      ...user,
      text: Array.from({ length: 12 }, (_, line) =>
        say(`Line ${line + 1} of a long request`, `长请求的第 ${line + 1} 行`),
      ).join('\n'),
      requestedSkillRefs: ['web-research@2', 'house-style@1', ...figmaPlugin.skills],
      operationToolSelection: { kind: 'browser', toolset: 'browser', label: say('Browser control', '浏览器操作') },
      sourceChannel: { provider: 'telegram' },
    }),
    previewEntry('started', 'message', -80, { ...run, text: say('I’ll look into it.', '我来看看。') }),
    previewEntry('failed', 'system', -70, {
      ...run,
      participantKind: 'system',
      status: 'failed',
      systemNotice: 'run.failed',
      runFailure: { ...failure, ledgerRecordId: 'record-1', correlationId: 'run-1', conversationSequence: '1' },
    }),
    previewEntry('unsent', 'message', -60, {
      ...user,
      text: say('Are you there?', '你在吗？'),
      status: 'failed',
      localSubmission: true,
      runId: RunId('unsent'),
    }),
    previewEntry('waits', 'message', -50, {
      runId: RunId('second'),
      runStatus: 'waiting',
      runWaitReason: 'recovery_required',
      runRecovery: { action: 'retry_dependency', code: 'unauthenticated' },
      text: say('The guest list is half done.', '宾客名单完成了一半。'),
    }),
    previewEntry('pauses', 'message', -45, {
      runId: RunId('third'),
      runStatus: 'waiting',
      runWaitReason: 'retry_backoff',
      runRetry: {
        nextAttempt: 2,
        retryAt: new Date(2026, 5, 12, 14, 32, 5).getTime(),
        failure: {
          ...failure,
          code: 'dependency_unavailable',
          safeMessage: 'The model provider can’t answer at the moment. It says: “Rate limit reached”',
          ledgerRecordId: 'record-2',
          correlationId: 'run-3',
          conversationSequence: '2',
        },
      },
      text: say('The menu comes next.', '接下来是菜单。'),
    }),
  ]
}
