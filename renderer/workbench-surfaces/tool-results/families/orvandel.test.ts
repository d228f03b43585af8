import { beforeAll, expect, test } from 'vitest'
import type { ConversationEntry } from '../../../conversation/domain/entry.ts'
import { setInterfaceLocale } from '../../../shell/text/i18n.ts'
import { aCall } from '../tool-call.fixture.ts'
import {
  buildOrvandelResultBlocks,
  buildOrvandelResultModel,
  coinImageLinks,
  findOrvandelResult,
  formatYuanPrice,
  orvandelResultKind,
} from './orvandel.ts'

beforeAll(() => setInterfaceLocale('zh-CN'))

const market = aCall('orvandel.market.search@3')
const coins = (...prices: unknown[]) => ({ items: prices.map((price_yuan) => ({ cid: 5, price_yuan })) })

test('tools are known by their own names and by those of applications', () => {
  const digest = 'a'.repeat(64)
  const names = [
    'orvandel.market.search@2',
    `application_orvandel_shop_items__${digest}`,
    `application_orvandel_shop_items__${digest.slice(1)}`,
    `application_orvandel_shop_items__${digest.toUpperCase()}`,
    'constructor',
  ]
  expect(names.map((name) => orvandelResultKind({ name }))).toEqual(['market', 'shop', undefined, undefined, undefined])
})

test('prices are summed up', () => {
  const summaryOf = (...prices: unknown[]) => buildOrvandelResultModel(market, coins(...prices))?.priceSummary
  expect(summaryOf(10, '30', 20)).toEqual({ min: 10, max: 30, count: 3, median: 20 })
  expect(summaryOf(10, 30, 20, 40, -1)).toEqual({ min: 10, max: 40, count: 4, median: 25 })
  expect(summaryOf('?')).toBeUndefined()
  expect([1234567, 1.239].map(formatYuanPrice)).toEqual(['¥1,234,567', '¥1.24'])
})

test('a coin shows its facts, with times as they are in Beijing', () => {
  const coin = { name: '', pname: 'x', cid: 7, priceTime: 1_700_000_000, endTime: '12345', endtime: 'soon', conf: 2 }
  const model = buildOrvandelResultModel(market, { data: { items: [{}, coin], filters: { cid: 7 }, truncated: true } })
  expect(model).toMatchObject({ query: '分类 7', mayHaveMore: true, filters: [{ label: '分类编号', value: '7' }] })
  expect(model?.items).toEqual([
    {
      key: '1:7',
      title: '钱币分类 7',
      subtitle: '',
      images: [],
      priceLabel: '成交价',
      facts: [
        { label: '分类编号', value: '7' },
        { label: '成交时间（北京时间）', value: '2023年11月15日 06:13' },
        { label: '结束时间', value: 'soon' },
      ],
    },
  ])
})

test('only pictures that may be shown count, each once', () => {
  const coin = {
    image_urls: ['https://A.test/1', 'https://a.test/1', 'ftp://a.test/2', '/3', null],
    picA: 'https://me:secret@a.test/4',
    pics: [1, 2, 3, 4, 5, 6, 7].map((number) => `http://b.test/${number}`),
  }
  expect(coinImageLinks(coin)).toEqual([
    'https://a.test/1',
    ...[1, 2, 3, 4, 5].map((number) => `http://b.test/${number}`),
  ])
})

test('without coins it says why', () => {
  const blocks = (fields: object, value?: unknown) => buildOrvandelResultBlocks({ ...market, ...fields }, value)
  expect(blocks({}, 'no JSON')).toEqual([{ kind: 'text', text: '暂无法展示此条瓦讷结果。', tone: 'muted' }])
  expect(blocks({ executionStatus: 'failed', summary: 'Down' })).toEqual([
    { kind: 'text', text: 'Down', tone: 'error' },
  ])
  expect(blocks({ phase: 'running', executionStatus: 'running' })).toMatchObject([
    { kind: 'progress', state: 'pending' },
  ])
  expect(blocks({ phase: 'running', executionStatus: 'awaiting' })).toMatchObject([
    { state: 'paused', title: '成交行情 · 等待结果' },
  ])
  expect(buildOrvandelResultBlocks(aCall('web_search'), coins(1))).toBeNull()
})

test('a row is found in whatever holds it, and answers the same until the language changes', async () => {
  const tool = { name: market.name, result: coins(1) }
  const row = { id: 'row', kind: 'tool', status: 'complete', occurredAt: 1, tool }
  const entries = [{ id: 'row', kind: 'message', blocks: [row] }] as unknown as ConversationEntry[]
  const found = findOrvandelResult(entries, 'row')
  expect(found).toMatchObject({ toolEntryId: 'row', title: '成交行情' })
  expect(findOrvandelResult([...entries], 'row')).toBe(found)
  await setInterfaceLocale('en-US')
  expect(findOrvandelResult(entries, 'row')).toMatchObject({ title: 'Past sales' })
  expect(findOrvandelResult(entries, 'other')).toBeUndefined()
  await setInterfaceLocale('zh-CN')
})
