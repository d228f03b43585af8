/** Whatever is no size reads "0 B". */
export function formatSettingsByteSize(bytes: unknown): string {
  // NaN becomes 0 and a negative number is raised to 0.
  const size = Math.max(0, Number(bytes) || 0)
  if (size < 1024) return `${size} B`
  const kilobytes = size / 1024
  if (kilobytes < 1024) return `${shorten(kilobytes)} KB`
  const megabytes = kilobytes / 1024
  if (megabytes < 1024) return `${shorten(megabytes)} MB`
  return `${(megabytes / 1024).toFixed(1)} GB`
}

function shorten(size: number): string {
  // 1,536 bytes read '1.5 KB', whereas 153,600 read '150 KB', without the decimal.
  return size.toFixed(size >= 100 ? 0 : 1)
}
