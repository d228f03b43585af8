import { execFileSync } from 'node:child_process'
import { mkdir, mkdtemp, readdir, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { INSTALLED_FOLDER, MAINTAINER_SCRIPTS } from './debian-package.ts'

test.skipIf(process.platform !== 'linux')(
  'an upgrade keeps all files of the version before, wherever they lie',
  async () => {
    const folder = await mkdtemp(path.join(tmpdir(), 'upgrade-'))
    onTestFinished(() => rm(folder, { recursive: true }))
    const installed = path.join(folder, INSTALLED_FOLDER)
    await mkdir(path.join(installed, 'dist/shell'), { recursive: true })
    for (const file of ['dist/build.json', 'dist/shell/main.js']) await writeFile(path.join(installed, file), file)
    // The only thing that the script asks the system.
    const listing = `#!/bin/sh\ncd '${folder}' && find usr | sort | sed 's|^|/|'\n`
    await writeFile(path.join(folder, 'dpkg'), listing, { mode: 0o755 })
    const script = MAINTAINER_SCRIPTS.preinst.replace(`cd /${INSTALLED_FOLDER}`, `cd '${installed}'`)
    execFileSync('/bin/sh', ['-c', script, 'preinst', 'upgrade'], {
      env: { ...process.env, PATH: `${folder}:${process.env.PATH}` },
    })
    const kept = await readdir(path.join(installed, 'before'), { recursive: true })
    expect(kept.toSorted()).toEqual(['dist', 'dist/build.json', 'dist/shell', 'dist/shell/main.js'])
  },
)
