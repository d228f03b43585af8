import type { JsonObject } from '@quillstead/types/json-object'
import type { ConversationEntry } from '../../../conversation/domain/entry.ts'
import { interfaceLocale } from '../../../shell/text/i18n.ts'
import { timeFormat } from '../../../shell/text/time-text.ts'
import { translate } from '../../../shell/text/translate.ts'
import { isToolEntry, toToolCallView, type ToolEntry } from '../call-view.ts'
import type {
  Family,
  OrvandelBlock,
  OrvandelFact,
  OrvandelItem,
  OrvandelPriceSummary,
  OrvandelResultKind,
  ToolResultBlock,
} from '../types/blocks.ts'
import type { ToolCallView } from '../types/calls.ts'
import { clipTrimmedScalar } from '../values/clipping.ts'
import { itemsOf } from '../values/entry-items.ts'
import { parseRecordText, toolResultValue } from '../values/json.ts'
import { decimalAmount } from '../values/numbers.ts'
import { dataRecord, listOrNothing, recordOrEmpty } from '../values/readers.ts'
import { note, textBlocks } from '../values/tones-and-rows.ts'

// Orvandel knows coins: their categories, what they were sold for, who sells them, and what a picture shows.

const MAX_COINS = 50
const MAX_COIN_IMAGES = 6

const TOOL_KINDS: ReadonlyMap<string, OrvandelResultKind> = new Map([
  ['orvandel_categories', 'category'],
  ['orvandel.category.search', 'category'],
  ['orvandel_market_prices', 'market'],
  ['orvandel.market.search', 'market'],
  ['orvandel_shop_items', 'shop'],
  ['orvandel.shop.search', 'shop'],
  ['orvandel_recognize_coin', 'recognize'],
  ['orvandel.coin.recognize', 'recognize'],
])

/** What the call asks, by whichever name it arrives. Nothing for tools of others. */
export function orvandelResultKind({ name }: Pick<ToolCallView, 'name'>): OrvandelResultKind | undefined {
  const [, inApplication] = /^application_([a-z_]+)__[0-9a-f]{64}$/.exec(name) ?? []
  return TOOL_KINDS.get(inApplication ?? name.replace(/@\d+$/, ''))
}

/** The coins, or why there are none. Also while the question is under way. */
export const buildOrvandelResultBlocks: Family = (call, value) => {
  const kind = orvandelResultKind(call)
  if (!kind) return null
  const model = buildOrvandelResultModel(call, value)
  return model ? [model] : noticeBlocks(call, translate(`desktop.toolResults.orvandel.kinds.${kind}`))
}

export function buildOrvandelResultModel(
  call: ToolCallView,
  value: unknown = toolResultValue(call).value,
): OrvandelBlock | undefined {
  const resultKind = orvandelResultKind(call)
  const isDone = call.phase === 'complete' && !call.error && call.executionStatus === 'complete'
  const answer = dataRecord(value)
  const list = listOrNothing(answer?.items)
  if (!resultKind || !isDone || !answer || !list) return undefined

  const items = itemsOf(list.slice(0, MAX_COINS), (coin, index) => coinItem(coin, index, resultKind))
  const priceSummary = resultKind === 'market' ? summarizePrices(items) : undefined
  const filters = recordOrEmpty(answer.filters)
  const category = clipTrimmedScalar(filters.cid)
  return {
    kind: 'orvandel',
    resultKind,
    toolEntryId: call.id,
    title: translate(`desktop.toolResults.orvandel.kinds.${resultKind}`),
    query:
      clipTrimmedScalar(filters.keyword) ||
      (category && translate('desktop.toolResults.orvandel.category', { number: category })),
    queriedAt: clipTrimmedScalar(answer.queried_at),
    items,
    filters: FILTERS.flatMap((name) =>
      factOf(name, filters, translate(`desktop.toolResults.orvandel.filters.${name}`)),
    ),
    mayHaveMore: answer.may_have_more === true || answer.truncated === true || list.length > MAX_COINS,
    ...(priceSummary && { priceSummary }),
  }
}

/** What Orvandel has answered in that row of the timeline. The same answer until row or language change. */
export function findOrvandelResult(entries: readonly ConversationEntry[], entryId: string): OrvandelBlock | undefined {
  const entry = findToolEntry(entries, entryId)
  if (!entry) return undefined
  const call = toToolCallView(entry)
  const locale = interfaceLocale.value
  let found = results.get(call)
  if (found?.locale !== locale) {
    found = { locale, result: buildOrvandelResultModel(call) }
    results.set(call, found)
  }
  return found.result
}

const results = new WeakMap<ToolCallView, { locale: string; result: OrvandelBlock | undefined }>()

/** For example "¥1,234.5". */
export function formatYuanPrice(price: number): string {
  return `¥${yuan.format(price)}`
}

const yuan = new Intl.NumberFormat('zh-CN', { maximumFractionDigits: 2 })

/** Addresses of pictures that may be shown, each once. */
export function coinImageLinks(coin: JsonObject): string[] {
  const candidates = [coin.image_urls, coin.picA, coin.picB, coin.picurl, coin.pics].flat()
  return [...new Set(candidates.flatMap((link) => webAddress(link) ?? []))].slice(0, MAX_COIN_IMAGES)
}

