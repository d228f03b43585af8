import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { findDesktopEntry, readDesktopEntries, readIcon, splitCommand } from './desktop-entries.ts'

const NOTES = `# A comment
[Desktop Entry]
Type=Application
Name=Notes
Name[de]=Notizen
Exec="/opt/my notes/run" --new %U
Icon=notes
StartupWMClass=org.notes.Main

[Desktop Action new]
Exec=other
`

test("applications are found by their windows' class, their file and their name, the user's own first", async () => {
  const folder = await mkdtemp(join(tmpdir(), 'desktop-entries-'))
  onTestFinished(() => rm(folder, { recursive: true, force: true }))
  const env = { XDG_DATA_HOME: join(folder, 'own'), XDG_DATA_DIRS: join(folder, 'system') }
  for (const [place, content] of Object.entries({
    'own/applications/notes.desktop': NOTES,
    'system/applications/notes.desktop': NOTES.replace('Name=Notes', 'Name=Old notes'),
    'system/applications/games/chess.desktop': '[Desktop Entry]\nType=Application\nName=Chess\nExec=chess',
    'system/applications/link.desktop': '[Desktop Entry]\nType=Link\nName=Link',
    'system/icons/hicolor/48x48/apps/notes.png': 'picture',
  })) {
    await mkdir(join(folder, place, '..'), { recursive: true })
    await writeFile(join(folder, place), content)
  }

  const entries = await readDesktopEntries(env)
  expect(entries.map(({ id, name }) => [id, name])).toEqual([
    ['notes', 'Notes'],
    ['games-chess', 'Chess'],
  ])
  const find = (...names: string[]) => findDesktopEntry(entries, names)?.id
  expect([find('Org.Notes.Main'), find('notes'), find('CHESS'), find(''), find('Notizen')]).toEqual([
    'notes',
    'notes',
    'games-chess',
    undefined,
    undefined,
  ])
  expect(splitCommand(entries[0]!.command)).toEqual(['/opt/my notes/run', '--new'])
  expect(await readIcon(env, 'notes')).toEqual({ mimeType: 'image/png', bytes: Buffer.from('picture') })
  expect(await readIcon(env, 'chess')).toBeNull()
})
