import type { Chart, Page } from '../../platform/office-engine/writing/page.ts'

const MONTHS = [
  'Januar',
  'Februar',
  'März',
  'April',
  'Mai',
  'Juni',
  'Juli',
  'August',
  'September',
  'Oktober',
  'November',
  'Dezember',
]

/** Slides of each layout, as long as people write them. Some have more lines than the samples. */
export const ENGLISH: Page[] = [
  {
    layout: 'cover',
    title: 'A library that stays open after dark',
    text: 'For the council, by Ida Brandt, 12 March 2026',
  },
  {
    layout: 'agenda',
    title: 'What we decide today',
    text: 'How the first winter went\nWho comes in the evening\nWhat it costs, and who pays\nThree ways to go on\nYour vote',
  },
  { layout: 'section', title: 'Who comes after six, and what for', text: 'We asked 412 visitors at the door' },
  {
    layout: 'narrative',
    title: 'Evening hours bring people who never came before',
    text: '- **Every third visitor** after six is new, most of them between 20 and 35\n- They stay for 74 minutes, twice as long as others\n  - Half of them work or study\n  - A quarter come to meet somebody\n- Loans grew by 9 %, although nobody asked for that',
  },
  {
    layout: 'comparison',
    title: 'Two ways to go on after Easter',
    items: [
      'Open until nine\n- Two more people on each evening\n- € 48,000 a year, half of it paid by the state\n- Courses can begin at seven',
      'Open without staff\n- A card opens the door until ten\n- € 31,000 once, then € 6,000 a year\n- Nobody is there to help, and the cellar stays closed',
    ],
  },
  {
    layout: 'comparison',
    title: 'What other towns have tried',
    items: [
      'Aarby\n- Volunteers at the desk\n- Closed again after a year',
      'Lindholm\n- A card for the door\n- 40 % more visitors',
      'Westerau\n- Café with its own key\n- Pays for the evenings',
    ],
  },
  {
    layout: 'comparison',
    title: 'Four rooms, and what each one needs',
    items: [
      'Reading room\n- New lamps\n- € 4,200',
      'Workshop\n- A lock\n- € 900',
      'Café\n- A counter\n- € 11,500',
      'Cellar\n- A second exit\n- € 26,000',
    ],
  },
  {
    layout: 'metrics',
    title: 'One winter was enough to see it',
    items: ['18,400\nvisits after six, a fifth of all', '€ 2.60\nfor each visit, less than in the daytime'],
  },
  {
    layout: 'metrics',
    title: 'People stay longer and come back',
    items: [
      '74 min\nis an evening visit, 35 a visit by day',
      '61 %\ncame again within a month',
      '4.8\nof 5 stars in 380 answers',
    ],
  },
  {
    layout: 'metrics',
    title: 'What the evenings cost and bring',
    items: [
      '€ 48 k\nfor staff in a year',
      '€ 24 k\ncome from the state',
      '€ 9 k\nfrom courses and rooms',
      '€ 15 k\nremain for the town',
    ],
  },
  {
    layout: 'timeline',
    title: 'Three dates until the doors stay open',
    items: ['12 March\nThe council decides', '1 April\nTwo people begin', '20 April\nFirst evening until nine'],
  },
  {
    layout: 'timeline',
    title: 'How the trial grew',
    items: [
      'October\nTuesdays, as a trial',
      'November\nA queue at half past five',
      'January\nThree evenings a week',
      'March\nAll working days',
    ],
  },
  {
    layout: 'timeline',
    title: 'The year after your decision',
    items: [
      'April\nOpen until nine',
      'June\nCourses begin',
      'August\nThe café moves in',
      'October\nWe ask visitors again',
      'December\nA report for you',
    ],
  },
  {
    layout: 'process',
    title: 'How a visitor gets in without staff',
    items: [
      'Register\nOnce, at the desk, with a passport',
      'Tap the card\nThe door opens, and the lamps go on',
      'Leave\nThe last one locks up by pressing a button',
    ],
  },
  {
    layout: 'process',
    title: 'How a course comes about',
    items: [
      'Suggest\nAnybody may, on a form',
      'Choose\nWe take six each season',
      'Announce\nFour weeks before it begins',
      'Teach\nTen evenings, twelve seats',
    ],
  },
  {
    layout: 'process',
    title: 'Five steps from a wish to the shelf',
    items: [
      'Wish\nOn paper or online',
      'Check\nDo others have it?',
      'Order\nEvery Thursday',
      'Prepare\nCover, label, number',
      'Lend\nFirst to whoever wished',
    ],
  },
  {
    layout: 'chart',
    title: 'Evenings grow while mornings stay the same',
    text: '**Since January** more people come after six than before noon.\n- Three evenings in place of one\n- Mornings stay as full',
    chart: chart('column', '', ['October', 'November', 'December', 'January', 'February'], {
      Morning: [2900, 2840, 2610, 2950, 2880],
      Evening: [1240, 1980, 2150, 3420, 3890],
    }),
  },
  {
    layout: 'chart-share',
    title: 'Most evening visitors come to work or study',
    text: '- Quiet places fill up first\n- Only one in eight borrows a book',
    chart: chart('doughnut', '%', ['Work and study', 'Meet somebody', 'Borrow', 'Courses'], {
      Share: [52, 25, 13, 10],
    }),
  },
  {
    layout: 'table',
    title: 'What each evening costs',
    table: [
      ['Item', 'Who pays', 'A month', 'A year'],
      ['Two people at the desk', 'Town and state', '€ 4,000', '€ 48,000'],
      ['Heating and light', 'Town', '€ 310', '€ 3,720'],
      ['Cleaning', 'Town', '€ 180', '€ 2,160'],
      ['Courses', 'Those who take part', '€ 750', '€ 9,000'],
      ['Insurance', 'Friends of the library', '€ 45', '€ 540'],
    ],
  },
  {
    layout: 'visual',
    title: 'The reading room gets its lamps back',
    text: '- Found in the attic, 64 of them\n- New wires, old shades\n- Each has a donor’s name',
    picture: 'picture.png',
  },
  {
    layout: 'quote',
    title: '“At home there are four of us in two rooms. Here I have a table, a lamp and nobody who wants anything.”',
    text: 'Student, 19, on a Thursday at half past eight',
  },
  { layout: 'closing', title: 'Keep the doors open until nine', text: 'We ask for € 15,000 a year, from 1 April' },
]

