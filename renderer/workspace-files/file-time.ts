/** How long ago the file was changed, or on which day; empty when nobody knows. */
export function describeFileTime(modifiedMs: number | undefined, now = Date.now()): string {
  if (!modifiedMs || !(modifiedMs > 0)) return ''
  const minutes = Math.floor((now - modifiedMs) / 60_000)
  if (minutes < 1) return '刚刚'
  if (minutes < 60) return `${minutes} 分钟前`
  if (minutes < 24 * 60) return `${Math.floor(minutes / 60)} 小时前`
  const date = new Date(modifiedMs)
  const day = [date.getMonth() + 1, date.getDate()].map((part) => String(part).padStart(2, '0'))
  const year = date.getFullYear() === new Date(now).getFullYear() ? [] : [String(date.getFullYear()).padStart(4, '0')]
  return [...year, ...day].join('.')
}
