/*
 * Checks the value helpers of this folder with plain inputs: readers of texts, numbers and lists,
 * JSON, clipping, media addresses, names, tones and formats. Most cases put several odd values
 * into one list, so that the order of candidates matters as much as the values. Expected labels
 * and separators depend on the interface language, which is shared by the whole run: it is Chinese
 * from the start, and the last test switches it to English.
 */
import { beforeAll, describe, expect, test } from 'vitest'
import { setInterfaceLocale } from '../../../shell/text/i18n.ts'
import { clipText, clipWithEllipsis, clipWithMore, collapseText } from './clipping.ts'
import { formatByteAmount, formatPageRanges, formatPercent, joinList, joinTextList } from './formats.ts'
import { parseJsonText, parseRecordText, parseToolResultPayload, prettyJson, toolResultValue } from './json.ts'
import { acceptedImageSources, acceptedMediaSources } from './media-sources.ts'
import { humanizeKey, snakeKey, toolNameKey } from './names.ts'
import { decimalAmount, firstNumber, firstNumeric } from './numbers.ts'
import { firstRawText, firstScalarText, firstStringText, firstTrimmedText, listIn, scalarText } from './readers.ts'
import { lifecycleTone, statusRow, statusTone, toolResultStatusLabel } from './tones-and-rows.ts'

// Labels such as 已完成 and the separator 、 are expected below, so the language has to be there
// before the first test.
beforeAll(() => setInterfaceLocale('zh-CN'))

/**
 * 100,000 lists within each other, far more than a recursive walk without a limit could take.
 */
const deepList = '['.repeat(100_000) + ']'.repeat(100_000)

test('readers of texts differ in what counts as one', () => {
  // Each reader stops elsewhere: `scalarText` makes nothing of null, blanks and NaN but takes 0 as
  // "0", while `firstStringText` drops 0 as falsy and goes on to "a".
  const candidates = [null, '  ', NaN, 0, ' a ']
  expect(firstScalarText(...candidates)).toBe('0')
  expect(firstTrimmedText(...candidates)).toBe('a')
  expect(firstRawText(...candidates)).toBe(' a ')
  expect(firstStringText(...candidates)).toBe('a')
  expect([true, null, {}, []].map(scalarText)).toEqual(['true', '', '', ''])
})

test('numbers are found among what converts to one', () => {
  expect(firstNumeric(undefined, null, 5)).toBe(0)
  expect(firstNumber(undefined, null, '', 5)).toBe(5)
  // Only the empty text is filtered out; blanks reach Number, which makes 0 of them.
  expect(firstNumber('  ', 5)).toBe(0)
  // Number([7]) would be 7, but objects read as NaN without being converted, so "8" is the first
  // number. Converting the deep list would recurse through all of it.
  expect(firstNumber(JSON.parse(deepList), [7], '8')).toBe(8)
  // Digits with an optional fraction pass, so a sign or an exponent in a text is refused; the
  // number -1 fails for being below 0.
  expect(['12.50', 3, '-1', '1e3', -1, ''].map(decimalAmount)).toEqual([
    12.5,
    3,
    undefined,
    undefined,
    undefined,
    undefined,
  ])
})

test('lists are found under any of their names, in whatever wraps them', () => {
  const list = [1]
  // In the third value both levels have `hits`: the one under `data` wins, and [2] is not looked
  // at.
  for (const value of [list, { data: list }, { data: { hits: list }, hits: [2] }, { hits: list }, '{"hits": [1]}']) {
    expect(listIn(value, ['items', 'hits'])).toEqual(list)
  }
  expect(listIn('hits', ['hits'])).toEqual([])
})

describe('JSON', () => {
  test('is read only where an object or a list stands', () => {
    expect(parseRecordText(' {"a": 1}')).toEqual({ a: 1 })
    expect([parseRecordText('[1]'), parseRecordText('{"a"'), parseRecordText('a')]).toEqual([
      undefined,
      undefined,
      undefined,
    ])
    expect([parseJsonText('[1]'), parseJsonText('1')]).toEqual([{ ok: true, value: [1] }, { ok: false }])
  })

  test('a result counts before its text, unless it says nothing', () => {
    // An empty result gives way to the text, which is parsed; a result that is itself a text, as
    // in the next line, stays unparsed.
    expect(toolResultValue({ result: '', resultText: ' {"a": 1} ' })).toEqual({ hasValue: true, value: { a: 1 } })
    expect(toolResultValue({ result: '{"a": 1}' })).toEqual({ hasValue: true, value: '{"a": 1}' })
    expect(toolResultValue({ result: null, resultText: '  ' })).toEqual({ hasValue: false })
  })

  test('payloads come out of what wraps them, unless they are too long', () => {
    const payload = { a: 1 }
    for (const value of [payload, { result: payload }, { data: { result: payload } }, '{"result": {"a": 1}}']) {
      expect(parseToolResultPayload(value)).toEqual(payload)
    }
    // The limit counts the whole JSON text: the braces, key and quotes add 8 characters to the
    // 1,048,576 of the value and push it over.
    expect(parseToolResultPayload(JSON.stringify({ a: 'x'.repeat(1024 * 1024) }))).toEqual({})
  })

  test('is shown however deep it is', () => {
    expect(prettyJson({ a: [1] })).toBe('{\n  "a": [\n    1\n  ]\n}')
    // The walk stops after 32 levels and puts "…" there. Indentation included, that makes about
    // 2,200 characters.
    expect(prettyJson(JSON.parse(deepList)).length).toBeLessThan(5000)
  })
})

