/*
 * Checks how downloads are named and which addresses are followed. Click and fetch are replaced,
 * so a followed address shows up as a recorded link instead of a navigation or a request.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { downloadFileName, downloadPreviewContent } from './content-download.ts'

afterEach(() => void vi.unstubAllGlobals())

function followLinks() {
  const links: [string, string, string][] = []
  vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(function (this: HTMLAnchorElement) {
    links.push([this.href, this.download, this.target])
  })
  return links
}

test('names what is downloaded', () => {
  const names = [
    ['notes/plan', 'text/markdown; charset=utf-8', 'plan.md'],
    ['deck', 'application/vnd.openxmlformats-officedocument.presentationml.presentation', 'deck.pptx'],
    ['a', 'image/svg+xml', 'a.svg'],
    ['a', 'image/jpeg', 'a.jpg'],
    ['a', 'image/*', 'a'],
    ['a.tar', 'image/png', 'a.tar'],
    ['', 'application/pdf', '未命名文件'],
  ]
  for (const [title = '', mimeType = '', name] of names) expect(downloadFileName(title, mimeType)).toBe(name)
})

test('follows an address from a document only where it leads to a file', async () => {
  const links = followLinks()
  vi.stubGlobal('fetch', () => Promise.reject(new TypeError('Failed to fetch')))
  const file = { mimeType: 'image/png', fileName: 'a.png' }
  for (const sourceUrl of ['javascript:alert(1)', 'file:///etc/passwd', '']) {
    await expect(downloadPreviewContent({ ...file, sourceUrl })).rejects.toMatchObject({
      code: 'artifact.nothingToDownload',
    })
  }
  // With fetch rejecting, both calls fall back to clicking a link with target _blank. The https
  // call then resolves, while data: rethrows the fetch error after its click.
  await downloadPreviewContent({ ...file, sourceUrl: 'https://pictures.example/a' })
  await expect(downloadPreviewContent({ ...file, sourceUrl: 'data:image/png,a' })).rejects.toThrow('Failed to fetch')
  expect(links).toEqual([
    ['https://pictures.example/a', 'a.png', '_blank'],
    ['data:image/png,a', 'a.png', '_blank'],
  ])
})
