import { createHash, sign } from 'node:crypto'
import { readFile, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { run, SetupError } from '../setup/processes.mjs'
import type { ReleaseFeed } from './release-keys.ts'

/**
 * Writes beside the packages what applications and apt read of a release. The folder then goes as it is to the address
 * that the packages know.
 */
export async function describeRelease(
  folder: string,
  { archive, version, feed }: { archive: string; version: string; feed: ReleaseFeed },
): Promise<void> {
  await describeForApplications(folder, archive, version, feed)
  await describeForApt(folder, feed)
}

/** `platform/window-host/services/update-feed.ts` reads it. */
async function describeForApplications(
  folder: string,
  archive: string,
  version: string,
  { updateKey }: ReleaseFeed,
): Promise<void> {
  const file = { url: archive, ...(await measure(folder, archive)) }
  const text = JSON.stringify({ version, package: file })
  const name = path.join(folder, `latest-${process.platform}-${process.arch}.json`)
  await writeFile(name, text)
  await writeFile(`${name}.sig`, sign(null, Buffer.from(text), updateKey).toString('base64'))
}

async function describeForApt(folder: string, { aptKey }: ReleaseFeed): Promise<void> {
  let packages = ''
  const scan = ['--multiversion', '.']
  const code = await run('dpkg-scanpackages', scan, { cwd: folder, stdio: ['ignore', 'pipe', 'ignore'] }, (output) => {
    packages = output
  })
  if (code !== 0 || !packages) throw new SetupError('Listing the packages for apt failed.')
  await writeFile(path.join(folder, 'Packages'), packages)
  const { size, sha256 } = await measure(folder, 'Packages')
  const release = path.join(folder, 'Release')
  const date = new Date().toUTCString().replace('GMT', '+0000')
  await writeFile(
    release,
    `Origin: Quillstead\nLabel: Quillstead\nDate: ${date}\nSHA256:\n ${sha256} ${size} Packages\n`,
  )
  await aptKey.sign(release, path.join(folder, 'InRelease'))
}

async function measure(folder: string, file: string): Promise<{ size: number; sha256: string }> {
  const bytes = await readFile(path.join(folder, file))
  return { size: bytes.length, sha256: createHash('sha256').update(bytes).digest('hex') }
}
