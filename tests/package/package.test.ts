/*
 * Builds both packages, unpacks them and starts the program from each as an ordinary user with an
 * empty home. It must open, get its device running, keep the engine's sandbox, store its compiled
 * code in that home and end properly on a signal. Root does the preparation, so whatever the user
 * needs has to be opened or handed over first.
 */
import { execFileSync } from 'node:child_process'
import { chmod, chown, readdir, stat } from 'node:fs/promises'
import path from 'node:path'
import { expect, test } from 'vitest'
import { hasProgram } from '../../scripts/package/programs.ts'
import { ROOT } from '../../scripts/setup/own-node.mjs'
import { launchApplication, processesOf, temporaryFolder } from '../shell/running-application.ts'

/** Debian's "nobody": root would be drawn without the engine's sandbox. */
const SOMEBODY = 65_534

// Another user can be had by root alone.
test.skipIf(!hasProgram('dpkg-deb') || process.getuid?.() !== 0)(
  'the packages hold all that an ordinary user needs',
  async () => {
    const folder = await temporaryFolder()
    // The program runs as another user, who must be able to enter this folder and read what is in
    // it.
    await chmod(folder, 0o755)
    const releases = path.join(folder, 'releases')
    execFileSync(process.execPath, [path.join(ROOT, 'scripts/package.ts'), '--quick', releases], { stdio: 'pipe' })
    // A hyphen sorts before an underscore, so the archive comes first. A missing file becomes an
    // empty name, which the patterns below refuse.
    const [archive = '', debianPackage = ''] = (await readdir(releases)).sort()
    expect([archive, debianPackage]).toEqual([
      expect.stringMatching(/^quillstead-.*\.tar\.gz$/),
      expect.stringMatching(/^quillstead_.*\.deb$/),
    ])
    // Unpacks the files without installing anything on this computer.
    execFileSync('dpkg-deb', ['-x', path.join(releases, debianPackage), path.join(folder, 'installed')])
    execFileSync('tar', ['-xzf', path.join(releases, archive), '-C', folder])

    for (const program of ['installed/usr/bin/quillstead', 'quillstead/quillstead']) {
      const home = await temporaryFolder()
      // Root has made the folder, and the user couldn't write there otherwise.
      await chown(home, SOMEBODY, SOMEBODY)
      const application = launchApplication(path.join(home, 'data'), {
        command: [path.join(folder, program)],
        uid: SOMEBODY,
        env: { QUILLSTEAD_IPC_TRACE: '1', HOME: home, TMPDIR: home, XDG_CACHE_HOME: '', XDG_CONFIG_HOME: '' },
      })
      await application.printed('Quillstead is open.')
      await application.printed("phase: 'agent-runtime-device'")
      expect(application.output()).not.toContain('failed')
      const engine = processesOf(path.join(home, 'data'))
      expect(engine).not.toEqual([])
      // Without -ww a long command line could be cut off before the flag that is looked for.
      expect(execFileSync('ps', ['-ww', '-o', 'args=', '-p', String(engine)], { encoding: 'utf8' })).not.toMatch(
        /--no-sandbox/,
      )
      expect((await stat(path.join(home, '.cache/quillstead/compiled'))).isDirectory()).toBe(true)
      application.process.kill('SIGTERM')
      // 128 and the 15 of SIGTERM.
      expect(await application.ended).toBe(143)
    }
  },
)
