import { chmod, cp, mkdir, readdir, rm, stat, writeFile } from 'node:fs/promises'
import path from 'node:path'
import type { PackagedBuild } from '../../shell/environment/application-manifest.ts'
import { buildApplication } from '../build/application.ts'
import { prepareBuild } from '../setup/build.mjs'
import { OWN_NODE, ROOT } from '../setup/own-node.mjs'
import { runQuietly } from '../setup/processes.mjs'
import { collectLicences } from './licences.ts'
import { hasProgram } from './programs.ts'

/** What the bundles don't hold: a native module, for this kind of machine. */
const NATIVE_MODULE = `node_modules/@lydell/node-pty-${process.platform}-${process.arch}`

/** Whoever starts the application by a link may be anywhere, so the launcher finds its folder by its own place. */
const LAUNCHER = `here=$(dirname "$(readlink -f "$0")")
exec "$here/bin/node" "$here/dist/shell/main.js" "$@"
`

/**
 * Puts the application into an empty folder, with its own Node and all that it needs but a browser engine. It lacks only
 * what `finishApplicationFolder` writes. The build is a new one, unless `reusesBuild`: the one in use may still have
 * files of those before.
 */
export async function createApplicationFolder(folder: string, { reusesBuild = false } = {}): Promise<void> {
  await rm(folder, { recursive: true, force: true })
  const resources = path.join(folder, 'resources')
  const dist = path.join(folder, 'dist')
  if (reusesBuild) {
    await prepareBuild()
    await cp(path.join(ROOT, 'resources'), resources, { recursive: true })
    const ownOfThisMachine = path.join(ROOT, 'dist/compiled')
    const isWanted = (source: string) => source !== ownOfThisMachine && !isSourceMap(source)
    await cp(path.join(ROOT, 'dist'), dist, { recursive: true, filter: isWanted })
  } else {
    const isBuilt = (source: string) => source.startsWith(path.join(ROOT, 'resources/computer-use-helper'))
    await cp(path.join(ROOT, 'resources'), resources, { recursive: true, filter: (source) => !isBuilt(source) })
    await buildApplication(dist, resources)
    for (const entry of await filesBelow(dist)) if (isSourceMap(entry.path)) await rm(entry.path)
  }
  await cp(path.join(ROOT, NATIVE_MODULE), path.join(folder, NATIVE_MODULE), { recursive: true })
  const node = path.join(folder, 'bin/node')
  await mkdir(path.dirname(node))
  await cp(OWN_NODE, node)
  if (hasProgram('strip')) await runQuietly('Making the runtime smaller', 'strip', [node])
  await writeFile(path.join(folder, 'licences.txt'), await collectLicences(ROOT))
}

/** Archive and .deb differ in these two files alone. */
export async function finishApplicationFolder(
  folder: string,
  version: string,
  { registersLinks, ...quillsteadBuild }: PackagedBuild & { registersLinks: boolean },
): Promise<void> {
  const manifest = { name: 'quillstead', version, private: true, type: 'module', quillsteadBuild }
  await writeFile(path.join(folder, 'package.json'), `${JSON.stringify(manifest, null, 2)}\n`)
  const settings = registersLinks ? 'export QUILLSTEAD_REGISTER_DEEP_LINK_PROTOCOL=1\n' : ''
  await writeFile(path.join(folder, 'quillstead'), `#!/bin/sh\n${settings}${LAUNCHER}`, { mode: 0o755 })
  await letEverybodyRead(folder)
}

/** Whoever builds may have files that nobody else can read. */
export async function letEverybodyRead(folder: string): Promise<void> {
  await chmod(folder, 0o755)
  for (const entry of await filesBelow(folder)) {
    const isProgram = entry.isDirectory || Boolean((await stat(entry.path)).mode & 0o100)
    await chmod(entry.path, isProgram ? 0o755 : 0o644)
  }
}

/** Nobody needs them there, and they are larger than all else. */
function isSourceMap(file: string): boolean {
  return file.endsWith('.map')
}

async function filesBelow(folder: string): Promise<{ path: string; isDirectory: boolean }[]> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true })
  return entries
    .filter((entry) => !entry.isSymbolicLink())
    .map((entry) => ({ path: path.join(entry.parentPath, entry.name), isDirectory: entry.isDirectory() }))
}