export const CHINESE: Page[] = [
  { layout: 'cover', title: '天黑以后的市图书馆', text: '市议会汇报 · 李岚 · 2026 年 3 月 12 日' },
  {
    layout: 'agenda',
    title: '今天要决定什么',
    text: '第一个冬天的情况\n晚上来的是哪些人\n费用多少，由谁承担\n接下来的三种做法\n请各位表决',
  },
  { layout: 'section', title: '六点以后来的是谁，为了什么', text: '我们在门口询问了 412 位读者' },
  {
    layout: 'narrative',
    title: '夜间开放带来了从未来过的人',
    text: '- **每三位**晚间读者就有一位是新面孔，大多在 20 到 35 岁之间\n- 平均停留 74 分钟，是其他时段的两倍\n  - 一半的人来工作或学习\n  - 四分之一的人来见朋友\n- 借阅量增长 9%，尽管没有人提出这个要求',
  },
  {
    layout: 'comparison',
    title: '复活节之后的两种做法',
    items: [
      '开放到九点\n- 每晚增加两名工作人员\n- 每年 48,000 欧元，其中一半由州政府承担\n- 课程可以七点开始',
      '无人值守\n- 刷卡开门，直到十点\n- 一次投入 31,000 欧元，以后每年 6,000 欧元\n- 没有人帮忙，地下室也不开放',
    ],
  },
  {
    layout: 'comparison',
    title: '其他城市试过什么',
    items: [
      '奥比\n- 志愿者值班\n- 一年后又关闭',
      '林霍姆\n- 门禁卡\n- 读者增加 40%',
      '韦斯特劳\n- 咖啡馆有自己的钥匙\n- 由它支付夜间费用',
    ],
  },
  {
    layout: 'comparison',
    title: '四个房间各需要什么',
    items: [
      '阅览室\n- 新台灯\n- 4,200 欧元',
      '工作间\n- 一把锁\n- 900 欧元',
      '咖啡馆\n- 一个柜台\n- 11,500 欧元',
      '地下室\n- 第二个出口\n- 26,000 欧元',
    ],
  },
  {
    layout: 'metrics',
    title: '一个冬天就足以看清',
    items: ['1.84 万\n六点以后的到访，占全部的五分之一', '2.6 欧\n每次到访的成本，低于白天'],
  },
  {
    layout: 'metrics',
    title: '大家待得更久，也愿意再来',
    items: ['74 分钟\n是一次晚间到访，白天只有 35 分钟', '61%\n一个月内再次到访', '4.8 分\n380 份回答的平均分'],
  },
  {
    layout: 'metrics',
    title: '夜间开放的花费与收入',
    items: ['4.8 万\n一年的人员费用（欧元）', '2.4 万\n由州政府承担', '9 千\n来自课程和场地', '1.5 万\n由本市承担'],
  },
  {
    layout: 'timeline',
    title: '还有三个日期，大门就不再早关',
    items: ['3 月 12 日\n市议会表决', '4 月 1 日\n两位同事到岗', '4 月 20 日\n第一次开放到九点'],
  },
  {
    layout: 'timeline',
    title: '试点怎样一步步扩大',
    items: ['十月\n每周二试行', '十一月\n五点半就有人排队', '一月\n每周三个晚上', '三月\n所有工作日'],
  },
  {
    layout: 'timeline',
    title: '表决之后的一年',
    items: ['四月\n开放到九点', '六月\n课程开始', '八月\n咖啡馆迁入', '十月\n再次询问读者', '十二月\n向各位汇报'],
  },
  {
    layout: 'process',
    title: '没有工作人员时怎样进门',
    items: ['登记\n带上证件，在前台办理一次', '刷卡\n门会打开，灯会亮起', '离开\n最后一位按下按钮锁门'],
  },
  {
    layout: 'process',
    title: '一门课程是怎样产生的',
    items: ['提议\n任何人都可以填表', '挑选\n每季度选出六门', '公布\n开课前四周', '上课\n十个晚上，十二个座位'],
  },
  {
    layout: 'process',
    title: '从心愿到书架的五个步骤',
    items: [
      '心愿\n写在纸上或网上',
      '查询\n别处有没有？',
      '订购\n每周四',
      '整理\n包书、贴签、编号',
      '借出\n提出心愿的人优先',
    ],
  },
  {
    layout: 'chart',
    title: '晚上越来越多，上午保持不变',
    text: '**一月以来**，六点以后的读者多于上午。\n- 从一个晚上增加到三个\n- 上午没有流失',
    chart: chart('column', '', ['十月', '十一月', '十二月', '一月', '二月'], {
      上午: [2900, 2840, 2610, 2950, 2880],
      晚上: [1240, 1980, 2150, 3420, 3890],
    }),
  },
  {
    layout: 'chart-share',
    title: '大多数晚间读者来工作或学习',
    text: '- 安静的座位最先坐满\n- 八个人里只有一个借书',
    chart: chart('doughnut', '%', ['工作和学习', '见朋友', '借书', '上课'], { 占比: [52, 25, 13, 10] }),
  },
  {
    layout: 'table',
    title: '每个晚上的费用',
    table: [
      ['项目', '由谁承担', '每月', '每年'],
      ['前台两名工作人员', '市和州政府', '4,000', '48,000'],
      ['暖气和照明', '市政府', '310', '3,720'],
      ['清洁', '市政府', '180', '2,160'],
      ['课程', '参加者', '750', '9,000'],
      ['保险', '图书馆之友', '45', '540'],
    ],
  },
  {
    layout: 'visual',
    title: '阅览室找回了旧台灯',
    text: '- 在阁楼里找到 64 盏\n- 新电线，旧灯罩\n- 每盏都写着捐赠者的名字',
    picture: 'picture.png',
  },
  {
    layout: 'quote',
    title: '“家里四个人住两间房。在这里我有一张桌子、一盏灯，没有人找我做事。”',
    text: '学生，19 岁，周四晚上八点半',
  },
  { layout: 'closing', title: '让大门开到九点', text: '我们申请每年 15,000 欧元，从 4 月 1 日开始' },
]

