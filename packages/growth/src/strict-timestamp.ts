/*
 * Accepts a timestamp only if its form, its calendar day and its clock time all hold, and returns
 * the text unchanged.
 */
import { contractError } from './growth-errors.ts'

const FORM = /^(\d{4})-(\d\d)-(\d\d)T(\d\d):(\d\d):(\d\d)(?:\.\d{1,6})?(?:Z|[+-](\d\d):(\d\d))$/
const MAX_LENGTH = 40

/** A time that the calendar really has: `Date.parse` takes the 29th of February in every year. */
export function validateStrictTimestamp(value: unknown): string {
  const text = typeof value === 'string' && value.length <= MAX_LENGTH ? value : ''
  // "Z" leaves both offset groups undefined; they become 0 and so pass the range checks below. The
  // fraction isn't captured.
  const parts = FORM.exec(text)
    ?.slice(1)
    .map((part) => Number(part ?? 0))
  if (!parts || Number.isNaN(Date.parse(text))) throw contractError()
  const [year, month, day, hour, minute, second, offsetHours, offsetMinutes] = parts as EightNumbers
  const isDay = year >= 1 && month >= 1 && month <= 12 && day >= 1 && day <= daysIn(year, month)
  // Leap seconds such as 23:59:60 and the hour 24 are refused.
  const isTime = hour < 24 && minute < 60 && second < 60 && offsetHours < 24 && offsetMinutes < 60
  if (!isDay || !isTime) throw contractError()
  return text
}

type EightNumbers = [number, number, number, number, number, number, number, number]

function daysIn(year: number, month: number): number {
  // 2000 is a leap year, 1900 isn't.
  const isLeapYear = (year % 4 === 0 && year % 100 !== 0) || year % 400 === 0
  if (month === 2) return isLeapYear ? 29 : 28
  return [4, 6, 9, 11].includes(month) ? 30 : 31
}
