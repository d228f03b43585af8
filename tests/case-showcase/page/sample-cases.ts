/** Has the service know these cases, or none, or fail, or never answer. */
export function playCases(state: string, isChinese: boolean): void {
  const say = (english: string, chinese: string) => (isChinese ? chinese : english)
  // The third case has no ground, and so gets no `cover` field at all.
  const cards = [
    {
      id: 'scans',
      title: say('Turn a pile of scans into a sorted archive', '把一堆扫描件整理成档案'),
      ground: '#f4b93c',
    },
    { id: 'delivery', title: say('Follow a delivery until it is at your door', '跟踪包裹直到送达'), ground: '#2d5196' },
    { id: 'ledger', title: say('Reconcile bank transactions with the ledger', '核对银行流水与账本') },
  ].map(({ ground, ...card }) => ({ ...card, updated_at: AT(40), ...(ground && { cover: { url: cover(ground) } }) }))

  const target = { run_id: 'run', turn_id: 'turn' }
  // Steps with the same id belong to one tool call: `list` starts in minute 2 and completes in
  // minute 3. The payload is spread last, so it could replace the common fields.
  const step = (seq: number, id: string, type: string, payload: object) => {
    return { seq, type: `tool.${type}`, payload: { tool_call_id: id, timestamp: AT(seq), ...target, ...payload } }
  }
  // Used twice, as what the tool wrote and as the preview of the asset, so that both agree. Its
  // folders add up to the 126 scans that the messages speak of: 41 + 18 + 67.
  const plan = say(
    '# How the archive is sorted\n\n| Folder | Scans |\n| --- | --- |\n| Insurance | 41 |\n| Garden | 18 |\n| Letters | 67 |\n\nEach file is named by date and sender.',
    '# 档案整理方式\n\n| 文件夹 | 扫描件 |\n| --- | --- |\n| 保险 | 41 |\n| 花园 | 18 |\n| 信件 | 67 |\n\n每个文件按日期和发件人命名。',
  )
  // Takes id, title and cover from the first card, so the opened case matches the one in the list.
  const record = {
    ...cards[0],
    created_at: AT(0),
    workspace_snapshot: { id: 'w', name: say('Scans', '扫描件'), kind: 'local' },
    messages: [
      {
        message_id: 'ask',
        role: 'user',
        text: say(
          'Here are 126 scans. Sort them so that I find things again.',
          '这里有 126 份扫描件，请整理好，方便我以后查找。',
        ),
        timestamp: AT(1),
        metadata: { turn_id: 'turn', attachments: [{ filename: 'scans.zip', size: 48_000_000 }] },
      },
      {
        message_id: 'answer',
        role: 'assistant',
        reasoning: say('Sender and date say most about a letter.', '发件人和日期最能说明一封信。'),
        text: say(
          'The scans lie in three folders now, each named by date and sender. **Four pages** could not be read; they are listed at the end of the plan.',
          '扫描件已分入三个文件夹，并按日期和发件人命名。有 **四页** 无法识别，列在方案末尾。',
        ),
        timestamp: AT(30),
        metadata: target,
      },
    ],
    tool_events: [
      step(2, 'list', 'start', { name: 'list_files', arguments: { path: 'scans' } }),
      step(3, 'list', 'complete', { name: 'list_files', arguments: { path: 'scans' }, result_text: '126 files' }),
      step(4, 'write', 'complete', { name: 'write_file', arguments: { path: 'plan.md', content: plan } }),
    ],
    assets: [
      {
        id: 'plan',
        name: say('plan.md', '方案.md'),
        mime_type: 'text/markdown',
        size_bytes: 214,
        metadata_json: { content_preview: plan, origin: { turn_id: 'turn' } },
      },
    ],
  }
  // Answers every `fetch` of the page from here on, and nothing goes out to a network.
  window.fetch = async (input) => {
    const { pathname } = new URL(input instanceof Request ? input.url : input, location.href)
    // A promise that never settles keeps the page loading.
    if (state === 'loading') return new Promise(() => {})
    // The message holds a code and an address on purpose: the test checks that the address isn't
    // shown.
    if (state === 'failing') return Response.json({ message: 'CASE_STORE_OFFLINE at 10.0.0.1:80' }, { status: 400 })
    // Any other path gets the one record, whichever case it names.
    const isList = pathname.endsWith('/case-showcases')
    return Response.json({ status: 200, data: isList ? { items: state === 'empty' ? [] : cards } : record })
  }
}

/**
 * Minutes after eight o'clock UTC, so `AT(30)` is half past eight. The fixed day keeps the samples
 * the same on every run.
 */
const AT = (minute: number) => new Date(Date.UTC(2026, 2, 10, 8, minute)).toISOString()

function cover(ground: string): string {
  const drawing = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 240 108"><rect width="240" height="108" fill="${ground}"/><path d="M52 26h62v60H52zM126 26h62v60h-62z" fill="#fbfcfa"/></svg>`
  // Unescaped, the `#` of a colour would end the data address and begin a fragment.
  return `data:image/svg+xml,${encodeURIComponent(drawing)}`
}
