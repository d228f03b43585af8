/*
 * Builds a case from the sales of two quarters: the CSV file that the agent reads, the pages that
 * it submits and the answer that it gives. Totals, growth and shares are calculated once and used
 * in both pages and answer, so these agree. Comparisons in words, such as "a third less", are
 * fixed text and hold only for the present figures.
 */
import { call, think } from '../../platform/test-model-provider/turns.ts'
import { type CaseScript, type Language, money, sayIn, sum } from './case.ts'

/**
 * Whole units of currency, not cents. Spring has one sum per channel, while summer has one figure
 * for each month.
 */
const SPRING = { shop: 52_600, markets: 19_800, online: 24_500 }
const SUMMER = { shop: [18_400, 16_900, 19_800], markets: [6_200, 8_450, 5_600], online: [9_150, 10_300, 13_700] }
/**
 * Sets the order of columns, chart series and table rows. The CSV heading and the keys of `SPRING`
 * must follow the same order, since the heading is plain text and the spring row is made with
 * `Object.values`.
 */
const CHANNELS = ['shop', 'markets', 'online'] as const

/** The figures of a quarter become slides that say what they mean. */
export function quarterSlides(language: Language): CaseScript {
  const say = sayIn(language)
  const names = say(
    { shop: 'Shop', markets: 'Markets', online: 'Online' },
    { shop: '门店', markets: '市集', online: '线上' },
  )
  // One name for each figure in the lists of `SUMMER`, matched by index.
  const months = say(['July', 'August', 'September'], ['7 月', '8 月', '9 月'])
  const totals = { shop: sum(SUMMER.shop), markets: sum(SUMMER.markets), online: sum(SUMMER.online) }
  const spring = sum(Object.values(SPRING))
  const summer = sum(Object.values(totals))
  // The plus sign is fixed, so this is for figures that have risen: 108,500 after 96,900 gives
  // "+12%", and online 33,150 after 24,500 gives "+35%".
  const growth = (now: number, before: number) => `+${Math.round((now / before - 1) * 100)}%`
  // Online has 33,150 of 108,500, which is shown as "31%".
  const share = (part: number, whole: number) => `${Math.round((part / whole) * 100)}%`
  // `money` expects cents, hence the factor: 13,700 becomes "€13,700".
  const euros = (amount: number) => money(say, amount * 100)
  // English counts in thousands and Chinese in units of ten thousand, so 108,500 reads "€108.5k"
  // or "¥10.85 万".
  const short = (amount: number) => say(`€${(amount / 1000).toFixed(1)}k`, `¥${(amount / 10_000).toFixed(2)} 万`)

  const header = say('Month,Shop,Markets,Online', '月份,门店,市集,线上')
  // July becomes "July,18400,6200,9150". The numbers have no separators, because a comma would
  // start a new column.
  const rows = months.map((month, index) => [month, ...CHANNELS.map((name) => SUMMER[name][index])].join(','))
  const springRow = [say('April to June', '4 至 6 月'), ...Object.values(SPRING)].join(',')
  const file = say('Sales.csv', '销售额.csv')
  const title = say('Third quarter 2026', '2026 年第三季度')

  // The order matters outside this list too: the cover of the case is the picture at index 0, and
  // the answer calls the chart "slide 3". The chart's text compares months: 13,700 is about half
  // more than 9,150, and 5,600 about a third less than 8,450. The table's title needs every
  // channel to be above its spring figure.
  const pages = [
    {
      layout: 'cover',
      title: say('Online orders carried our summer', '线上订单撑起了整个夏天'),
      text: say('Third quarter 2026, for Mara and Iris', '2026 年第三季度，写给林晚和周玥'),
    },
    {
      layout: 'metrics',
      title: say('The best quarter so far', '迄今最好的一个季度'),
      items: [
        `${short(summer)}\n${say(`revenue, ${growth(summer, spring)} on spring`, `销售额，比春季 ${growth(summer, spring)}`)}`,
        `${growth(totals.online, SPRING.online)}\n${say('online, faster than anything else', '线上增长，快过其他渠道')}`,
        `${share(totals.online, summer)}\n${say('of all sales come from there now', '的销售额如今来自线上')}`,
      ],
    },
    {
      layout: 'chart',
      title: say('Online grew every month, markets depend on the weather', '线上逐月增长，市集要看天气'),
      text: say(
        `- September online: **${euros(SUMMER.online[2]!)}**, half as much again as July\n- September markets brought a third less than August: it rained on three Saturdays`,
        `- 9 月线上：**${euros(SUMMER.online[2]!)}**，比 7 月多一半\n- 9 月市集比 8 月少了三分之一：有三个周六在下雨`,
      ),
      chart: {
        type: 'column',
        unit: say('€', '元'),
        categories: months,
        series: CHANNELS.map((name) => ({ name: names[name], values: SUMMER[name] })),
      },
    },
    {
      layout: 'table',
      title: say('All three channels are above spring', '三个渠道都超过了春季'),
      table: [
        [say('Channel', '渠道'), say('Spring', '春季'), say('Summer', '夏季'), say('Change', '变化')],
        ...CHANNELS.map((name) => [
          names[name],
          euros(SPRING[name]),
          euros(totals[name]),
          growth(totals[name], SPRING[name]),
        ]),
        [say('Total', '合计'), euros(spring), euros(summer), growth(summer, spring)],
      ],
    },
    {
      layout: 'narrative',
      title: say('What this means for the winter', '这对冬天意味着什么'),
      text: say(
        '- **Photograph the new glazes** before the orders for Christmas begin\n- Choose markets with a roof until spring\n- Ask the parcel service for a price by volume: online sales grew by a third',
        '- 在年末订单到来之前，**给新釉色拍好照片**\n- 开春之前只去有顶棚的市集\n- 向快递公司要批量价：线上销售额增长了三分之一',
      ),
    },
  ]

  // The file has the spring row first and then the three months. The agent reads it, asks the tool
  // to describe itself, begins the slides with all pages in one call, and publishes them in a turn
  // of its own. `caseDocument` recognises that last call by its operation `publish` and makes the
  // downloadable slides from it, so the name must stay.
  return {
    id: `quarter-slides-${language}`,
    title: say('A quarter’s figures become slides', '把一个季度的数字做成幻灯片'),
    tags: [say('Presentations', '演示文稿')],
    folder: say('Ceramics studio', '陶艺工作室'),
    files: { [file]: `${[header, springRow, ...rows].join('\n')}\n` },
    request: say(
      `Make slides of ${file} for Iris: what went well this quarter, and what we should do next. September had three Saturdays of rain.`,
      `把${file} 做成给周玥看的幻灯片：这个季度哪里做得好，接下来该做什么。9 月有三个周六在下雨。`,
    ),
    turns: [
      [
        think(say('First I look at what the figures say.', '先看看这些数字说明了什么。')),
        call('read_file', { path: file }),
      ],
      [call('presentation_author', { operation: 'describe', parameters: {} })],
      [
        call('presentation_author', {
          operation: 'begin',
          parameters: { title, template_ref: 'clay', operations: pages.map((page) => ({ page })) },
        }),
      ],
      [call('presentation_author', { operation: 'publish', parameters: {} })],
      [
        say(
          `The slides are in your folder. They say three things:

- **${euros(summer)} is your best quarter**, ${growth(summer, spring)} on spring.
- **Online carries it**: ${growth(totals.online, SPRING.online)}, and ${share(totals.online, summer)} of all sales.
- **Markets are the weak spot.** September brought a third less than August there.

That the rain was the reason is my guess: the figures fit it, but don’t prove it. Please check that before you show slide 3.`,
          `幻灯片已放进你的文件夹，主要讲三件事：

- **${euros(summer)}，这是你们最好的一个季度**，比春季 ${growth(summer, spring)}。
- **增长靠的是线上**：${growth(totals.online, SPRING.online)}，占全部销售额的 ${share(totals.online, summer)}。
- **市集是弱点**。9 月比 8 月少了三分之一。

说原因是下雨，只是我的推测：数字吻合，但不能证明。展示第 3 页之前请先确认。`,
        ),
      ],
    ],
    cover: { slide: 0 },
  }
}
