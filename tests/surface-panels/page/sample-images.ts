/*
 * Builds the pictures and coin results that the image and tool-result panels are filled with.
 * Pictures are drawn as small SVG texts from a size and a hue, so the same arguments give the same
 * picture. Some go straight into data addresses, while one is kept as text under a file path, from
 * where the played file reader hands it out. Language and result kind come in as arguments, and
 * nothing here is changed after loading.
 */
import type { ConversationPreviewImage } from '../../../renderer/workbench-surfaces/surfaces/surface-types.ts'
import type { OrvandelBlock, OrvandelItem } from '../../../renderer/workbench-surfaces/tool-results/types/blocks.ts'

/** Three drawn ones, a file that can be read, one that can't, and one of the web. */
export function sampleImages(isChinese: boolean): ConversationPreviewImage[] {
  const titles = isChinese
    ? ['请柬正面', '海报', '工作室', '地图', '旧照片', '港口']
    : ['Invitation front', 'Poster', 'Studio', 'Map', 'Old photo', 'Harbour']
  // Pairs with the titles by position, so both lists must keep the same length and order. Entry 3
  // has text in SAMPLE_FILES, entry 4 has none and so fails to load.
  const sources = [
    drawing(420, 600, 160),
    drawing(600, 800, 30),
    drawing(900, 600, 220),
    '/home/mara/map.svg',
    '/gone.png',
    'https://photos.example/harbour.png',
  ]
  return titles.map((title, order) => ({
    id: `image-${order}`,
    src: sources[order]!,
    title,
    alt: title,
    source: 'artifact',
    messageId: 'sample',
    messageRole: 'assistant',
    order,
  }))
}

export function sampleCoins(isChinese: boolean, resultKind: 'market' | 'recognize'): OrvandelBlock {
  const say = (english: string, chinese: string) => (isChinese ? chinese : english)
  const isMarket = resultKind === 'market'
  // The index varies each coin: the years are 1912, 1914 and 1916, and the confidences 0.9234,
  // 0.7234 and 0.5234. A coin has either a price or a confidence, never both.
  const items = [1280, 960, 1450].map((price, index): OrvandelItem => {
    const year = 1912 + index * 2
    return {
      key: `coin-${index}`,
      title: say(`Silver dollar of ${year}`, `${year} 年银元`),
      subtitle: say('Tianjin mint', '天津造币厂'),
      images: [coin(40 + index * 20), coin(200)],
      ...(isMarket ? { price, priceLabel: say('Sold for', '成交价') } : { confidence: 0.9234 - index * 0.2 }),
      description: say(
        '<p class="a" style="color: red" data-b="1">Fine details, <b>light wear</b> on the <a href="https://x.example">hair</a>.</p><img src="x" onerror="alert(1)"><script>alert(1)</script><ul><li>26.8 g</li><li>39 mm</li></ul>',
        '<p>细节清晰，头发处有<b>轻微磨损</b>。</p><ul><li>26.8 克</li><li>39 毫米</li></ul>',
      ),
      facts: [
        { label: say('Grade', '评级'), value: 'AU 55' },
        { label: say('Mint', '铸造机构'), value: say('Tianjin', '天津') },
      ],
    }
  })
  // The price summary is written by hand and has to follow the three prices above: 960, 1280 and
  // 1450 give a median of 1280.
  return {
    kind: 'orvandel',
    resultKind,
    toolEntryId: 'sample',
    title: isMarket ? say('Past sales', '成交行情') : say('Coin recognition', '钱币识别'),
    query: say('silver dollar', '银元'),
    queriedAt: '2026-03-12T09:30:00Z',
    items,
    filters: [{ label: say('Keyword', '关键词'), value: say('silver dollar', '银元') }],
    mayHaveMore: true,
    ...(isMarket && { priceSummary: { min: 960, max: 1450, median: 1280, count: 3 } }),
  }
}

export const SAMPLE_FILES: Readonly<Partial<Record<string, string>>> = {
  '/home/mara/map.svg': drawingText(700, 500, 90),
}

function drawing(width: number, height: number, hue: number): string {
  return asAddress(drawingText(width, height, hue))
}

function drawingText(width: number, height: number, hue: number): string {
  return `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}"><rect width="100%" height="100%" fill="hsl(${hue} 40% 80%)"/><circle cx="50%" cy="45%" r="${width / 4}" fill="hsl(${hue} 40% 45%)"/></svg>`
}

function coin(hue: number): string {
  return asAddress(
    `<svg xmlns="http://www.w3.org/2000/svg" width="200" height="200"><circle cx="100" cy="100" r="92" fill="hsl(${hue} 8% 72%)" stroke="hsl(${hue} 8% 45%)" stroke-width="6"/></svg>`,
  )
}

/**
 * btoa throws on characters above U+00FF, so the drawings must stay free of such text.
 */
function asAddress(svg: string): string {
  return `data:image/svg+xml;base64,${btoa(svg)}`
}
