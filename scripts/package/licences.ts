import { readdir, readFile } from 'node:fs/promises'
import path from 'node:path'

interface LockedPackage {
  version?: string
  license?: string
  dev?: boolean
  link?: boolean
}

/** The licence of everything that can be in the bundles: all installed packages but those for developers. */
export async function collectLicences(root: string): Promise<string> {
  const lock = JSON.parse(await readFile(path.join(root, 'package-lock.json'), 'utf8')) as {
    packages: Record<string, LockedPackage>
  }
  const bundled = Object.entries(lock.packages).filter(
    ([folder, { dev, link }]) => folder.includes('node_modules/') && !dev && !link,
  )
  const texts = await Promise.all(bundled.map(([folder, locked]) => describe(root, folder, locked)))
  return texts.filter((text) => text !== null).join(`\n${'-'.repeat(80)}\n`)
}

/** Null for what isn't installed, since it is for another system. */
async function describe(root: string, folder: string, { version, license }: LockedPackage): Promise<string | null> {
  const files = await readdir(path.join(root, folder)).catch(() => null)
  if (!files) return null
  const name = folder.slice(folder.lastIndexOf('node_modules/') + 'node_modules/'.length)
  const names = files.filter((file) => /^(licen[cs]e|copying|notice)(\.(md|txt)|[-.]\w+)?$/i.test(file))
  const texts = await Promise.all(names.map((file) => readFile(path.join(root, folder, file), 'utf8')))
  return [`${name} ${version}${license ? `, ${license}` : ''}\n`, ...texts].join('\n')
}
