/*
 * Fakes the template service inside a page: playTemplates stores a chosen skill in localStorage
 * and then replaces window.fetch, which from then on answers every request made through it with
 * sample lists, a template or a preview. It has to run before the page reads that storage or asks
 * for templates. The pictures are data addresses built by slide, so they need no request of their
 * own.
 */
import { idOf } from '../../../renderer/conversation/catalog/catalog.fixture.ts'

/** Has the next message ask for a presentation, here as in a new conversation, and the cloud know these templates. */
export function playTemplates(isChinese: boolean, isEmpty: boolean): void {
  for (const id of ['new', idOf(1)]) {
    localStorage.setItem(`quillstead.conversation-skills:${id}`, JSON.stringify(['presentation-authoring@1']))
  }
  const say = (english: string, chinese: string) => (isChinese ? chinese : english)
  // One digit gives 64 characters, the length of a SHA-256 in hex; a number with two digits would
  // give 128.
  const reference = (number: number) => {
    return { template_id: idOf(number), version: 1, sha256: String(number).repeat(64) }
  }
  const template = (number: number, name: string, ground: string, more = {}) => {
    return { template_ref: reference(number), name, scope: 'public', thumbnail_url: slide(ground, name), ...more }
  }
  const templates = [
    template(1, say('Quiet report', '安静的报告'), '#eef2ee'),
    template(2, say('Studio', '工作室'), '#f3b73e'),
    template(3, say('House style 2024', '公司模板 2024'), '#2c4f93', { scope: 'private', requires_conversion: true }),
  ]
  const job = { protocol_version: 'presentation-template-compilation/1', total_pages: 12, verified_pages: 5 }
  const jobs = [
    { ...job, job_id: 'roof', name: say('Harbour talk', '港口演讲'), status: 'running', stage: 'verifying' },
    { ...job, job_id: 'old', name: say('Old slides', '旧幻灯片'), status: 'failed' },
  ]
  // Pages 1 and 2 are ready, 3 is processing and 4 is queued. Spreading false adds no key, so 3
  // and 4 have no converted picture at all.
  const pages = [1, 2, 3, 4].map((page_number) => ({
    page_number,
    status: page_number < 3 ? 'ready' : page_number === 3 ? 'processing' : 'queued',
    stage: 'reconstructing',
    ...(page_number < 3 && { converted: { url: slide('#f3b73e', String(page_number)) } }),
    original: { url: slide('#eef2ee', String(page_number)) },
  }))
  window.fetch = async (input) => {
    const { pathname } = new URL(input instanceof Request ? input.url : input, location.href)
    const items = pathname.endsWith('imports') ? jobs : templates
    // Tested before the preview, so a path with /versions/ gets the bare template whatever its
    // ending. isEmpty empties only the lists below.
    if (pathname.includes('/versions/')) return Response.json(templates[1])
    if (!pathname.endsWith('/preview')) return Response.json({ items: isEmpty ? [] : items, next_cursor: null })
    return Response.json({ ...templates[1], template_id: idOf(2), pages })
  }
}

function slide(ground: string, text: string): string {
  const drawing = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 320 180"><rect width="320" height="180" fill="${ground}"/>
<text x="24" y="60" font-family="sans-serif" font-size="26" font-weight="600">${text}</text><path d="M24 84h150M24 102h120" stroke="#000" opacity="0.4" stroke-width="6"/></svg>`
  // Without the encoding, the # of a colour would begin a fragment and cut the drawing off.
  return `data:image/svg+xml,${encodeURIComponent(drawing)}`
}