const FACTS = [
  'cid',
  'dynasty',
  'coinYear',
  'coinAmount',
  'coinSize',
  'coinOrg',
  'coinWeight',
  'coinThick',
  'sourceStr',
  'scoreStr',
  'priceTime',
  'endTime',
  'endtime',
  'bidcount',
] as const

const FILTERS = [
  'keyword',
  'cid',
  'min_price_yuan',
  'max_price_yuan',
  'from_time',
  'to_time',
  'page',
  'page_size',
] as const

const TIMES: readonly string[] = ['priceTime', 'endTime', 'endtime']

function coinItem(element: unknown, index: number, resultKind: OrvandelResultKind): OrvandelItem | undefined {
  const coin = parseRecordText(element)
  if (!coin || Object.keys(coin).length === 0) return undefined
  const images = coinImageLinks(coin)
  const thumbnail = coinImageLinks({ pics: coin.thumbnail_url })[0] ?? images[0]
  const hasPrice = resultKind === 'market' || resultKind === 'shop'
  const price = hasPrice ? decimalAmount(coin.price_yuan) : undefined
  const confidence = decimalAmount(coin.conf)
  const description = clipTrimmedScalar(coin.baike)
  return {
    key: `${index}:${clipTrimmedScalar(coin.id ?? coin.gid ?? coin.cid ?? coin.pid)}`,
    title: coinTitle(coin, index),
    subtitle: clipTrimmedScalar(coin.find ?? coin.kind ?? coin.rawName),
    ...(thumbnail && { thumbnail }),
    images,
    ...(price !== undefined && { price }),
    ...(hasPrice && { priceLabel: priceLabel(coin, resultKind) }),
    ...(confidence !== undefined && confidence <= 1 && { confidence }),
    ...(description && { description }),
    facts: FACTS.flatMap((name) => factOf(name, coin, translate(`desktop.toolResults.orvandel.facts.${name}`))),
  }
}

function coinTitle(coin: JsonObject, index: number): string {
  const category = clipTrimmedScalar(coin.cid)
  return (
    clipTrimmedScalar(coin.name ?? coin.pname ?? coin.findTag) ||
    (category
      ? translate('desktop.toolResults.orvandel.untitledCategory', { number: category })
      : translate('desktop.toolResults.orvandel.untitled', { number: index + 1 }))
  )
}

function priceLabel({ price_kind }: JsonObject, resultKind: OrvandelResultKind): string {
  const name = resultKind === 'market' ? 'sold' : price_kind === 'asking_price' ? 'asked' : 'bid'
  return translate(`desktop.toolResults.orvandel.prices.${name}`)
}

function factOf(name: string, record: JsonObject, label: string): OrvandelFact[] {
  const value = clipTrimmedScalar(record[name])
  if (!value || !TIMES.includes(name) || !/^\d+$/.test(value)) return value ? [{ label, value }] : []
  const time = stampTime(value)
  return time
    ? [{ label: translate('desktop.toolResults.orvandel.beijingTime', { label }), value: beijingTime(time) }]
    : []
}

/** Seconds have 10 digits, milliseconds 13. Anything else is no time. */
function stampTime(stamp: string): number {
  if (stamp.length === 10) return Number(stamp) * 1000
  return stamp.length === 13 ? Number(stamp) : 0
}

function beijingTime(time: number): string {
  return timeFormat({ dateStyle: 'medium', timeStyle: 'short', timeZone: 'Asia/Shanghai' }).format(time)
}

function summarizePrices(items: readonly OrvandelItem[]): OrvandelPriceSummary | undefined {
  const prices = items.flatMap(({ price }) => price ?? []).toSorted((one, other) => one - other)
  const [min] = prices
  const max = prices.at(-1)
  if (min === undefined || max === undefined) return undefined
  const middle = prices.slice(Math.ceil(prices.length / 2) - 1, Math.floor(prices.length / 2) + 1)
  const median = middle.reduce((sum, price) => sum + price, 0) / middle.length
  return { min, max, count: prices.length, median }
}

function noticeBlocks({ error, executionStatus, phase, summary }: ToolCallView, title: string): ToolResultBlock[] {
  if (error || executionStatus === 'failed') {
    return textBlocks(summary?.trim() || translate('desktop.toolResults.orvandel.failed'), 'error')
  }
  if (executionStatus === 'canceled') return [note(translate('desktop.toolResults.orvandel.canceled'))]
  const rests = ['paused', 'awaiting', 'unknown'].includes(executionStatus)
  if (phase !== 'running' && !rests) return [note(translate('desktop.toolResults.orvandel.unreadable'))]
  const state = executionStatus === 'paused' ? 'paused' : 'waiting'
  return [
    {
      kind: 'progress',
      state: rests ? 'paused' : 'pending',
      title: translate(`desktop.toolResults.orvandel.${state}`, { title }),
      measureLabel: translate('desktop.toolResults.orvandel.service'),
    },
  ]
}

/** Links with a name or password in them are left alone. */
function webAddress(link: unknown): string | undefined {
  const address = typeof link === 'string' ? URL.parse(link) : null
  const isOpen = address && /^https?:$/.test(address.protocol) && !address.username && !address.password
  return isOpen ? address.href : undefined
}

function findToolEntry(entries: readonly ConversationEntry[], entryId: string): ToolEntry | undefined {
  for (const entry of entries) {
    if (entry.id === entryId && isToolEntry(entry)) return entry
    const found = entry.blocks && findToolEntry(entry.blocks, entryId)
    if (found) return found
  }
  return undefined
}
