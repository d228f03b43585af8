import { expect, test } from 'vitest'
import { buildQuillsteadApplicationMenuTemplate } from './application-menu.ts'

test('quitting stands in the name menu on macOS and at the end of "File" elsewhere', () => {
  const menus = (isMac: boolean) =>
    buildQuillsteadApplicationMenuTemplate({
      appName: 'Quillstead Dev',
      isMac,
      openNewWindow() {},
      exportDiagnostics() {},
    })
  const [nameMenu, macFile] = menus(true)
  expect([nameMenu?.label, nameMenu?.submenu?.at(-1)?.role]).toEqual(['Quillstead Dev', 'quit'])
  expect([macFile?.label, macFile?.submenu?.at(-1)?.role]).toEqual(['File', 'close'])
  const [file] = menus(false)
  expect([file?.label, file?.submenu?.at(-1)?.role]).toEqual(['File', 'quit'])
})
