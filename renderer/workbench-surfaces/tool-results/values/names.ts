/** By which tools are compared: "Read-File" is "read_file". */
export function toolNameKey(name: string | undefined): string {
  return (name ?? '')
    .trim()
    .toLowerCase()
    .replace(/[-\s]+/g, '_')
}

/** "targetProfileId" is "target_profile_id". */
export function snakeKey(name: string): string {
  return splitWords(name.trim(), '_')
    .replace(/[-\s.]+/g, '_')
    .toLowerCase()
}

/** "total_results" is "Total results". */
export function humanizeKey(name: string): string {
  const words = oneLine(splitWords(name, ' ').replace(/[_.-]+/g, ' '))
  return words.charAt(0).toUpperCase() + words.slice(1)
}

/** "total_results" is "total results". */
export function spacedKey(name: string): string {
  return oneLine(name.replace(/[_-]+/g, ' '))
}

function splitWords(name: string, separator: string): string {
  return name.replace(/([a-z\d])([A-Z])/g, `$1${separator}$2`)
}

function oneLine(text: string): string {
  return text.replace(/\s+/g, ' ').trim()
}

/** What stands after the last separator of a path. */
export function lastSegment(path: string): string {
  return path.split(/[\\/]/).findLast(Boolean) ?? ''
}
