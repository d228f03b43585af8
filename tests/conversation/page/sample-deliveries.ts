/*
 * Builds three finished messages whose artifacts differ in media type, availability and source.
 * Small helpers closed over the language do the work: `picture` draws a poster and hands it to
 * `file`, which fills in the fields that artifacts share, and `previewEntry` turns each message
 * into an entry. The open actions stand apart from this. They are one constant object, so they are
 * the same in both languages.
 */
import type { ConversationEntry } from '../../../renderer/conversation/domain/entry.ts'
import { ArtifactId, RunId } from '../../../renderer/conversation/domain/identifiers.ts'
import type { ArtifactOpenActions } from '../../../renderer/conversation/workbench/definitions/artifact-open-actions.ts'
import { previewEntry } from '../../../renderer/conversation/workbench/state/preview/timeline-entries.ts'

/** A computer with two applications, of which none opens a file. */
export const sampleOpenActions: ArtifactOpenActions = {
  // The labels are fixed text, because this object exists before a language is known. Exactly one
  // method is marked as the default.
  async listMethods() {
    return [
      { id: 'default', label: '系统默认应用（Sheets）', mode: 'default', isDefault: true },
      { id: 'code', label: 'Code', mode: 'code' },
    ]
  },
  // Being async, this gives back a rejected promise instead of throwing at the call, so whoever
  // awaits it gets the error after the methods were listed normally.
  async openWith() {
    throw new Error('The application has gone')
  },
}

/**
 * Taken from the entry type itself, so the samples stop compiling when the shape of an artifact
 * changes.
 */
type Delivery = ConversationEntry['artifacts'][number]

/** Answers that hand over pictures and files, of which one has gone and one picture never comes, and a web site. */
export function sampleDeliveries(isChinese: boolean): ConversationEntry[] {
  const say = (english: string, chinese: string) => (isChinese ? chinese : english)
  // Spread first into each message. The second and third then set their own `runId` after the
  // spread, and only the first stays with this one; putting the spread last would join all three
  // into one run.
  const run = { runId: RunId('invitation'), runStatus: 'completed' } as const
  // The name also becomes the id, so two files in these messages need different names. `more` is
  // spread last and can replace a default: the old guest list turns from available to missing that
  // way, and the pictures get their source.
  const file = (name: string, mediaType = 'application/octet-stream', more: Partial<Delivery> = {}): Delivery => {
    return { id: ArtifactId(name), name, mediaType, availability: 'available', ...more }
  }
  const picture = (name: string, ground: string, ink: string) =>
    file(name, 'image/svg+xml', { source: poster(say('Open studio', '开放工作室'), ground, ink) })
  return [
    previewEntry('one-picture', 'message', -90, {
      ...run,
      text: say('This is the poster for the door.', '这是贴在门上的海报。'),
      artifacts: [picture(say('Poster.svg', '海报.svg'), '#2c4f93', '#ffffff')],
    }),
    previewEntry('all', 'message', -60, {
      ...run,
      runId: RunId('everything'),
      text: say('And these are all the others.', '这些是其余的文件。'),
      artifacts: [
        picture(say('Invitation, front.svg', '请柬正面.svg'), '#f3b73e', '#1d2a26'),
        file(say('Invitation, back.png', '请柬背面.png'), 'image/png', { source: 'data:image/png;base64,AAAA' }),
        file(say('Guests.xlsx', '宾客名单.xlsx')),
        file(say('Open studio.html', '开放工作室.html'), 'application/vnd.quillstead.web-application+json'),
        file(
          say(
            'Programme of the whole weekend, with the times of every studio.pdf',
            '整个周末的节目单，含每间工作室的时间.pdf',
          ),
        ),
        file(say('Old guests.csv', '旧宾客名单.csv'), 'text/csv', { availability: 'missing' }),
        file(say('Texts.md', '文字.md')),
      ],
    }),
    previewEntry('site', 'message', -30, {
      ...run,
      runId: RunId('site'),
      text: say('The page for the weekend is there.', '周末活动的网页做好了。'),
      artifacts: [
        file('sun.svg', 'image/svg+xml', { source: 'site/sun.svg' }),
        file('style.css', 'text/css', { source: 'site/style.css' }),
        file('way.html', 'text/html', { source: 'site/way.html' }),
        file('index.html', 'text/html', { source: 'site/index.html' }),
      ],
    }),
  ]
}

/**
 * The title goes into the drawing as markup, so it must hold no `<` or `&`.
 */
function poster(title: string, ground: string, ink: string): string {
  const drawing = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 600 400"><rect width="600" height="400" fill="${ground}"/>
<text x="40" y="90" font-family="sans-serif" font-size="54" font-weight="700" fill="${ink}">${title}</text>
<rect x="380" y="150" width="120" height="200" fill="${ink}" opacity="0.7"/></svg>`
  // Encoding is needed because the colours begin with `#`, which would end the data of the URL and
  // start a fragment. `#2c4f93` becomes `%232c4f93`.
  return `data:image/svg+xml,${encodeURIComponent(drawing)}`
}
