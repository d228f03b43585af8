import { type ZippableFile, zipSync } from 'fflate'

/** The same parts always give the same archive. */
export function pack(parts: ReadonlyMap<string, Uint8Array>): Uint8Array {
  const files = [...parts].map(([path, part]): [string, ZippableFile] => [
    path,
    [part, { level: PACKED.test(path) ? 0 : 6 }],
  ])
  // Archives tell the local time, and none before 1980.
  return zipSync(Object.fromEntries(files), { mtime: new Date(2000, 0, 1) })
}

const PACKED = /\.(png|jpe?g|gif|webp|mp[34]|m4[av]|xlsx|docx|pptx)$/i
