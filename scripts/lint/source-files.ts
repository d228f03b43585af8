import { globSync } from 'node:fs'
import path from 'node:path'

const GENERATED = new Set(['node_modules', 'dist', 'gen'])

/** Scripts and components below some folders of the repository, as paths from its root with slashes. */
export function sourceFiles(root: string, ...folders: string[]): string[] {
  const patterns = folders.map((folder) => `${folder}/**/*.{ts,mjs,vue}`)
  const files = globSync(patterns, { cwd: root, exclude: (name) => GENERATED.has(path.basename(name)) })
  return files.map((file) => file.replaceAll(path.sep, '/')).sort()
}
