/*
 * Covers the way of the filters from the page address to the service's parameters, and the
 * flattening of free-form source values. The filters must survive a round trip through the
 * address, and defaults must leave no trace in it.
 */
import { expect, test } from 'vitest'
import { ALL_TASKS, buildTaskHubSearchParams, facetParams, filterQuery, readFilters } from './task-hub-filters.ts'
import { flattenSourceValue } from './flatten-source-value.ts'

test('the address holds the filters exactly, and nothing for those that leave nothing out', () => {
  const filters = {
    ...ALL_TASKS,
    keyword: 'sea & maps ',
    region: 'São Paulo',
    posted: '7d',
    sort: 'relevance',
  } as const
  expect(filterQuery(filters)).toEqual({ keyword: 'sea & maps ', region: 'São Paulo', posted: '7d', sort: 'relevance' })
  expect(readFilters(filterQuery(filters))).toEqual(filters)
  expect(filterQuery(ALL_TASKS)).toEqual({})
  // "toString" is a name that every plain object inherits, so it proves that only the listed
  // periods count. Of a repeated keyword the first is taken.
  expect(readFilters({ sort: 'price', posted: 'toString', keyword: ['a', 'b'], region: null, other: 'x' })).toEqual({
    ...ALL_TASKS,
    keyword: 'a',
  })
})

test('the service is asked for the newest tasks of all, or for those of the last days', () => {
  // Months count from zero: this is noon on 10 March, so "7d" reaches back to noon on 3 March.
  const now = Date.UTC(2026, 2, 10, 12)
  expect(buildTaskHubSearchParams(ALL_TASKS)).toEqual({ sort: 'newest', limit: 24 })
  const filters = { ...ALL_TASKS, source_id: 'board', posted: '7d', sort: 'last_verified' } as const
  const shared = { source_id: ['board'], published_after: '2026-03-03T12:00:00.000Z' }
  // Comparing entries also fixes the order of the parameters, which toEqual ignores on objects.
  expect(Object.entries(buildTaskHubSearchParams(filters, 'next', now))).toEqual(
    Object.entries({ ...shared, sort: 'last_verified', cursor: 'next', limit: 24 }),
  )
  expect(facetParams(filters, now)).toEqual(shared)
})

// An empty name still wins over a code, since only null and undefined fall through to the next
// member.
test.each([
  [[{ name: 'Until April' }, {}, ' ', { Name: 'From June' }], 'Until April · From June'],
  [['', ' ', null], undefined],
  [{ name: '', Code: 'DE' }, undefined],
  [{ code: 7 }, '7'],
  [0, '0'],
  [true, undefined],
])('%j of a source reads %s', (value, text) => {
  expect(flattenSourceValue(value)).toBe(text)
})