/** Long words, figures with units, and charts with as much as they can show. */
export const GERMAN: Page[] = [
  { title: 'Versorgungssicherheit im Winter 2026/27', text: 'Für den Aufsichtsrat, 12. November 2026' },
  {
    layout: 'agenda',
    title: 'Was wir heute entscheiden',
    text: 'Die Lage der Stromversorgung\nWas die Digitalisierung kostet\nDrei Wege zur Wärmewende\nIhre Entscheidung',
  },
  {
    layout: 'narrative',
    title: 'Die Wärmeplanung hängt an Genehmigungsverfahren, nicht am Geld',
    text: '- **Planfeststellungsbeschlüsse** dauern im Mittel 31 Monate\n- Drei von vier Verfahren scheitern an fehlenden Unterlagen\n  - Meist sind es Umweltverträglichkeitsprüfungen\n- Ein gemeinsames Verfahren spart elf Monate',
  },
  {
    layout: 'comparison',
    title: 'Vier Wege, und woran jeder hängt',
    items: [
      'Fernwärmeausbau\n- Genehmigung\n- 6,2 Mio. €',
      'Wärmepumpen\n- Netzanschlüsse\n- 4,8 Mio. €',
      'Versorgungssicherheit\n- Gasspeicherumlage\n- 1,1 Mio. €',
      'Energieberatung\n- Fachkräftemangel\n- 0,4 Mio. €',
    ],
  },
  {
    layout: 'metrics',
    title: 'Was ein Winter kostet',
    items: ['€ 6.2 M\nfür Gas', '€ 14.2 M\nfür Strom', '1.250 MWh\nFernwärme', '€ 0.9 M\nfür die Beratung'],
  },
  {
    layout: 'timeline',
    title: 'Fünf Schritte bis zum Regelbetrieb',
    items: [
      'November\nAusschreibungsunterlagen fertig',
      'Januar\nVertragsunterzeichnung',
      'März\nInbetriebnahme der Anlage',
      'Juni\nWirtschaftlichkeitsprüfung',
      'September\nRegelbetrieb',
    ],
  },
  {
    layout: 'process',
    title: 'So kommt ein Haus ans Netz',
    items: [
      'Antragstellung\nDurch den Eigentümer',
      'Wirtschaftlichkeit\nWir prüfen sie in vier Wochen',
      'Bauausführung\nZwei bis drei Tage',
      'Inbetriebnahme\nMit Einweisung',
    ],
  },
  {
    layout: 'chart',
    title: 'Im Winter verkaufen wir dreimal so viel wie im Sommer',
    chart: chart('column', 'MWh', MONTHS, {
      Fernwärme: [14200, 13800, 11900, 8400, 5200, 4100, 3900, 4000, 5600, 8900, 11800, 13900],
    }),
  },
  {
    layout: 'chart',
    title: 'Der Preis hat sich wieder beruhigt',
    text: '- Seit März fällt er\n- Die Umlage bleibt',
    chart: chart('line', '€', MONTHS, {
      Arbeitspreis: [142.5, 141.2, 138.9, 131.4, 124.8, 119.2, 117.5, 116.9, 118.3, 121.7, 122.4, 123.9],
    }),
  },
  {
    layout: 'chart',
    title: 'Wofür das Geld ausgegeben wird',
    chart: chart('stacked', 'Mio. €', ['2023', '2024', '2025', '2026'], {
      Leitungen: [3.1, 3.4, 4.2, 5.1],
      Kraftwerke: [2.2, 2.1, 1.9, 1.4],
      Beratung: [0.2, 0.3, 0.4, 0.9],
    }),
  },
  {
    layout: 'chart-share',
    title: 'Die Hälfte der Wärme kommt aus Müll',
    text: '- Erdgas bleibt bis 2031\n- Flusswasser wächst',
    chart: chart('pie', '%', ['Müllverbrennung', 'Erdgas', 'Flusswasserwärmepumpe', 'Biomasse', 'Öl'], {
      Anteil: [51, 27, 14, 6, 2],
    }),
  },
  {
    layout: 'table',
    title: 'Was die Stadtteile brauchen',
    table: [
      ['Stadtteil', 'Zuständigkeit', 'Implementation', 'Status', 'Kosten'],
      [
        'Altstadt',
        'Stadtwerke und Denkmalschutzbehörde',
        'Fernwärme bis zum Marktplatz, danach Wärmepumpen in den Höfen',
        'Genehmigungsverfahren',
        '€ 6.2 M',
      ],
      ['Hafen', 'Stadtwerke', 'Flusswasserwärmepumpe am Nordkai', 'Ausschreibung', '€ 14.2 M'],
      ['Neustadt', 'Wohnungsbaugenossenschaft', 'Anschluss an das Netz der Altstadt', 'Planung', '€ 900 k'],
      ['Vororte', 'Eigentümer', 'Energieberatung und Zuschüsse', 'Läuft', '€ 400 k'],
    ],
  },
  {
    layout: 'table',
    title: 'Wer was bis wann erledigt',
    table: [
      ['Aufgabe', 'Verantwortlich', 'Frist', 'Abhängigkeit', 'Risiko', 'Gegenmaßnahme', 'Status'],
      [
        'Leistungsverzeichnis',
        'Projektsteuerung',
        '12. Januar',
        'Vergabestelle',
        'Unvollständig',
        'Vorabprüfung',
        'Begonnen',
      ],
      ['Netzberechnung', 'Ingenieurbüro', '3. Februar', 'Verbrauchsdaten', 'Verspätung', 'Schätzwerte', 'Offen'],
      [
        'Informationsveranstaltung',
        'Öffentlichkeitsarbeit',
        '20. Februar',
        'Raumbelegung',
        'Gering',
        'Videokonferenz',
        'Offen',
      ],
    ],
  },
  { layout: 'closing', title: 'Genehmigen Sie € 21.9 M für die Wärmewende', text: 'Bis zum 31. Dezember 2026' },
]

function chart(type: Chart['type'], unit: string, categories: string[], series: Record<string, number[]>): Chart {
  return { type, unit, categories, series: Object.entries(series).map(([name, values]) => ({ name, values })) }
}
