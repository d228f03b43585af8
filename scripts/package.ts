import { mkdir, rm } from 'node:fs/promises'
import path from 'node:path'
import { parseArgs } from 'node:util'
import { readApplicationManifest } from '../shell/environment/application-manifest.ts'
import { createApplicationFolder, finishApplicationFolder } from './package/application-folder.ts'
import { packArchive } from './package/archive.ts'
import { DEBIAN_ARCHITECTURE, INSTALLED_FOLDER, packDebianPackage } from './package/debian-package.ts'
import { hasProgram } from './package/programs.ts'
import { describeRelease } from './package/release-folder.ts'
import { readReleaseFeed } from './package/release-keys.ts'
import { ROOT } from './setup/own-node.mjs'
import { SetupError } from './setup/processes.mjs'

// Makes what people install, for the kind of processor that it runs on, and the folder to publish it from.
if (process.platform !== 'linux') throw new SetupError('Packages are made on Linux only, and for Linux.')

const { values, positionals } = parseArgs({
  allowPositionals: true,
  // Larger packages of the build in use, for trials.
  options: { quick: { type: 'boolean', default: false } },
})
const releases = path.resolve(positionals[0] ?? path.join(ROOT, 'releases'))
const { version } = readApplicationManifest(ROOT)
const feed = await readReleaseFeed(process.env)

await mkdir(releases, { recursive: true })
const stage = path.join(releases, '.stage')
try {
  const folder = path.join(stage, INSTALLED_FOLDER)
  console.log('Building the application …')
  await createApplicationFolder(folder, { reusesBuild: values.quick })
  const build = { desktopUpdateBaseUrl: feed?.address ?? '', ...(feed && { updateKey: feed.publicKey }) }

  await finishApplicationFolder(folder, version, { ...build, registersLinks: true })
  const archive = `quillstead-${version}-linux-${process.arch}.tar.gz`
  await packArchive(folder, path.join(releases, archive), values.quick)
  console.log(archive)

  if (hasProgram('dpkg-deb')) {
    await finishApplicationFolder(folder, version, { ...build, keptBy: 'apt', registersLinks: false })
    const name = `quillstead_${version}_${DEBIAN_ARCHITECTURE}.deb`
    await packDebianPackage(path.join(releases, name), { root: stage, version, feed, quick: values.quick })
    console.log(name)
  }
  if (feed) await describeRelease(releases, { archive, version, feed })
} finally {
  await rm(stage, { recursive: true, force: true })
}
