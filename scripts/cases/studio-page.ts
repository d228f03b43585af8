/*
 * Builds a case in which the agent reads a short text file and writes one HTML file. The notes and
 * the page are separate texts that repeat the same facts: day, place, times, seats and address.
 * Nothing derives one from the other, so a change to the notes has to be made in the page and in
 * the answer as well. The language chooses every text, and also the file names.
 */
import { call, think } from '../../platform/test-model-provider/turns.ts'
import { type CaseScript, type Language, sayIn } from './case.ts'

/** A few notes become a web page of one file. */
export function studioPage(language: Language): CaseScript {
  const say = sayIn(language)
  // The notes don't say how long a turn at the wheel takes. The page says half an hour, and the
  // answer admits that this is a guess, so these three belong together.
  const notes = say(
    `Open studio, Saturday 17 October 2026, 11 to 17
Rope Walk 4, second floor, bell "Lindqvist"
Throwing at the wheel: 12, 14 and 16. Eight seats each, free, sign up by mail
Seconds at half price, cash or card
Coffee and Iris's plum cake
Mail: studio@lindqvist.example
`,
    `开放工作室，2026 年 10 月 17 日，星期六，11 点到 17 点
绳匠街 4 号二楼，按“林晚”的门铃
拉坯体验：12 点、14 点、16 点。每场八个位置，免费，发邮件报名
有小瑕疵的器物半价，现金或刷卡
有咖啡，还有周玥做的李子蛋糕
邮箱：studio@linwan.example
`,
  )
  // The ending `.html` has to stay in both languages: by it `caseDocument` tells a page, whose
  // source it includes as a preview, from a workbook.
  const file = say('open-studio.html', '开放工作室.html')
  // The name of the notes is spelled out twice, as a key of `files` and as the path of
  // `read_file`. Both must be the same, or the agent would ask for a file that isn't there.
  return {
    id: `studio-page-${language}`,
    title: say('A few notes become a web page', '把几行笔记做成网页'),
    tags: [say('Web pages', '网页')],
    folder: say('Ceramics studio', '陶艺工作室'),
    files: { [say('Open studio.txt', '开放工作室.txt')]: notes },
    request: say(
      'Make a small web page of my notes on the open studio. It has to work on a telephone.',
      '把我关于开放工作室的笔记做成一个小网页，要能在手机上看。',
    ),
    turns: [
      [call('read_file', { path: say('Open studio.txt', '开放工作室.txt') })],
      [
        think(
          say(
            'People want to know three things: when, where, and whether there is still a seat at the wheel.',
            '大家想知道三件事：什么时候、在哪里、拉坯还有没有位置。',
          ),
        ),
        call('write_file', { path: file, content: pageOf(language) }),
      ],
      [
        say(
          `**${file}** is one file that you can put on any web space. Day and place come first; each of the three times has a button that opens a mail with the right subject.

Please check two things:

- Seats aren’t counted. When a time is full, delete its button.
- Half an hour at the wheel is my guess. Your notes don’t say how long it takes.`,
          `**${file}** 只有一个文件，放到任何网站空间都能用。日期和地点在最前面；三个时间各有一个按钮，点开就是写好主题的邮件。

请确认两点：

- 页面不会统计位置。某一场满了，删掉它的按钮即可。
- 每场半小时是我估计的，笔记里没有写时长。`,
        ),
      ],
    ],
    cover: { drawing: potDrawing() },
  }
}

