import { readFileSync } from 'node:fs'
import path from 'node:path'
import { sourceFiles } from './source-files.ts'

/** The attribute values may hold any sign. */
const FRAME = /<iframe\b(?:"[^"]*"|'[^']*'|[^>"'])*>/gi
const SANDBOX = /\ssandbox(?:\s*=\s*(?:"([^"]*)"|'([^']*)'))?(?=[\s/>])/i

/**
 * A frame whose document the page has made itself has the page's own origin, and so reaches the bridge through
 * `parent`, unless it stands in a sandbox.
 */
export function checkFrames(root: string): string[] {
  return sourceFiles(root, 'renderer').flatMap((file) => {
    const text = readFileSync(path.join(root, file), 'utf8')
    const makesAddresses = text.includes('createObjectURL')
    const open = (text.match(FRAME) ?? []).filter((frame) => {
      return (makesAddresses || /\bsrcdoc\b/i.test(frame)) && !isSandboxed(frame)
    })
    const hidden = text.match(/createElement\(\s*['"`]iframe/g) ?? []
    return [
      ...open.map(() => `${file} shows what it has made itself in a frame without a sandbox of another origin`),
      ...hidden.map(() => `${file} makes a frame by script: put it into a template, where its sandbox can be seen`),
    ]
  })
}

function isSandboxed(frame: string): boolean {
  const [found, value, other] = SANDBOX.exec(frame) ?? []
  return found !== undefined && !(value ?? other ?? '').includes('allow-same-origin')
}