test('long texts end visibly, and never within a character', () => {
  expect(clipWithEllipsis('a'.repeat(1600))).toHaveLength(1600)
  // The emoji takes two UTF-16 units, so the text has 1601 and a cut after 1600 would leave half
  // of it.
  expect(clipWithEllipsis(`${'a'.repeat(1599)}😀`)).toBe(`${'a'.repeat(1599)}…`)
  expect(clipWithMore(`a${' '.repeat(5000)}`)).toBe('a\n...')
  expect(clipText('ab😀', 3)).toBe('ab')
  expect(collapseText(' a \n\n b ')).toBe('a b')
})

test('only addresses that a page may show count, each once', () => {
  const sources = [
    { url: '', src: ' https://a.test/1 ' },
    [['HTTPS://a.test/2', 'https://a.test/1']],
    { image_url: { url: 'data:image/png;base64,AA' } },
    ['file:///a.png', 'javascript:alert(1)', 'data:text/html,a', 'data:video/mp4,a', null],
  ]
  const images = ['https://a.test/1', 'HTTPS://a.test/2', 'data:image/png;base64,AA']
  expect(acceptedMediaSources(sources)).toEqual([...images, 'data:video/mp4,a'])
  expect(acceptedImageSources(sources)).toEqual(images)
  expect(acceptedMediaSources(JSON.parse(deepList))).toEqual([])
})

test('names are compared and shown in one form each', () => {
  expect(toolNameKey(' Read - File@2 ')).toBe('read_file@2')
  expect([snakeKey('targetProfileId'), snakeKey('a.b-c d')]).toEqual(['target_profile_id', 'a_b_c_d'])
  expect([humanizeKey('total_results'), humanizeKey('data.itemCount')]).toEqual(['Total results', 'Data item Count'])
})

test('statuses have words and tones, of which unknown ones keep theirs', () => {
  // "constructor" is a name that plain objects inherit; a lookup that finds inherited members
  // would answer with a function instead of the word.
  expect(['Ready', '', 'resource_exceeded', 'Odd one', 'constructor'].map(toolResultStatusLabel)).toEqual([
    '已完成',
    '已完成',
    '资源超限',
    'Odd one',
    'constructor',
  ])
  expect([statusTone(''), lifecycleTone(''), statusTone(' Failed '), lifecycleTone('enabled')]).toEqual([
    'muted',
    undefined,
    'error',
    'success',
  ])
  // False is read as the word "false", which has a label but is in neither set of tones, hence
  // muted. Null has no word and so no row.
  expect(statusRow('status', 'Status', false)).toEqual({
    key: 'status',
    label: 'Status',
    value: '未完成',
    tone: 'muted',
  })
  expect(statusRow('status', 'Status', null)).toBeUndefined()
})

test('numbers and lists are said in short', async () => {
  // The unit follows from the amount before rounding: one byte below a megabyte is still said in
  // KB, as 1024.
  expect([1023, 1024, 1024 ** 2 - 1, 1024 ** 2].map(formatByteAmount)).toEqual(['1023 B', '1 KB', '1024 KB', '1.0 MB'])
  expect([0.5, 1 / 3, 0.125].map(formatPercent)).toEqual(['50%', '33.33%', '12.5%'])
  const list = ['a', null, 1, ' ', 'b', 'c']
  // The limit of 3 counts what is shown, not what is skipped: null is passed over, 1 is taken, the
  // blank is passed over, and "b" is the third.
  expect([joinList(list, 3), joinTextList(list), joinList('a')]).toEqual(['a、1、b', 'a、b、c', ''])
  expect(formatPageRanges([3, 1, 2, 2, 5])).toBe('1–3、5')
  // Stays at the end, as tests after it would find English labels.
  await setInterfaceLocale('en-US')
  expect(formatPageRanges([4, 6])).toBe('4, 6')
})