function pageOf(language: Language): string {
  const say = sayIn(language)
  // The same address as in the notes of that language, used in all three links.
  const mail = say('studio@lindqvist.example', 'studio@linwan.example')
  // Makes one list item for each start time in the notes.
  const times = ['12:00', '14:00', '16:00'].map((time) => {
    // The subject becomes part of a link, where spaces, colons and Chinese characters must be
    // encoded: "Wheel at 12:00" turns into "Wheel%20at%2012%3A00".
    const subject = encodeURIComponent(say(`Wheel at ${time}`, `报名 ${time} 拉坯`))
    return `      <li><a href="mailto:${mail}?subject=${subject}"><b>${time}</b> ${say('Take a seat', '我要报名')}</a></li>`
  })
  // Styles and drawing are inside the page, so the file works without any other. The viewport line
  // makes a telephone use its real width instead of a shrunken desktop layout. The heading grows
  // with the window between two limits: a tenth of 360 pixels would be 36, so it gets 38, at 500
  // it gets 50, and from 680 on it stays at 68. The items in `times` bring their own indentation,
  // so they are inserted at the start of a line.
  return `<!doctype html>
<html lang="${say('en', 'zh-CN')}">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${say('Open studio on 17 October', '10 月 17 日开放工作室')}</title>
<style>
  :root { color-scheme: light; --ink: #1b2727; --clay: #b4472e; --glaze: #13594d; --paper: #fbf7f0; }
  * { box-sizing: border-box; margin: 0; }
  body { background: var(--paper); color: var(--ink); font: 18px/1.55 system-ui, sans-serif; }
  header { background: var(--glaze); color: #fff; padding: 56px 24px 0; overflow: hidden; }
  header > div, main { max-width: 680px; margin: auto; }
  h1 { font-size: clamp(38px, 10vw, 68px); line-height: 1.05; letter-spacing: -.02em; }
  header p { font-size: 21px; margin: 16px 0 28px; }
  svg { display: block; width: 100%; }
  main { display: grid; gap: 40px; padding: 40px 24px 64px; }
  h2 { font-size: 24px; margin-bottom: 8px; }
  ul { display: grid; gap: 10px; list-style: none; margin-top: 16px; padding: 0; }
  a { color: var(--clay); }
  li a { display: flex; justify-content: space-between; border: 2px solid; border-radius: 10px; padding: 12px 18px; text-decoration: none; }
  li a:hover, li a:focus-visible { background: var(--clay); border-color: var(--clay); color: #fff; }
</style>
<header>
  <div>
    <h1>${say('Open studio', '开放工作室')}</h1>
    <p>${say('Saturday 17 October, 11 to 17', '10 月 17 日，星期六，11 点到 17 点')}<br>${say('Rope Walk 4, second floor', '绳匠街 4 号二楼')}</p>
    <svg viewBox="0 0 680 120" aria-hidden="true">
      <path fill="#f4b93c" d="M60 120c-30-40-22-76 10-92h70c32 16 40 52 10 92Z"/>
      <path fill="#f08a6c" d="M250 120c-14-30-12-58 4-80h-8V28h98v12h-8c16 22 18 50 4 80Z"/>
      <path fill="#a4e3cb" d="M430 120 412 52h196l-18 68Z"/>
    </svg>
  </div>
</header>
<main>
  <section>
    <h2>${say('Sit down at the wheel', '坐下来拉个坯')}</h2>
    <p>${say('Half an hour with clay, for beginners too. Eight seats each time, free of charge.', '和泥巴相处半小时，没做过也可以。每场八个位置，免费。')}</p>
    <ul>
${times.join('\n')}
    </ul>
  </section>
  <section>
    <h2>${say('Seconds at half price', '小瑕疵，半价带走')}</h2>
    <p>${say('Bowls with a drip too many, cups with a will of their own. Cash or card.', '釉多流了一滴的碗，形状有点任性的杯子。现金、刷卡都行。')}</p>
  </section>
  <section>
    <h2>${say('Coffee and plum cake', '咖啡和李子蛋糕')}</h2>
    <p>${say('Iris bakes. Ring at “Lindqvist”, the door opens from above.', '蛋糕是周玥烤的。按“林晚”的门铃，楼上会开门。')}</p>
  </section>
</main>
</html>
`
}

function potDrawing(): string {
  // Repeats the three pots of the page's header, in the same colours, on the green that the page
  // calls `--glaze`. Unlike the drawing inside the page, this one is shown as an image of its own
  // and therefore needs the `xmlns` attribute.
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 240 108"><path fill="#13594d" d="M0 0h240v108H0z"/><path fill="#f4b93c" d="M36 108c-18-26-14-48 6-58h40c20 10 24 32 6 58Z"/><path fill="#f08a6c" d="M108 108c-8-20-7-38 3-52h-5v-8h58v8h-5c10 14 11 32 3 52Z"/><path fill="#a4e3cb" d="m188 108-10-44h50l-10 44Z"/></svg>`
}
